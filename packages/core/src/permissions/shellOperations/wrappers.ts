/*
 * Peels the outer layer off commands that start others, so that the command inside can be looked
 * at. One path takes the split words of a command and gives back either the words behind the
 * wrapper or a text that still has to be parsed; the clauses of `find` are cut out on their own.
 * Another path takes the tokens of a whole line and gathers the texts that a shell in it may read
 * as input, using the first to see through wrappers. Both rely on the same constant tables, and
 * nothing is kept between calls.
 */
import {
  groupIntoCommands,
  isEnvAssignmentToken,
  type SimpleCommand,
} from '../../shell/commands/commandSplitting.ts';
import {
  consumeOptionsWithValues,
  normalizeExecutableName,
} from '../../shell/commands/commandWrappers.ts';
import { type ShellToken, stripQuoting } from '../../shell/commands/shellTokens.ts';
import { UNKNOWN_TEXT } from './tokenize.ts';

export type InnerCommand =
  | {
      words: string[];
      /** An option of the wrapper names another folder to run in. */
      changesFolder: boolean;
    }
  /** A text that a shell reads anew. */
  | { line: string };

/** What a command such as `sudo`, `timeout 5` or `bash -c` starts in turn. The words have no quotes. */
export function unwrapCommand(words: readonly string[]): InnerCommand | undefined {
  // One call takes off one layer: `sudo timeout 5 ls` becomes `timeout 5 ls`, which has to be
  // passed in again to get to `ls`.
  const name = normalizeExecutableName(words[0] ?? '');
  if (name === 'eval') return { line: words.slice(1).join(' ') };
  if (name === 'trap') return { line: words[1] ?? '' };
  // `ll=ls -l` leaves `ls -l`. Without an equals sign the whole word goes, and the line is empty.
  if (name === 'alias') return { line: words[1]?.replace(/^[^=]*=?/, '') ?? '' };
  if (SHELLS.has(name)) {
    // The `c` may stand among other letters. In `bash -lc 'ls' x` the marker is `-lc` and the line
    // is `ls`; words behind that are parameters of the script, not commands.
    const marker = words.findIndex((word, index) => index > 0 && /^-[a-z]*c[a-z]*$/i.test(word));
    const line = marker > 0 ? words.slice(marker + 1).find(word => !/^[-+]/.test(word)) : undefined;
    return line === undefined ? undefined : { line };
  }
  const wrapper = WRAPPERS.get(name);
  if (!wrapper) return undefined;
  let start = consumeOptionsWithValues(words, 1, new Set(wrapper.withValue.split(' ')));
  const options = words.slice(1, start);
  // `env A=1 ls` starts `ls`, so assignments are passed over. To `xargs` such a word would be the
  // program itself.
  while (name !== 'xargs' && isEnvAssignmentToken(words[start] ?? '')) start++;
  // In `timeout 5 ls` the options end at index 1, and one operand moves the start to 2, where `ls`
  // stands.
  start += wrapper.operands ?? 0;
  const inner = words.slice(start);
  if (inner.length === 0) return undefined;
  if (name === 'flock' && /^(?:-c|--command)$/.test(inner[0]!)) return { line: inner[1] ?? '' };
  return {
    // What `xargs` reads becomes the last words.
    words: name === 'xargs' ? [...inner, UNKNOWN_TEXT] : inner,
    changesFolder: wrapper.folder !== undefined && options.some(word => wrapper.folder?.test(word)),
  };
}

/** What a shell of the line gets to read as commands: `bash <<E`, `echo '…' | sh`. */
export function readFedLines(tokens: readonly ShellToken[]): string[] {
  const commands = groupIntoCommands(tokens);
  // A single reader is enough for the whole line: in `cat <<A; bash` the document counts too,
  // although it goes to `cat`.
  if (!commands.some(({ words }) => readsCommands(words.map(stripQuoting)))) return [];
  const documents = tokens.filter(({ kind }) => kind === 'heredoc').map(({ text }) => text);
  return [...documents, ...commands.flatMap(readPrintedText)];
}

function readsCommands(words: readonly string[]): boolean {
  const [program = '', ...args] = words.slice(words.findIndex(it => !isEnvAssignmentToken(it)));
  if (SHELLS.has(normalizeExecutableName(program))) {
    // Without arguments `every` holds, so a bare `bash` counts as reading its input. A script name
    // or a `-c` rules that out, unless `-s` is there.
    return args.includes('-s') || args.every(word => /^[-+](?!\w*c)/.test(word));
  }
  const inner = unwrapCommand([program, ...args]);
  // Goes down layer by layer, so `sudo env bash` is found. An inner text instead of words ends the
  // search, as that shell already has its commands.
  return inner !== undefined && 'words' in inner && readsCommands(inner.words);
}

