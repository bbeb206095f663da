import { hasGitKeys } from '../../git/gitKeys.ts';
import { isEnvAssignmentToken, type SimpleCommand } from './commandSplitting.ts';
import { getKnownProgramName } from './programName.ts';
import { scanShellTokens } from './shellTokens.ts';
import { readShellWord } from './shellWord.ts';

/**
 * The user's keys are taken out of what tools print. That finds none that was written backwards, in
 * another code or in pieces first, as `env | base64` does, and none that is found out letter by letter.
 */
export function mayDisguiseKeys(
  commands: readonly SimpleCommand[],
  line: string,
  directory?: string,
): boolean {
  const texts = commands.flatMap(getTexts);
  if (texts.some(text => KEY_PIECE.test(text))) return true;
  const showsGitKeys =
    directory !== undefined && commands.some(showsGitSettings) && hasGitKeys(directory);
  const isShowing = (command: SimpleCommand) =>
    showsKeys(command) || (showsGitKeys && showsGitSettings(command));
  if (!commands.some(isShowing) && !hasKeyInHeredoc(line)) return false;
  // Another variable may hold one by now.
  if (texts.some(text => ANY_PIECE.test(text))) return true;
  // What a loop or a group reads or prints is not told by its commands.
  const areAllFed = PIPED_GROUP.test(line) || commands.some(readsForGroup);
  let isFed = areAllFed;
  return commands.some(command => {
    const mayHaveKey = isFed || isShowing(command) || mayGetKey(command);
    isFed = areAllFed || (mayHaveKey && !/^(?:;|\n|&&?|\|\||;;)?$/.test(command.endsWith));
    return mayHaveKey && !keepsWholeWords(command);
  });
}

function showsKeys(command: SimpleCommand): boolean {
  const { name, args } = readCall(command.words);
  if (name === 'printenv' && args.length > 0) return args.some(word => KEY_NAME.test(word));
  return (
    /^(?:env|printenv|set)$/.test(name) || getTexts(command).some(text => KEY_VARIABLE.test(text))
  );
}

/** Git signs in with keys that stand there. */
function showsGitSettings(command: SimpleCommand): boolean {
  const { name, args } = readCall(command.words);
  if (name === 'git') return args.some(word => /^(?:config|remote|var)$/.test(word));
  return getTexts(command).some(text => /\.git\/config|\.gitconfig/.test(text));
}

function hasKeyInHeredoc(line: string): boolean {
  return (scanShellTokens(line) ?? []).some(
    ({ kind, text, expands }) => kind === 'heredoc' && expands && KEY_VARIABLE.test(text),
  );
}

const KEY_NAME = /KEY|TOKEN|SECRET|PASS|CREDENTIAL/i;
const KEY_VARIABLE = new RegExp(`\\$\\{?!?\\w*(?:${KEY_NAME.source})`, 'i');
/** `${TOKEN%?}` is all but the last letter; `${TOKEN:+set}` only says that there is one. */
const ANY_PIECE = /\$\{!?\w+(?:[#%/^,@]|:(?![-+=?]))/;
const KEY_PIECE = new RegExp(`\\$\\{!?\\w*(?:${KEY_NAME.source})\\w*(?:[#%/^,@]|:(?![-+=?]))`, 'i');
const PIPED_GROUP = /(?:[)}]|\b(?:done|esac|fi))[^;&|\n]*\|(?!\|)/;

function readsForGroup({ words, redirects }: SimpleCommand): boolean {
  return words.length === 0 && redirects.some(({ operator }) => operator.startsWith('<'));
}

function getTexts({ words, redirects }: SimpleCommand): string[] {
  return [...words, ...redirects.flatMap(({ target }) => target ?? [])];
}

function readCall(words: readonly string[]): { name: string; args: string[] } {
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0) return { name: '', args: [] };
  const [program = '', ...args] = words.slice(first).map(word => readShellWord(word).value);
  return { name: getKnownProgramName(program) ?? program, args };
}

/** From a variable, a file or the output of other commands. */
function mayGetKey(command: SimpleCommand): boolean {
  return (
    command.redirects.some(({ operator }) => operator.startsWith('<')) ||
    getTexts(command).some(text => /[$`]|<\(/.test(text))
  );
}

function keepsWholeWords({ words, redirects }: SimpleCommand): boolean {
  const splits = words.some(word => /^IFS=./.test(word));
  const { name, args } = readCall(words);
  if (name === '') return !splits;
  // There the sign compares letters.
  if (name === '[[' && redirects.length > 0) return false;
  // Only the names of the variables.
  if (/^(?:cut -d ?= -f ?1|awk -F ?= \{ ?print \$1 ?\})$/.test([name, ...args].join(' ')))
    return true;
  const allowed = KEEPING.get(name);
  return !splits && allowed !== undefined && args.every(word => allowed.test(word));
}

/** Programs that print lines and words as a whole, with the arguments for which that is so. */
const KEEPING: ReadonlyMap<string, RegExp> = new Map([
  ...'break cat cd continue done echo env esac exit export false for nl printenv pwd set sort true uniq wc'
    .split(' ')
    .map(name => [name, /^/] as const),
  ...['head', 'tail'].map(name => [name, /^(?!-\w*c|-b|--b)/] as const),
  ...['grep', 'egrep', 'fgrep'].map(name => [name, /^(?!-\w*o|--only)/] as const),
  ['git', /^(?:-[lvz]|--(?:all|get(?:-all|-regexp)?|global|list|local|show-origin)|\w[\w.:/@-]*)$/],
  ['rg', /^(?!-\w*[or]|--(?:only|rep))/],
  ['printf', /^(?!.*%[^%\w]*(?:[\d.*]+\w|[^s%\d.*]))/s],
  ['read', /^(?:-r|\w+)$/],
  // Whether there is one.
  ...['[', '[[', 'test'].map(name => [name, /^(?:-[nz]|\]\]?|\0)$/] as const),
]);
