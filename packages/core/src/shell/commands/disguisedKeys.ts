import type { SimpleCommand } from './commandSplitting.ts';
import { getKnownProgramName } from './programName.ts';
import { readShellWord } from './shellWord.ts';

/**
 * The user's keys are taken out of what tools print. That finds none that was written backwards, in
 * another code or in pieces first, as `env | base64` does.
 */
export function mayDisguiseKeys(commands: readonly SimpleCommand[]): boolean {
  if (commands.some(({ words }) => words.some(word => KEY_PIECE.test(word)))) return true;
  const lines = commands.map(({ words }) => {
    const [program = '', ...args] = words.map(word => readShellWord(word).value);
    return { words, name: getKnownProgramName(program) ?? '', args };
  });
  const showsKeys = lines.some(
    ({ words, name, args }) =>
      /^(?:env|printenv)$/.test(name) ||
      (name === 'set' && args.length === 0) ||
      words.some(word => KEY_VARIABLE.test(word)),
  );
  return showsKeys && lines.some(({ name, args }) => changesText(name, args));
}

const KEY_VARIABLE = /\$\{?!?\w*(?:KEY|TOKEN|SECRET|PASS|CREDENTIAL)/i;

/** `${TOKEN%?}` is all but the last letter; `${TOKEN:+set}` only says that there is one. */
const KEY_PIECE = /\$\{!?\w*(?:KEY|TOKEN|SECRET|PASS|CREDENTIAL)\w*(?:[#%/^,@]|:(?![-+=?]))/i;

function changesText(name: string, args: readonly string[]): boolean {
  // Only the names of the variables.
  if (/^(?:-d ?= -f ?1|-F ?= \{ ?print \$1 ?\})$/.test(args.join(' '))) return false;
  const pieces = PIECES.get(name);
  return TEXT_CHANGERS.has(name) || (pieces !== undefined && args.some(word => pieces.test(word)));
}

const TEXT_CHANGERS: ReadonlySet<string> = new Set(
  (
    'awk base64 bzip2 column cut expr fold gzip hexdump iconv join jq od openssl paste rev sed ' +
    'shuf strings tr xxd xz'
  ).split(' '),
);

/** With these options others print parts of lines. */
const PIECES: ReadonlyMap<string, RegExp> = new Map([
  ...['head', 'tail'].map(name => [name, /^-(?:\w*c|-b)/] as const),
  ...['grep', 'egrep', 'fgrep'].map(name => [name, /^-(?:\w*o|-only)/] as const),
  ['rg', /^-(?:\w*[or]|-(?:only|rep))/],
  ['printf', /%[^%\w]*(?:[\d.*]+\w|[^s%\d.*])/],
]);
