import { isEnvAssignmentToken, readSimpleCommands } from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { stripQuoting } from '../shell/commands/shellTokens.ts';
import { UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { startsOthers, unwrapCommand } from '../shell/lines/wrappers.ts';
import { matcherColonIndex, type PermissionRule, SHELL_LIKE_TOOLS } from './ruleParser.ts';

/** Rules that would let any code run without a look at it. In mode `auto` they don't count. */
export function isDangerousAllowRule(rule: PermissionRule): boolean {
  return !rule.invalid && isDangerousBashRule(rule);
}

export function isDangerousBashRule({ toolName, specifier }: PermissionRule): boolean {
  if (!SHELL_LIKE_TOOLS.has(toolName)) return false;
  const pattern = specifier?.trim().toLowerCase() ?? '';
  if (pattern === '' || pattern === '*') return true;
  const [word = ''] = pattern.split(/\s/, 1);
  if (!isInterpreterToken(word)) return false;
  const colon = matcherColonIndex(pattern);
  if ((pattern === word && colon < 0) || pattern.includes('*')) return true;
  return colon >= 0 && pattern.slice(colon + 1).trim() === '';
}

/** `$X *`: the next line may put another program into the variable. */
function hasComputedProgram(pattern: string): boolean {
  return /^(?:(?:source|\.) )?[^\s$`*?]*[$`*?]/.test(pattern.replace('$HOME/', '~/'));
}

/** Whether a command runs any code as soon as more words follow, as rules for it allow. */
export function isOpenToAnyCode(command: string): boolean {
  const commands = readSimpleCommands(command) ?? [];
  return commands.length === 1 && mayBecomeAnything(commands[0]!.words.map(stripQuoting));
}

function mayBecomeAnything(words: readonly string[]): boolean {
  const [program = '', ...args] = words.slice(words.findIndex(it => !isEnvAssignmentToken(it)));
  // These put their words together to a line.
  if (/^(?:eval|ssh|watch|parallel)$/.test(normalizeExecutableName(program))) return true;
  if (hasComputedProgram(program)) return true;
  const inner = unwrapCommand([program, ...args]);
  if (inner && 'words' in inner) return mayBecomeAnything(inner.words);
  // It looks for its tests in the folder, and takes none from a pipe. With `--test-only` alone it would.
  const isTest = args.includes('--test') && args.every(it => /^--test\b/.test(it));
  if (program === 'node' && isTest) return false;
  const hasOperand = args.some(word => !word.startsWith('-') && word !== UNKNOWN_TEXT);
  return !hasOperand && isInterpreterToken(program);
}

function isInterpreterToken(word: string): boolean {
  const withoutStars = word.replace(/(?<!\*)\*+$/, '');
  const colon = matcherColonIndex(withoutStars);
  const program = colon < 0 ? withoutStars : withoutStars.slice(0, colon);
  const name = program.replace(/^.*[/\\]/, '').replace(/\.(?:exe|cmd|bat|com)$/, '');
  // `python3.11` is a `python`.
  const names = [name, name.replace(/(?<=[a-z])\d[\d.]*$/, '')];
  return names.some(it => DANGEROUS_BASH_INTERPRETERS.has(it) || startsOthers(it));
}

const DANGEROUS_BASH_INTERPRETERS: ReadonlySet<string> = new Set(
  (
    'python pypy node nodejs deno bun tsx ts-node npx pnpx bunx uvx ruby perl php lua luajit ' +
    'pwsh powershell cmd osascript tclsh expect irb rscript julia groovy scala kotlin java jshell ' +
    'csh tcsh awk gawk mawk eval source . trap alias find parallel ssh su nsenter watch ' +
    'rlwrap sshpass firejail hyperfine valgrind entr watchexec nodemon concurrently cross-env tmux screen script at batch crontab systemd-run ' +
    'wsl gdb vi vim nvim ex ed emacs sqlite3 psql mysql mariadb ld.so'
  ).split(' '),
);
