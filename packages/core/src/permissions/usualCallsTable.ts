/**
 * What an answer that allows a program "always" covers beside the very line: the options of everyday
 * use. None of them deletes, writes to a place of its own choice, sends anything or starts another
 * program. An option that is missing here makes the user decide, so a list may be too short but
 * never too long.
 *
 * These programs run, build, check, list, stage or record. One whose words decide what gets into files of the
 * project, as those of `cp`, `sed -i` and `git merge` do, has no place here: it is an edit, and the user allows
 * just this line.
 */

import { GIT_SUBCOMMANDS, type ReadingCommand } from '../shell/commands/commandSafetyTables.ts';
import type { MemberFile } from './workspaceMembers.ts';

/** `short` and `long` are written as for commands that only read. */
export interface UsualCalls extends Pick<ReadingCommand, 'short' | 'long' | 'allowsNumber'> {
  /** Options with a form of their own, each as a whole word. */
  words?: RegExp;
  /** They make more of the command, as `--fix` does. Only a rule that names them covers them. `=` ends one with a value. */
  more?: string;
  /** They make less of it, as `--check` does. Where they stood in the approved line, the rule demands them. */
  less?: string;
  /** What each of the other words must be. */
  operands?: RegExp;
  /** Finds in a word where the command works. The rule names that, and covers no other place. */
  place?: RegExp;
  /** With this in all of its words, each with a blank in front, the call is none of the usual ones. */
  unusual?: RegExp;
  /** For what no pattern tells, by all of its words. */
  accepts?: (words: readonly string[]) => boolean;
  /** What it reads from the line decides what it writes or runs, also where no word names that. */
  obeysInput?: true;
  /** It may also read a text from the line, as `git commit -F -` does. */
  readsTexts?: true;
  /**
   * It runs code that it finds in all folders: of the whole project, or where words name files and folders, of these
   * alone.
   */
  runsFound?: 'all' | 'named';
  /** It looks for code only there, and not in all folders. Paths begin at the folder in which it runs. */
  foundIn?: RegExp;
  /** It also runs code of the members that these settings name, as `packages/*`. */
  members?: readonly MemberFile[];
  /** With such a file in it, a folder is a project of its own, which it leaves out. */
  endsAt?: string;
  /** Behind `--` stand the words of another program. Without this they may hold no option. */
  behind?: UsualCalls;
}

/**
 * The ending of a text or a log. Its words may come from a stranger or out of the line, and these programs would run
 * them: `node --test a.log` as it is, `pytest a.txt` each line behind `>>>`.
 */
const TEXT_ENDING =
  '\\.(?:adoc|csv|diff|err|html?|log|markdown|md|out|patch|rst|svg|te?xt|tmp|tsv|xml)';
/** Such a file, perhaps with a line in it, or what the shell may make one of: `notes/*`. */
const TEXT_OPERAND = `(?:[^:]*${TEXT_ENDING}(?:\\/|:.*)?|[^:]*[*?}\0][^/.:]*)$`;
const NO_TEXT = new RegExp(`^(?!@[\\w./]|${TEXT_OPERAND})`, 'is');

const PYTEST: UsualCalls = {
  runsFound: 'named',
  operands: NO_TEXT,
  short: 'vqxslhk:m:n:p:r:W:',
  long:
    'asyncio-mode= benchmark-only benchmark-skip capture= co collect-only color= cov? cov-report= deselect= ' +
    'disable-warnings disable-pytest-warnings dist= durations= durations-min= ' +
    'exitfirst failed-first ff fixtures full-trace ignore= ignore-glob= import-mode= last-failed lf ' +
    'log-cli-level= log-level= markers maxfail= new-first nf no-cov no-header no-migrations ' +
    'no-summary numprocesses= pyargs quiet randomly-seed= reruns= reruns-delay= reuse-db runxfail ' +
    'setup-show showlocals stepwise strict-config strict-markers sw tb= timeout= verbose',
  // All modules of the project are loaded then, also `deploy.py`.
  more: '--doctest-modules --junitxml= --junit-xml= --snapshot-update',
  // Behind a colon stands where the report goes. A plugin may be any module of the project, such as `deploy`.
  unusual:
    / --cov-report[= ](?!(?:term|term-missing|html|xml|json)(?::skip-covered)? )| -\w*p(?! ?(?:no:|xdist |pytest_))/,
};

