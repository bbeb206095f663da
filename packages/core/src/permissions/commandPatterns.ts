import { isHardcodedProjectEnvExclusion, isLoaderEnvKey } from '../runtime/envKeys.ts';
import { isEnvAssignmentToken } from '../shell/commands/commandSplitting.ts';
import { scanShellTokens, stripQuoting } from '../shell/commands/shellTokens.ts';
import { ANY, ANY_WORDS, matchesPieces } from '../utils/text/wildcards.ts';
import { matcherColonIndex } from './ruleParser.ts';

/** Whether `git *` or `make test` covers a command. Assignments in front of the command are left out. */
export function matchesCommandPattern(pattern: string, command: string): boolean {
  return matchesNormalisedCommand(pattern, stripLeadingVariableAssignments(command));
}

export function matchesNormalisedCommand(pattern: string, command: string): boolean {
  return [pattern, spellOutColon(pattern)].some(it => matchesWildcards(it, command));
}

/**
 * The command's words without quotes, joined by single blanks, operators included. `mayDrop` says
 * which assignments may stand in front without being part of the text.
 */
export function stripLeadingVariableAssignments(
  command: string,
  mayDrop: (assignment: string) => boolean = () => true,
): string {
  const tokens = scanShellTokens(command)?.filter(token => token.kind !== 'heredoc');
  if (!tokens) return command.trim();
  const isDropped = (text: string) => isEnvAssignmentToken(text) && mayDrop(text);
  const first = tokens.findIndex(({ kind, text }) => kind !== 'word' || !isDropped(text));
  if (first < 0) return '';
  return tokens
    .slice(first)
    .map(({ kind, text }) => (kind === 'word' ? stripQuoting(text) : text))
    .join(' ')
    .trim();
}

/** The variable that an assignment word sets. */
export function getVariable(assignment: string): string {
  return /^\w*/.exec(assignment)?.[0] ?? '';
}

/** A variable that can choose or load the code which a command runs. */
export function canSteerPrograms(variable: string): boolean {
  return (
    isLoaderEnvKey(variable) ||
    isHardcodedProjectEnvExclusion(variable) ||
    STEERING_VARIABLES.test(variable)
  );
}

const STEERING_VARIABLES = new RegExp(
  `^(?:${[
    'IFS|CLASSPATH|GCONV_PATH|ZDOTDIR|XDG_\\w+|GIT_\\w+|KUBECONFIG|AWS_CONFIG_FILE|CURL_HOME|WGETRC',
    '\\w*EDITOR|\\w*PAGER|\\w+_OPTIONS|\\w+_OPTS|\\w+_ADDOPTS|VIMINIT|EXINIT|LESS(?:EDIT|KEY\\w*)',
    'MAKEFILES|G?(?:NU)?MAKEFLAGS|CC|CXX|CPP|LD|AR|RUST(?:C\\w*|(?:DOC)?FLAGS)|CMAKE_\\w+|GH_CONFIG_DIR|RSYNC_RSH|PSQLRC',
    'GO(?:FLAGS|ROOT|PATH|PROXY|TOOLCHAIN|ENV|CACHEPROG|\\w*SUMDB|INSECURE)|OPENSSL_(?:CONF|ENGINES|MODULES)',
    'CARGO_(?!TERM_|INCREMENTAL$)\\w+|NPM_CONFIG_\\w+|YARN_(?!ENABLE_)\\w+|BUNDLE_\\w+|GEM_\\w+',
    '(?:PIP|UV)_(?:\\w*INDEX\\w*|CONFIG_FILE|FIND_LINKS|PYTHON\\w*|TARGET)|PYTEST_PLUGINS',
    'PYTHON(?!UNBUFFERED|DONTWRITE|WARNINGS|HASHSEED|UTF8|IOENCODING)\\w+|RUBYLIB|PERL5\\w+|LUA_\\w+|PHP_?\\w+',
    'DOTNET_(?:STARTUP_HOOKS|ADDITIONAL_DEPS|SHARED_STORE)|CORE?CLR_\\w+|COR_\\w+',
    // Our own: one names the program itself, another the session in which it runs.
    'TARN_\\w+',
  ].join('|')})$`,
  'i',
);

/** `git:*` is another way to write `git *`. A program may have a colon in its name, too. */
function spellOutColon(pattern: string): string {
  const colon = matcherColonIndex(pattern);
  if (colon < 0) return pattern;
  return `${pattern.slice(0, colon)} ${pattern.slice(colon + 1).trimStart()}`.trim();
}

function matchesWildcards(pattern: string, command: string): boolean {
  if (pattern === '*') return true;
  if (!pattern.includes('*')) return command === pattern || command.startsWith(`${pattern} `);
  const pieces = pattern
    .split(/( ?\*)/)
    .filter(Boolean)
    .map(piece => (piece === ' *' ? ANY_WORDS : piece === '*' ? ANY : piece));
  return matchesPieces(pieces, command);
}
