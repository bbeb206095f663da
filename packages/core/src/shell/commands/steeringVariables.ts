import { isHardcodedProjectEnvExclusion, isLoaderEnvKey } from '../../runtime/envKeys.ts';
import { HARMLESS_ASSIGNMENT } from './commandSafetyTables.ts';
import { stripQuoting } from './shellTokens.ts';

/** A variable that can choose or load the code which a command runs. */
export function canSteerPrograms(variable: string): boolean {
  return (
    isLoaderEnvKey(variable) ||
    isHardcodedProjectEnvExclusion(variable) ||
    isActiveVariable(variable) ||
    STEERING_VARIABLES.test(variable)
  );
}

/**
 * Whether a program may get the variable although nobody has approved it. Programs know more of them than any
 * list of those that do harm, so this one has the others. The value is plain: `make` runs `$(shell …)` in it.
 */
export function isHarmlessAssignment(word: string): boolean {
  const [, name = '', value = '$'] = /^(\w+)=(.*)$/s.exec(stripQuoting(word)) ?? [];
  if (/[$`]/.test(value)) return false;
  return (
    HARMLESS_VARIABLES.test(name) ||
    PLAIN_VALUES.some(([names, values]) => names.test(name) && values.test(value))
  );
}

/** Whether a rule covers a command also with this in front, without naming it. */
export function isFreeAssignment(word: string): boolean {
  return HARMLESS_ASSIGNMENT.test(word) || isHarmlessAssignment(word);
}

/** Of these only some values: others name programs or files, such as `-Wl,…` and `--require ./a`. */
const PLAIN_VALUES: ReadonlyArray<readonly [RegExp, RegExp]> = [
  [/^C(?:XX|PP)?FLAGS$/, /^(?:\s*-(?:g\d?|O\w?|W[\w=-]*|std=[\w+]+)(?=\s|$))*\s*$/],
  [
    /^RUST(?:DOC)?FLAGS$/,
    /^(?:\s*-(?:[ADW] ?[\w:-]+|C ?(?:debuginfo|opt-level|target-cpu)=[\w-]+)(?=\s|$))*\s*$/,
  ],
  [
    /^NODE_OPTIONS$/,
    /^(?:\s*--(?:max-old-space-size=\d+|enable-source-maps|experimental-vm-modules|no-(?:deprecation|warnings)|trace-warnings)(?=\s|$))*\s*$/,
  ],
  [/^(?:GIT_(?:SEQUENCE_)?)?EDITOR$/, /^(?:true|:)$/],
];

const HARMLESS_VARIABLES = new RegExp(
  `^(?:${[
    'CI|DEBUG|PORT|VERBOSE|V|SEED|SKIP|HUSKY|TZ|LANG|LANGUAGE|LC_\\w+|COLUMNS|LINES|DEBIAN_FRONTEND',
    'NO_COLOR|FORCE_COLOR|CLICOLOR(?:_FORCE)?|LOG_?LEVEL|OMP_NUM_THREADS|CUDA_VISIBLE_DEVICES',
    // Which of its own settings a program takes.
    '(?:APP|BABEL|FLASK|MIX|NODE|RACK|RAILS)_ENV|(?:ASPNETCORE|DOTNET)_ENVIRONMENT|FLASK_DEBUG',
    'NODE_NO_WARNINGS|YARN_ENABLE_\\w+|\\w+_TELEMETRY_(?:DISABLED|OPTOUT)',
    'RUST_(?:BACKTRACE|LOG|MIN_STACK|TEST_THREADS)|CARGO_(?:TERM_\\w+|INCREMENTAL)',
    'PYTHON(?:UNBUFFERED|DONTWRITEBYTECODE|HASHSEED|UTF8|IOENCODING|FAULTHANDLER)',
    'TOKENIZERS_PARALLELISM|TF_CPP_MIN_LOG_LEVEL|HF_HUB_OFFLINE|PIP_DISABLE_PIP_VERSION_CHECK',
    // What a web page gets to see, and what an installation leaves out.
    'VITE_(?!NODE_)\\w+|NEXT_PUBLIC_\\w+|REACT_APP_\\w+|\\w+_SKIP_(?:BROWSER_)?DOWNLOAD',
    'CTEST_OUTPUT_ON_FAILURE|DOCKER_BUILDKIT|GO111MODULE|PROPTEST_CASES|SQLX_OFFLINE|UPDATE_(?:EXPECT|SNAPSHOTS?)',
    'CGO_ENABLED|GO(?:ARCH|ARM|DEBUG|GC|MAXPROCS|OS|TRACEBACK)',
  ].join('|')})$`,
);

/**
 * Whether the shell does more than keep the value: `RANDOM='a[$(./x)]'` runs what stands there,
 * `HISTFILE=a HISTFILESIZE=0` empties a file, and with `TEXTDOMAINDIR=.` the text of `$"a"` comes out of
 * a file of the folder.
 */
export function isActiveVariable(variable: string): boolean {
  return ACTIVE_VARIABLES.test(variable);
}

const ACTIVE_VARIABLES =
  /^(?:BASH\w*|EPOCH\w+|E?UID|HIST\w*|LINENO|OPT\w+|PPID|SECONDS|S?RANDOM|TEXTDOMAIN\w*)$/;

const STEERING_VARIABLES = new RegExp(
  `^(?:${[
    'IFS|CLASSPATH|GCONV_PATH|ZDOTDIR|XDG_\\w+|GIT_\\w+|KUBECONFIG|AWS_CONFIG_FILE|CURL_HOME|WGETRC',
    '\\w*EDITOR|\\w*PAGER|\\w+_OPTIONS|\\w+_OPTS|\\w+_ADDOPTS|VIMINIT|EXINIT|LESS(?:EDIT|KEY\\w*)',
    'MAKEFILES|G?(?:NU)?MAKEFLAGS|CC|CXX|CPP|LD|AR|RUST(?:C\\w*|(?:DOC)?FLAGS)|CMAKE_\\w+|GH_CONFIG_DIR|RSYNC_RSH|PSQLRC',
    'GO(?:FLAGS|ROOT|PATH|PROXY|TOOLCHAIN|ENV|CACHEPROG|\\w*SUMDB|INSECURE)|OPENSSL_(?:CONF|ENGINES|MODULES)',
    'CARGO_(?!TERM_|INCREMENTAL$)\\w+|NPM_CONFIG_\\w+|YARN_(?!ENABLE_)\\w+|BUNDLE_\\w+|GEM_\\w+',
    '(?:PIP|UV)_(?:\\w{0,20}INDEX\\w*|CONFIG_FILE|FIND_LINKS|PYTHON\\w*|TARGET)|PYTEST_PLUGINS',
    'PYTHON(?!UNBUFFERED|DONTWRITE|WARNINGS|HASHSEED|UTF8|IOENCODING)\\w+|RUBYLIB|PERL5\\w+|LUA_\\w+|PHP_?\\w+',
    'GCC_\\w+|COMPILER_PATH|LIBRARY_PATH|PKG_CONFIG\\w*|TS_NODE_\\w+|ANSIBLE_\\w+|GLIBC_TUNABLES|ERL_\\w+|PG(?:HOST|SERVICE)\\w*',
    'DOTNET_(?:STARTUP_HOOKS|ADDITIONAL_DEPS|SHARED_STORE)|CORE?CLR_\\w+|COR_\\w+',
    // `JAVA_HOME`, `CHROME_BIN`, `NODE_COMPILE_CACHE`: by their names, a program or what it loads.
    '\\w+_(?:HOME|BIN|BINARY|EXECUTABLE|(?:BINARY|EXECUTABLE|PLUGIN)_PATH|COMMAND|CMD|TOOLCHAIN|PLUGINS?|MODULES|REGISTRY|COMPILE_CACHE)',
    // Our own: one names the program itself, another the session in which it runs.
    'TARN_\\w+',
  ].join('|')})$`,
  'i',
);