/** It would run, or name what is run: `--config=scripts/deploy.js`, `--config=data/a.json`. */
const OTHER_SCRIPT = `(?:(?=[^ ]*\\.(?:[cm]?[jt]sx?|json[5c]?|ya?ml|toml) )(?![^ ]*(?:conf|environment|eslint|format|jest|playwright|rc\\.|report|stylelint|vite|webpack))|(?=[^ ]*${TEXT_ENDING} ))`;

/**
 * What `vitest`, `eslint` and the like load to do their work must be a file or a package. Some also take the code
 * itself, `--reporter=data:text/javascript,…`, or all settings: `--config={"rootDir":"/"}`.
 */
const LOADS_TEXT = new RegExp(
  ` (?:--(?:config|env|environment|format|formatter|pool|reporters?|browser[\\w.]*|coverage[\\w.]*|sequence[\\w.]*)[ =]|-[cfR][ =]?)(?:(?![\\w@./~*,{}-]*(?: |$))|${OTHER_SCRIPT})`,
);

const TEST_OPTIONS =
  'bail? changed? ci? color colors coverage? detectOpenHandles exclude= expand fileParallelism? ' +
  'forceExit globals grep= hideSkippedTests hookTimeout= invert isolate? json lastCommit listTests ' +
  'logHeapUsage maxWorkers= max-failures= minWorkers= mode= no-cache no-color no-coverage ' +
  'no-file-parallelism no-isolate noStackTrace onlyChanged onlyFailures passWithNoTests pool= project= ' +
  'related reporter= reporters= retries= retry= run runInBand runTestsByPath selectProjects= shard= ' +
  'showConfig silent? slowTestThreshold= testNamePattern= testPathPattern= testPathPatterns= ' +
  'testPathIgnorePatterns= testTimeout= timeout= typecheck? verbose watch? watchAll? workers=';