function readPrintedText({ words, redirects, endsWith }: SimpleCommand): string[] {
  const [program = '', ...args] = words.map(stripQuoting);
  const isPrinted = /^(?:echo|printf)$/.test(program) && endsWith.startsWith('|');
  const text = args.filter(word => !/^-[neE]+$/.test(word)).join(' ');
  const strings = redirects.filter(({ operator }) => operator === '<<<');
  return [...(isPrinted ? [text] : []), ...strings.map(({ target = '' }) => stripQuoting(target))];
}

/** A shell, or a program whose arguments name the one to start. */
export function startsOthers(name: string): boolean {
  // The name is looked up as it stands, so callers must have normalized it: `/bin/bash` is not
  // found.
  return SHELLS.has(name) || WRAPPERS.has(name);
}

/** What follows `-exec` and its like among the words behind `find`. */
export function readFindClauses(
  args: readonly string[],
): Array<{ words: string[]; changesFolder: boolean }> {
  const clauses = [];
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (!/^-(?:exec|ok)(?:dir)?$/.test(word)) continue;
    const start = index + 1;
    // Ends on the closing sign, which the slice leaves out and the outer loop then steps over:
    // `-exec rm {} +` gives `rm {}`. A clause that is never closed runs to the last word.
    while (index < args.length && !endsClause(args, index)) index++;
    clauses.push({ words: args.slice(start, index), changesFolder: word.endsWith('dir') });
  }
  return clauses;
}

/** A plus that does not follow `{}` is a word like any other. */
function endsClause(args: readonly string[], index: number): boolean {
  return args[index] === ';' || (args[index] === '+' && args[index - 1] === '{}');
}

const SHELLS: ReadonlySet<string> = new Set(['sh', 'ash', 'bash', 'zsh', 'dash', 'ksh', 'fish']);

interface Wrapper {
  /**
   * Options whose value is the next word, parted by single spaces. If `-u` were missing for
   * `sudo`, `bob` in `sudo -u bob ls` would pass for the inner command.
   */
  withValue: string;
  /** Words in front of the inner command that are no options. */
  operands?: number;
  /**
   * Has no end anchor, so that values in the same word fit as well, as in `--chdir=/tmp`.
   */
  folder?: RegExp;
}

const WRAPPERS: ReadonlyMap<string, Wrapper> = new Map(
  Object.entries({
    sudo: {
      withValue:
        '-u -g -p -C -h -R -r -t -T -U -D --user --group --prompt --close-from --host --chroot --role --type --command-timeout --other-user --chdir',
      folder: /^(?:-[DR]|--chdir|--chroot)/,
    },
    env: {
      withValue: '-u -C --unset --chdir',
      folder: /^(?:-C|--chdir)/,
    },
    doas: { withValue: '-u -C' },
    command: { withValue: '' },
    builtin: { withValue: '' },
    exec: { withValue: '-a' },
    time: { withValue: '-f -o --format --output' },
    nohup: { withValue: '' },
    setsid: { withValue: '' },
    stdbuf: { withValue: '-i -o -e --input --output --error' },
    ionice: { withValue: '-c -n -p -P -u --class --classdata' },
    timeout: { withValue: '-k -s --kill-after --signal', operands: 1 },
    nice: { withValue: '-n --adjustment' },
    chrt: { withValue: '-T -P -D', operands: 1 },
    taskset: { withValue: '', operands: 1 },
    flock: { withValue: '-E -w --conflict-exit-code --timeout', operands: 1 },
    strace: { withValue: '-a -b -e -E -I -o -O -p -P -s -S -u -X' },
    ltrace: { withValue: '-a -A -D -e -l -n -o -p -s -u -x -X -F' },
    unshare: { withValue: '-R -S -G -w' },
    chroot: { withValue: '', operands: 1 },
    coproc: { withValue: '' },
    runuser: { withValue: '-g -G -u' },
    unbuffer: { withValue: '' },
    'xvfb-run': { withValue: '-e -f -n -p -s -w' },
    busybox: { withValue: '' },
    toybox: { withValue: '' },
    xargs: {
      withValue:
        '-a -d -E -I -L -n -P -s --arg-file --delimiter --max-args --max-chars --max-lines --max-procs --process-slot-var --replace',
    },
  }),
);