/** For `vitest` and `jest`: no option of the one means harm to the other. */
const JS_TESTS: UsualCalls = {
  runsFound: 'all',
  short: 'bit:w:',
  long: `${TEST_OPTIONS} config= environment= env= findRelatedTests collectCoverage collectCoverageFrom= coverageReporters=`,
  words:
    /^--(?:coverage\.(?:all|enabled|exclude|include|provider|reporter)|poolOptions\.(?!\S*execArgv)[\w.]+|sequence\.\w+|browser\.(?:enabled|headless|name))(?:=[\w./*{},-]*)?$/,
  more: '-u --update --updateSnapshot --outputFile=',
  operands: new RegExp(`^(?!init$|${TEXT_OPERAND})`, 'is'),
  unusual: LOADS_TEXT,
};
/** A runner starts each file that is named, also `scripts/deploy.js`. */
const TEST_FILE = new RegExp(
  `^(?!${TEXT_OPERAND})(?:(?!.*\\.(?:[cm]?[jt]sx?|php|rb)(?::\\d+)?$)|(?:.*[/._-])?(?:tests?|specs?|e2e)(?:[/._-]|$)|.*(?:Test|Spec)\\.\\w+$)`,
);
const MOCHA: UsualCalls = {
  runsFound: 'named',
  short: 'bcg:f:it:R:w',
  long: 'bail check-leaks color exit extension= fgrep= forbid-only full-trace grep= invert jobs= no-color parallel recursive reporter= retries= slow= sort spec= timeout= watch',
  unusual: / (?:--reporter[ =]|-R ?)(?![\w@./-]*(?: |$))/,
  operands: TEST_FILE,
};
const NODE_TEST: UsualCalls = {
  runsFound: 'named',
  long: 'experimental-test-coverage test-concurrency= test-name-pattern= test-only test-timeout= watch',
  // Another reporter may be any module.
  words: /^--test-reporter=(?:dot|junit|lcov|spec|tap)$/,
  operands: TEST_FILE,
  // It stands for what comes through a pipe.
  unusual: / - /,
};
const PLAYWRIGHT: UsualCalls = {
  runsFound: 'all',
  short: 'g:j:x',
  long: 'config= forbid-only fully-parallel global-timeout= grep= grep-invert= headed last-failed list max-failures= no-deps pass-with-no-tests project= quiet repeat-each= reporter= retries= shard= timeout= trace= workers=',
  more: '-u --update-snapshots',
  unusual: LOADS_TEXT,
};

/** What is handed to a script for tests goes to one of them, with and without `--`. */
const TEST_SCRIPT: UsualCalls = {
  ...JS_TESTS,
  short: 'bist:w:',
  long: `${JS_TESTS.long} workspace= workspaces`,
  more: `${JS_TESTS.more} --prefix=`,
  behind: JS_TESTS,
};

const TSC: UsualCalls = {
  short: 'p:w',
  long:
    'allowJs checkJs diagnostics extendedDiagnostics incremental? jsx= lib= listFiles module= ' +
    'moduleResolution= noEmit noErrorTruncation noImplicitAny noUnusedLocals noUnusedParameters ' +
    'pretty? project= showConfig skipLibCheck? strict? target= traceResolution types= watch',
  more: '-b --build',
  less: '--noEmit --showConfig',
  // Then it writes a `.js` beside each source after all.
  unusual: / --noemit (?:false|null) /i,
};

const ESLINT: UsualCalls = {
  // Folders may have settings of their own, and these are code.
  runsFound: 'named',
  short: 'c:f:',
  long:
    'cache cache-strategy= color config= debug env= ext= format= ignore-pattern= max-warnings= ' +
    'no-color no-error-on-unmatched-pattern no-eslintrc no-ignore no-warn-ignored quiet ' +
    'report-unused-disable-directives rule=',
  more: '--fix',
  unusual: LOADS_TEXT,
};

const MYPY: UsualCalls = {
  short: 'm:p:v',
  long:
    'allow-redefinition check-untyped-defs config-file= disallow-untyped-defs disable-error-code= ' +
    'enable-error-code= exclude= explicit-package-bases follow-imports= hide-error-context ' +
    'ignore-missing-imports implicit-optional module= namespace-packages no-color-output ' +
    'no-error-summary no-incremental package= platform= pretty python-version= ' +
    'show-column-numbers show-error-codes show-error-context show-traceback strict strict-optional ' +
    'verbose warn-return-any warn-unreachable warn-unused-ignores',
  // The settings name modules to load, and files to write.
  unusual: / --config-file(?![ =][^ ]*(?:mypy\.ini|pyproject\.toml|setup\.cfg) )/,
};

const CARGO_SHORT = 'F:j:p:qrv';
const CARGO_LONG =
  'all all-features all-targets bench= benches bin= bins color= doc example= examples exclude= ' +
  'features= frozen jobs= keep-going lib locked message-format= no-default-features no-fail-fast ' +
  'no-run offline package= profile= quiet release target= test= tests verbose workspace';
const CARGO: UsualCalls = {
  // Settings usually name the members as `crates/*`, and their build scripts run with the build.
  runsFound: 'all',
  foundIn: /^(?:\.cargo|benches|crates|examples|packages|src|tests)(?:\/|$)/,
  members: ['Cargo.toml'],
  short: CARGO_SHORT,
  long: CARGO_LONG,
};
const CARGO_TEST: UsualCalls = {
  ...CARGO,
  behind: {
    short: 'q',
    long: 'color= exact format= ignored include-ignored list nocapture no-capture quiet show-output skip= test-threads=',
  },
};

/** Also behind two dashes. A value may stand in the next word. */
const GO_BUILD_WORDS = 'a|n|v|x|p|race|trimpath|tags|mod(?==(?:readonly|vendor)$)';
const GO_TEST: UsualCalls = {
  runsFound: 'named',
  endsAt: 'go.mod',
  words: new RegExp(
    `^--?(?:${GO_BUILD_WORDS}|bench|benchmem|benchtime|count|cover|covermode|coverpkg|cpu|failfast|fullpath|json|list|parallel|run|short|shuffle|skip|timeout|vet)(?:=.*)?$|^--?coverprofile=(?:\\w[\\w.-]*\\.(?:out|cov)|cov[\\w.-]*\\.txt)$`,
    's',
  ),
  more: '-o= -coverprofile=',
};

const DOTNET: UsualCalls = {
  short: 'c:v:',
  long: 'configuration= filter= no-build no-restore nologo verbosity=',
  // With a slash in front it is an option.
  operands: /^\w[\w./-]*$/,
};
/** Any other word is a task, or a property that steers one. */
const NO_OPERANDS = /^$/;
const GRADLE_TEST: UsualCalls = {
  runsFound: 'all',
  foundIn: /(?:^|\/)(?:buildSrc|src)(?:\/|$)/,
  short: 'iq',
  long: 'console= info offline quiet rerun stacktrace tests=',
  operands: NO_OPERANDS,
};
const MAVEN_TEST: UsualCalls = {
  runsFound: 'all',
  foundIn: /(?:^|\/)(?:\.mvn|src)(?:\/|$)/,
  short: 'BeoqU',
  words: /^-D(?:test|it\.test)=[\w.*#,+!-]+$/,
  operands: NO_OPERANDS,
};
const DJANGO_TEST: UsualCalls = {
  runsFound: 'all',
  short: 'k:v:',
  long: 'exclude-tag= failfast keepdb no-input noinput parallel? tag= verbosity=',
  operands: /^\w[\w.]*$/,
};

const COMPILER: UsualCalls = {
  // With any other name or value, `-D` puts a text of the line into the code: `-Dputs=system`.
  words:
    /^-(?:W(?!l,|p,|a,)[\w=+.-]*|[gm][\w+-]*(?:=[\w+,-]+)?|f[\w-]+|f(?:sanitize|visibility|diagnostics-color)=[\w,-]+|O\w*|std=[\w+]+|[cSEvwILlo]|[ILl].+|D ?(?=[A-Z_])\w+(?:=(?:[A-Z\d_.+-]*|true|false|\\?"[\w .:+-]*\\?"))?|U[A-Z_]\w*|o[^/~.-].*|pthread|pipe|pedantic(?:-errors)?|ansi|static|shared|MM?D?|MP)$/s,
  // Over sources, to another place, or among what programs obey.
  unusual:
    / -o ?(?:[/~]|\.(?!\/\w)|\S*(?:configure|gradlew|makefile|mvnw) |\S*\/\.|\S*\.(?!(?:a|d|dll|dylib|elf|exe|hex|i|o|out|s|so|wasm) )\w+ |(?:\S*\/)?[A-Z]\w* )/,
};

/** A package brings code of its own, which runs as soon as it is installed. So each needs an answer. */
const NPM_INSTALL: UsualCalls = {
  // The scripts `prepare` and `postinstall` of each member run as well.
  runsFound: 'all',
  members: ['package.json', 'pnpm-workspace.yaml'],
  short: 'BDEOPS',
  long:
    'dev exact frozen-lockfile ignore-scripts include= legacy-peer-deps no-audit no-fund ' +
    'no-package-lock no-save offline omit= optional prefer-offline prod production save save-dev ' +
    'save-exact save-optional save-peer silent verbose workspace=',
  operands: NO_OPERANDS,
};
const PIP_INSTALL: UsualCalls = {
  short: 'c:e:qr:Uv',
  long: 'constraint= disable-pip-version-check editable= no-build-isolation no-cache-dir no-deps pre quiet requirement= upgrade verbose',
  operands: /^\.(?:\[[\w,-]+\])?$/,
  // Any text may be a list of packages, and each of them runs code.
  unusual:
    /:\/\/|@| (?:-\w*e|--editable)(?![ =]?\.(?:\[[\w,-]+\])? )| (?:-\w*[cr]|--constraint|--requirement)(?![ =]?[^ ]*(?:constraint|req(?:uirement)?s)[^ ]* )/,
};

const SECRETS = /secret|:\/\//i;
const KUBECTL_GET: UsualCalls = {
  short: 'Al:n:o:w',
  long: 'all-namespaces field-selector= namespace= no-headers output= selector= show-kind show-labels sort-by= watch',
  // In other formats stand the environments of containers, with their keys.
  unusual: new RegExp(`${SECRETS.source}| (?:-\\w*o|--output)(?![ =]?(?:wide|name) )`, 'i'),
};

const LINT_SCRIPT: UsualCalls = { runsFound: 'all' };

/**
 * Neither an address nor `from:to`, and no change that a stranger proposes: that has such a name, or only that of its
 * commit. The next test would run it.
 */
const REMOTE_OR_BRANCH =
  /^(?!(?:refs\/)?(?:pull|pull-requests|merge-requests|changes)\/|[\da-f]{40})\w[\w./-]*$/;

const MAKE: UsualCalls = {
  short: 'Bj:knsw',
  long: 'always-make dry-run jobs? keep-going no-print-directory quiet silent',
  // Another target is another task. Of other values, the lines behind it make programs and places:
  // `rm -rf $(OUT)`, `$(PYTHON) -m x`.
  operands: /^[A-Za-z_]\w*=(?:\d+|[yn]|yes|no|on|off|true|false)$/,
};
const MAKE_TEST: UsualCalls = {
  ...MAKE,
  runsFound: 'all',
  operands: new RegExp(
    `${MAKE.operands!.source}|^(?:FILTER|PATTERN|SUITE|T|TESTS?)=\\w[\\w.,:+-]*(?:/\\w[\\w.,:+-]*)*$`,
  ),
};

/** Any other word is code that TeX runs: `\\input{/etc/x}`. */
const TEX_FILE = new RegExp(`^(?!.*${TEXT_ENDING}$)\\w[\\w./-]*$`, 'i');

/** By the words that a rule names. The longest that begins a command counts. */
const USUAL_CALLS: ReadonlyMap<string, UsualCalls> = new Map(
  Object.entries<UsualCalls>({
    // Tests.
    ava: {
      runsFound: 'named',
      operands: TEST_FILE,
      short: 'm:svT:wc:',
      long: 'concurrency= fail-fast match= serial timeout= verbose watch',
    },
    ctest: {
      short: 'C:E:L:R:j:QVN',
      long: 'build-config= exclude-regex= extra-verbose label-regex= output-on-failure parallel= progress quiet repeat= rerun-failed schedule-random stop-on-failure test-dir= tests-regex= timeout= verbose',
    },
    'cypress run': {
      short: 'b:eqs:',
      long: 'browser= component e2e headed headless port= quiet spec=',
      // It may be any program.
      unusual: / (?:-\w*b|--browser)(?![ =]?\w+ )/,
    },
    'bun test': {
      runsFound: 'all',
      short: 't:',
      long: 'bail? coverage only test-name-pattern= timeout= todo watch',
    },
    'dotnet test': DOTNET,
    'gradle test': GRADLE_TEST,
    'gradlew test': GRADLE_TEST,
    jest: JS_TESTS,
    mocha: MOCHA,
    phpunit: {
      runsFound: 'named',
      foundIn: /(?:^|\/)tests?(?:\/|$)/i,
      operands: TEST_FILE,
      short: 'v',
      long: 'colors? debug exclude-group= filter= group= no-coverage stop-on-error stop-on-failure testdox testsuite= verbose',
    },
    'playwright test': PLAYWRIGHT,
    pytest: PYTEST,
    'rails test': {
      runsFound: 'named',
      foundIn: /(?:^|\/)test(?:\/|$)/,
      operands: TEST_FILE,
      short: 'bn:v',
      long: 'backtrace fail-fast name= verbose',
    },
    rspec: {
      runsFound: 'named',
      foundIn: /(?:^|\/)spec(?:\/|$)/,
      operands: TEST_FILE,
      short: 'be:f:t:',
      long: 'backtrace color example= fail-fast? format= next-failure no-color only-failures order= seed= tag=',
      // Any other name is that of a class, for which it loads `lib/deploy.rb`.
      unusual:
        / (?:-\w*f|--format)(?![ =]?(?:d|documentation|f|failures|h|html|j|json|p|progress) )/,
    },
    tox: {
      runsFound: 'all',
      short: 'e:pqv',
      long: 'parallel?',
      // Another environment is another task, such as `release`.
      unusual:
        / -\w*e(?! ?(?:(?:py\d[\w.-]*|cov\w*|flake8|lint|mypy|tests?|docs?|typing|unit),?)+ )/,
    },
    unittest: {
      runsFound: 'all',
      short: 'bcfk:qv',
      long: 'buffer failfast locals quiet verbose',
      // The second word says which files are tests.
      unusual: / discover \S+ (?=[^\s-])(?!\S*test)/,
    },
    vitest: JS_TESTS,

    // Checks.
    'biome check': {
      long: 'colors= max-diagnostics= staged changed',
      more: '--write --fix --unsafe',
    },
    'biome format': { long: 'colors= staged changed', more: '--write --fix' },
    'biome lint': {
      long: 'colors= max-diagnostics= staged changed',
      more: '--write --fix --unsafe',
    },
    black: {
      short: 'l:qSt:v',
      long: 'check color diff exclude= fast include= line-length= no-color preview quiet safe skip-string-normalization target-version= verbose',
      less: '--check --diff',
    },
    'clang-format': {
      short: 'n',
      long: 'dry-run style= verbose Werror',
      more: '-i',
      // It takes each text for C.
      operands: /\.(?:c|cc|cpp|cs|cu|cxx|h|hh|hpp|hxx|inl|java|m|mm|proto)$/,
    },
    eslint: ESLINT,
    flake8: {
      short: 'qv',
      long: 'count exclude= extend-ignore= ignore= max-complexity= max-line-length= per-file-ignores= select= show-source statistics',
    },
    gofmt: { short: 'dels', more: '-w' },
    'golangci-lint run': {
      short: 'D:E:v',
      long: 'disable= disable-all enable= enable-all fast new new-from-rev= timeout= verbose',
      more: '--fix',
    },
    hadolint: { short: 'f:', long: 'failure-threshold= format= ignore= no-color' },
    isort: {
      short: 'cqv',
      long: 'check check-only diff line-length= profile= quiet verbose',
      less: '-c --check --check-only --diff',
    },
    mypy: MYPY,
    prettier: {
      runsFound: 'named',
      short: 'cl',
      long: 'check config= ignore-path= ignore-unknown list-different log-level= loglevel= no-color no-config no-error-on-unmatched-pattern parser= print-width= single-quote tab-width=',
      more: '-w --write',
      unusual: new RegExp(` --config[ =]${OTHER_SCRIPT}`),
    },
    'phpstan analyse': { short: 'l:v', long: 'level= memory-limit= no-progress' },
    pylint: {
      short: 'd:Ef:j:rs:v',
      long: 'disable= enable= errors-only ignore= jobs= max-line-length= output-format= rcfile= score= verbose',
      // Behind a colon stands where the report goes. The settings may hold code.
      unusual:
        / (?:-\w*f|--output-format)(?![ =]?\w+ )| --rcfile(?![ =][^ ]*(?:pylintrc|pyproject\.toml|setup\.cfg|tox\.ini) )/,
    },
    pyright: {
      short: 'p:',
      long: 'level= outputjson project= pythonversion= stats verbose warnings',
    },
    rubocop: {
      runsFound: 'named',
      short: 'f:lx',
      long: 'color format= lint no-color only= parallel',
      more: '-a -A --autocorrect --autocorrect-all',
    },
    'ruff check': {
      short: 'nqv',
      long: 'config= diff exclude= extend-select= ignore= line-length= no-cache no-fix output-format= preview quiet select= show-fixes statistics target-version= verbose',
      more: '--fix --unsafe-fixes',
      // In place of a file it may hold settings.
      unusual: / --config[ =][^ =]+=/,
    },
    'ruff format': {
      short: 'nqv',
      long: 'check config= diff exclude= line-length= preview quiet target-version= verbose',
      less: '--check --diff',
      // In place of a file it may hold settings.
      unusual: / --config[ =][^ =]+=/,
    },
    rustfmt: { long: 'check color= edition= quiet verbose', less: '--check' },
    shellcheck: { short: 'axe:f:i:o:s:S:', long: 'exclude= format= severity= shell=' },
    shfmt: { short: 'dlsi:', long: 'diff list simplify', more: '-w --write' },
    stylelint: {
      runsFound: 'named',
      short: 'f:q',
      long: 'config= formatter= quiet max-warnings=',
      more: '--fix',
      unusual: LOADS_TEXT,
    },
    tsc: TSC,
    yamllint: { short: 'd:f:s', long: 'format= strict' },

    // Builds.
    'cargo bench': CARGO_TEST,
    'cargo build': CARGO,
    'cargo check': CARGO,
    'cargo clippy': {
      ...CARGO,
      long: `${CARGO_LONG} no-deps`,
      more: '--fix',
      behind: { short: 'A:D:W:' },
    },
    'cargo doc': { ...CARGO, long: `${CARGO_LONG} no-deps document-private-items` },
    'cargo fmt': {
      short: 'p:qv',
      long: 'all check package= quiet verbose',
      less: '--check',
    },
    'cargo nextest run': {
      ...CARGO,
      short: `${CARGO_SHORT}E:`,
      long: `${CARGO_LONG} no-capture retries= run-ignored=`,
    },
    'cargo test': CARGO_TEST,
    'cmake --build': {
      short: 'j:t:v',
      long: 'config= parallel? target= verbose',
      unusual: /clean|install|package|publish|deploy|flash|release|upload/,
    },
    'dotnet build': DOTNET,
    'go build': { words: new RegExp(`^--?(?:${GO_BUILD_WORDS})(?:=.*)?$`, 's'), more: '-o=' },
    'go fmt': { words: /^-[nx]$/ },
    'go test': GO_TEST,
    'go vet': { words: new RegExp(`^--?(?:${GO_BUILD_WORDS}|json)(?:=.*)?$`, 's') },
    javac: {
      words: /^-(?:d|cp|classpath|encoding|g|nowarn|parameters|Xlint(?::[\w,-]+)?)$|^--release$/,
    },
    latexmk: {
      words: /^-(?:pdf|xelatex|lualatex|quiet|silent|f|g|halt-on-error|interaction=\w+)$/,
      operands: TEX_FILE,
      obeysInput: true,
    },
    make: MAKE,
    'next build': {
      runsFound: 'all',
      foundIn: /^(?:src\/)?(?:app|pages)(?:\/|$)/,
      long: 'debug no-lint profile turbo turbopack',
    },
    'next dev': { short: 'p:', long: 'port= turbo turbopack' },
    // As for `make`, another target is another task, unless it is a file.
    ninja: {
      short: 'C:j:k:nv',
      operands: /^(?!.*(?:clean|install))(?:all|tests?|check|[^./]*[./].*)$/,
    },
    pdflatex: {
      words: /^--?(?:interaction=\w+|halt-on-error|file-line-error|synctex=\d|draftmode)$/,
      operands: TEX_FILE,
      obeysInput: true,
    },
    protoc: {
      short: 'I:',
      long: 'proto_path=',
      more: '--cpp_out= --java_out= --python_out= --pyi_out=',
    },
    rollup: {
      short: 'cw',
      long: 'config silent watch',
      operands: /^[\w./-]+$/,
      unusual: LOADS_TEXT,
    },
    'vite build': { short: 'm:', long: 'mode= logLevel= minify? sourcemap?' },

    webpack: {
      short: 'c:w',
      long: 'config= mode= no-color progress watch',
      // `val-loader!data:…` is code as well.
      operands: /^[\w./-]+$/,
      unusual: LOADS_TEXT,
    },

    // Packages.
    ...Object.fromEntries(
      ['npm install', 'npm i', 'npm ci', 'pnpm install', 'yarn install'].map(name => [
        name,
        NPM_INSTALL,
      ]),
    ),
    'pip install': PIP_INSTALL,
    'pip3 install': PIP_INSTALL,

    yq: {
      short: 'Cejno:Pp:r',
      long: 'indent= input-format= output-format=',
      // These open other files, or show the environment.
      unusual:
        /\$|\b(?<![.]\w*)(?:load\w*|(?:str)?env(?:subst)?|import|include|inputs?|system|eval)\b/,
    },

    // Repositories.
    'git add': {
      short: 'AnNuv',
      long: 'all dry-run intent-to-add update verbose',
      more: '-f --force',
    },
    'git branch': {
      short: 'qtv',
      long: 'no-track quiet track?',
      // The next `git push` goes there.
      more: '-u= --set-upstream-to=',
    },
    'git checkout -b': { short: 'qt', long: 'no-track quiet track?' },
    'git commit': {
      short: 'aF:im:oqsu',
      // With `-v` it shows the changes of all files, also of those that a rule closes.
      long: 'no-edit signoff no-gpg-sign quiet all allow-empty allow-empty-message author= cleanup= date= dry-run file= fixup= include message= only short squash= status trailer=',
      more: '-n --amend --no-verify',
      readsTexts: true,
    },
    'git fetch': {
      short: 'apqtv',
      long: 'all depth= prune quiet tags unshallow verbose',
      operands: REMOTE_OR_BRANCH,
    },
    'git restore --staged': { short: 'q', long: 'quiet' },
    'git stash push': {
      short: 'km:qSu',
      long: 'include-untracked keep-index message= quiet staged',
    },
    // It refuses where changes would be lost. `-` is the branch before this one.
    'git switch': {
      short: 'c:dqt',
      long: 'create= detach no-track quiet track?',
      readsTexts: true,
    },
    'git tag': { short: 'am:', long: 'annotate message=', readsTexts: true },
    ...Object.fromEntries(
      'blame diff grep log ls-files ls-tree merge-base rev-list rev-parse shortlog show show-ref status'
        .split(' ')
        .map(name => [`git ${name}`, GIT_SUBCOMMANDS.get(name)!]),
    ),

    // Servers on this machine, of which it only reads pages.
    curl: {
      short: 'fH:iIkm:No:sSvw:X:',
      long:
        'connect-timeout= fail fail-with-body head header= include insecure max-time= no-buffer request= ' +
        'retry= retry-connrefused retry-delay= show-error silent verbose write-out=',
      place: /^(?:https?:\/\/)?((?:localhost|127\.0\.0\.1)(?::\d+)?)(?:[/?#]|$)/,
      unusual:
        / (?:-\w*X ?|--request)(?![ =]?(?:GET|HEAD) )| (?:-\w*[Hw] ?|--[\w-]+[ =])@|%output| -\w*o(?! ?\/dev\/null )/,
      accepts: printsOnlyValues,
    },

    // Containers and clusters.
    'docker build': {
      short: 'f:qt:',
      long: 'build-arg= file= label= load no-cache platform= progress= pull quiet tag= target=',
      // Without a value, an argument takes that of the environment. The folder may be an address.
      // Its value may be the image or the proxy of a stranger.
      unusual:
        /:\/\/| (?:\S[^\s@]*@\S+:|github\.com\/)| --build-arg[ =](?!\w+=[\w.-]*(?: |$))| (?:-\w*f|--file)(?![ =]?[^ ]*(?:docker|container)file[^ /]* )/i,
      obeysInput: true,
    },
    'docker compose build': { short: 'q', long: 'no-cache progress= pull quiet' },
    'docker compose down': { short: 't:', long: 'timeout=' },
    'docker compose logs': {
      short: 'fn:t',
      long: 'follow no-color no-log-prefix since= tail= timestamps',
    },
    'docker compose ps': { short: 'aq', long: 'all quiet services' },
    'docker compose restart': { short: 't:', long: 'no-deps timeout=' },
    'docker compose stop': { short: 't:', long: 'timeout=' },
    'docker compose up': {
      short: 'dt:',
      long: 'build detach force-recreate no-build no-deps no-recreate quiet-pull timeout= wait',
    },
    'kubectl describe': { short: 'l:n:', long: 'namespace= selector=', unusual: SECRETS },
    'kubectl get': KUBECTL_GET,
    'kubectl logs': {
      short: 'c:fl:n:p',
      long: 'container= follow namespace= previous selector= since= tail= timestamps',
    },
    'terraform fmt': { words: /^-(?:check|diff|recursive)$/ },
    'terraform plan': { words: /^-(?:compact-warnings|detailed-exitcode|input=false|no-color)$/ },
    'terraform validate': { words: /^-(?:json|no-color)$/ },
  }),
);

/** `npm`, `pnpm --filter web` or `yarn workspace web run`. */
const SCRIPT_RUNNER =
  '^(?:npm|pnpm|yarn)(?: (?:--filter|-F|--prefix|-C|--workspace|-w|workspace) (?!\\S*\\.\\.)[@\\w][@\\w./-]*)?(?: run)?(?: -s| --silent)?';

/** In the order in which they are tried. */
const USUAL_SCRIPTS: ReadonlyArray<readonly [RegExp, UsualCalls]> = [
  [new RegExp(`${SCRIPT_RUNNER} (?:t|test|tests|unit)(?::[\\w:-]+)?$`), TEST_SCRIPT],
  [new RegExp(`${SCRIPT_RUNNER} (?:lint|typecheck|type-check)(?::[\\w:-]+)?$`), LINT_SCRIPT],
  [
    /^(?:tsx|node(?: --import[ =]tsx| --experimental-strip-types| --no-warnings)*) --test$/,
    NODE_TEST,
  ],
  // Of a script, these only say whether it could be read. With `+n`, the shell would run it.
  [/^(?:node (?:-c|--check)|(?:ba)?sh -n|php -l)$/, { operands: /^[\w./][\w./-]*$/ }],
  [/^python[\d.]* -m (?:compileall|py_compile)$/, { short: 'fq' }],
  [/^mvn(?: -[Beq]+)* test$/, MAVEN_TEST],
  [/^python[\d.]* manage\.py test$/, DJANGO_TEST],
  [/^make (?:test|check)[\w.:-]*$/, MAKE_TEST],
  [/^make (?!-)[\w.:-]+$/, MAKE],
];

/** `curl -w 'run()' … > a.log` would print a text of its own. `-w '%{http_code}\\n'` tells what has happened. */
function printsOnlyValues(words: readonly string[]): boolean {
  const formats = words.flatMap((word, index) => {
    const [, inWord] = /^(?:-[a-zA-Z]*w|--write-out(?:=|$))(.*)$/s.exec(word) ?? [];
    return inWord === undefined ? [] : [inWord || (words[index + 1] ?? '')];
  });
  return formats.every(it => /^[\w\s\\:=.,/|-]*$/.test(it.replace(/%\{[\w.]+\}/g, '')));
}

/** `words` are separated by blanks, the program without its folder. */
export function getUsualCalls(words: string): UsualCalls | undefined {
  if (words.startsWith('docker-compose ')) return getUsualCalls(words.replace('-', ' '));
  if (/^(?:cc|c\+\+|gcc|g\+\+|clang|clang\+\+)$/.test(words)) return COMPILER;
  return USUAL_CALLS.get(words) ?? USUAL_SCRIPTS.find(([pattern]) => pattern.test(words))?.[1];
}
