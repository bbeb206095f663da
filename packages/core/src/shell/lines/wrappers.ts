import {
  groupIntoCommands,
  isEnvAssignmentToken,
  type SimpleCommand,
  STRUCTURE_WORDS,
} from '../commands/commandSplitting.ts';
import {
  consumeOptionsWithValues,
  isMonitorCommandMarker,
  normalizeExecutableName,
} from '../commands/commandWrappers.ts';
import { type ShellToken, stripQuoting } from '../commands/shellTokens.ts';
import { UNKNOWN_TEXT } from './lineWords.ts';
import { type ReadOption, readOptions } from './options.ts';

export type InnerCommand = InnerWords | InnerLine;

export interface InnerWords {
  words: string[];
  /** Those of the wrapper. */
  options: readonly ReadOption[];
  /** Options of the wrapper name these to run in, one below the other. */
  folders: readonly string[];
}

/** A text that a shell reads anew. */
export interface InnerLine {
  line: string;
  /** That shell runs on another computer. */
  isRemote?: boolean;
}

/** What a command such as `sudo`, `timeout 5` or `bash -c` starts in turn. The words have no quotes. */
export function unwrapCommand(words: readonly string[]): InnerCommand | undefined {
  const name = normalizeExecutableName(words[0] ?? '');
  if (name === 'eval') return { line: words.slice(1).join(' ') };
  if (name === 'trap') return { line: words[1] ?? '' };
  if (name === 'alias') return { line: words[1]?.replace(/^[^=]*=?/, '') ?? '' };
  if (SHELLS.has(name)) {
    const marker = words.findIndex((word, index) => index > 0 && /^-(?=[a-z]*$).*c/i.test(word));
    const line = marker > 0 ? words.slice(marker + 1).find(word => !/^[-+]/.test(word)) : undefined;
    return line === undefined ? undefined : { line };
  }
  if (WINDOWS_SHELLS.has(name)) {
    const marker = words.findIndex(
      (word, index) => index > 0 && isMonitorCommandMarker(words[0]!, word),
    );
    return marker > 0 ? { line: words.slice(marker + 1).join(' ') } : undefined;
  }
  // It only says where the program is.
  if (name === 'command' && /^-p?[vV]/.test(words[1] ?? '')) return undefined;
  const handedOver = readHandedLine(name, words);
  if (handedOver) return handedOver;
  const wrapper = WRAPPERS.get(name);
  if (!wrapper) return undefined;
  const { options, end } = readWrapperOptions(name, words);
  let start = end;
  // For `env`, a dash alone empties the environment.
  if (name === 'env' && words[start] === '-') start++;
  while (name !== 'xargs' && isEnvAssignmentToken(words[start] ?? '')) start++;
  start += wrapper.operands ?? 0;
  // `coproc NAME { make; }`, `time { make; }`: the group is not the program.
  if (name === 'coproc' && words[start + 1] === '{') start++;
  while (STRUCTURE_WORDS.has(words[start] ?? '')) start++;
  const inner = words.slice(start);
  if (inner.length === 0) return undefined;
  if (name === 'flock' && /^(?:-c|--command)$/.test(inner[0]!)) return { line: inner[1] ?? '' };
  return {
    // What `xargs` reads becomes the last words.
    words: name === 'xargs' ? [...inner, UNKNOWN_TEXT] : inner,
    options,
    folders: options
      .filter(option => wrapper.folder?.test(option.name))
      // With another root, every path means another file.
      .map(option => (/root$|^-R$/.test(option.name) ? UNKNOWN_TEXT : (option.value ?? ''))),
  };
}

function readWrapperOptions(name: string, words: readonly string[]) {
  return readOptions(words, 1, new Set(WRAPPERS.get(name)?.withValue.split(' ') ?? []));
}

/** The text that a program such as `su -c` or `watch` gives to a shell of its own. */
function readHandedLine(name: string, words: readonly string[]): InnerCommand | undefined {
  const option = LINE_OPTIONS.get(name);
  const startsWords = name === 'env' || (name === 'runuser' && words.includes('-u'));
  // Further on, the letter belongs to the command that is started.
  const end = startsWords ? readWrapperOptions(name, words).end : words.length;
  const index = option ? words.findIndex((it, at) => at > 0 && at < end && option.test(it)) : -1;
  if (option && index > 0) {
    const attached = option.exec(words[index]!)?.[1];
    const text = attached || words[index + 1] || '';
    // What follows the text that `env` splits are further words of the command.
    const rest = name === 'env' ? words.slice(index + (attached ? 1 : 2)) : [];
    return { line: [text, ...rest].join(' ') };
  }
  const joining = JOINING.get(name);
  if (joining === undefined) return undefined;
  const start = consumeOptionsWithValues(words, 1, new Set(joining.split(' ')));
  const inner = words.slice(start);
  if (name === 'ssh') {
    const [host = '', ...command] = inner;
    const isRemote = !/^(?:[^@]*@)?(?:localhost|127\.[\d.]+|::1)$/.test(host);
    return command.length > 0 ? { line: command.join(' '), isRemote } : undefined;
  }
  if (inner.length === 0) return undefined;
  const separator = inner.findIndex(word => /^:::/.test(word));
  // Without a command, `parallel` takes each of its arguments for one.
  if (separator === 0) return { line: inner.slice(1).join('\n') };
  return { line: inner.filter((_, at) => at !== separator).join(' ') };
}

/** The option whose value is a line, perhaps in the same word. */
const LINE_OPTIONS: ReadonlyMap<string, RegExp> = new Map([
  ['env', /^(?:-[iv0]*S|--split-string=?)(.*)$/s],
  ['su', /^(?:-[flmp]*c|--(?:session-)?command=?)(.*)$/s],
  ['runuser', /^(?:-[flmp]*c|--(?:session-)?command=?)(.*)$/s],
  ['script', /^(?:-[aefq]*c|--command=?)(.*)$/s],
]);

/** These make one line of their words. Listed are the options that take the next word. */
const JOINING: ReadonlyMap<string, string> = new Map([
  ['watch', '-n -q -s --interval --equexit --shotsdir'],
  [
    'parallel',
    '-a -d -I -j -L -n -N -P -s -S --arg-file --colsep --delay --delimiter --halt --jobs --joblog --max-args --results --retries --sshlogin --tagstring --timeout --workdir',
  ],
  ['ssh', '-B -b -c -D -E -e -F -I -i -J -L -l -m -O -o -P -p -Q -R -S -W -w'],
]);

/** What a shell of the line gets to read as commands: `bash <<E`, `echo '…' | sh`. */
export function readFedLines(tokens: readonly ShellToken[]): string[] {
  const commands = groupIntoCommands(tokens);
  if (!commands.some(({ words }) => readsCommands(words.map(stripQuoting)))) return [];
  const documents = tokens.filter(({ kind }) => kind === 'heredoc').map(({ text }) => text);
  return [...documents, ...commands.flatMap(readPrintedText)];
}

function readsCommands(words: readonly string[]): boolean {
  const [program = '', ...args] = words.slice(words.findIndex(it => !isEnvAssignmentToken(it)));
  if (/^(?:at|batch)$/.test(normalizeExecutableName(program))) return true;
  if (/^(?:\.|source)$/.test(program)) return /^\/dev\/(?:stdin|fd\/0)$/.test(args[0] ?? '');
  if (SHELLS.has(normalizeExecutableName(program))) {
    return args.includes('-s') || args.every(word => /^[-+](?!\w*c)/.test(word));
  }
  const inner = unwrapCommand([program, ...args]);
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
    while (index < args.length && !endsClause(args, index)) index++;
    clauses.push({ words: args.slice(start, index), changesFolder: word.endsWith('dir') });
  }
  return clauses;
}

/** What `fd` runs for each name that it finds. */
export function readFdCommand(args: readonly string[]): string[] {
  const option = args.findIndex(word => /^(?:-\w*[xX]|--exec(?:-batch)?(?:=.*)?)$/s.test(word));
  const end = args.indexOf(';', option);
  if (option < 0) return [];
  const [, attached] = /=(.*)$/s.exec(args[option]!) ?? [];
  const rest = args.slice(option + 1, end < 0 ? undefined : end);
  return attached === undefined ? rest : [attached, ...rest];
}

/** A plus that does not follow `{}` is a word like any other. */
function endsClause(args: readonly string[], index: number): boolean {
  return args[index] === ';' || (args[index] === '+' && args[index - 1] === '{}');
}

const SHELLS: ReadonlySet<string> = new Set(['sh', 'ash', 'bash', 'zsh', 'dash', 'ksh', 'fish']);

const WINDOWS_SHELLS: ReadonlySet<string> = new Set(['cmd', 'powershell', 'pwsh']);

interface Wrapper {
  withValue: string;
  /** Words in front of the inner command that are no options. */
  operands?: number;
  folder?: RegExp;
}

const WRAPPERS: ReadonlyMap<string, Wrapper> = new Map(
  Object.entries({
    sudo: {
      withValue:
        '-u -g -p -C -h -R -r -t -T -U -D --user --group --prompt --close-from --host --chroot --role --type --command-timeout --other-user --chdir',
      folder: /^(?:-[DR]|--chdir|--chroot)$/,
    },
    env: {
      withValue: '-a -u -C --argv0 --unset --chdir',
      folder: /^(?:-C|--chdir)$/,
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
    pkexec: { withValue: '--user' },
    sshpass: { withValue: '-d -f -p -P' },
    setpriv: {
      withValue:
        '--ruid --euid --reuid --rgid --egid --regid --groups --inh-caps --ambient-caps --bounding-set --securebits --pdeathsig',
    },
    prlimit: { withValue: '-p -o --pid --output' },
    nsenter: { withValue: '-t -S -G --target --setuid --setgid' },
    'systemd-run': {
      withValue:
        '-E -H -M -p -t -u --description --gid --host --machine --nice --property --setenv --slice --uid --unit --working-directory',
      folder: /^--working-directory$/,
    },
    caffeinate: { withValue: '-t -w' },
    rlwrap: { withValue: '-b -C -D -f -g -H -l -P -q -s -S -t -w' },
    valgrind: { withValue: '' },
    firejail: { withValue: '' },
    entr: { withValue: '' },
    unbuffer: { withValue: '' },
    'xvfb-run': { withValue: '-e -f -n -p -s -w' },
    busybox: { withValue: '' },
    toybox: { withValue: '' },
    // These change the surroundings in which a program runs.
    arch: { withValue: '' },
    catchsegv: { withValue: '' },
    chronic: { withValue: '' },
    cpulimit: { withValue: '-l -e -p -P --limit --exe --pid --path' },
    'dbus-run-session': { withValue: '' },
    'dumb-init': { withValue: '-r --rewrite' },
    eatmydata: { withValue: '' },
    faketime: { withValue: '-p', operands: 1 },
    fakeroot: { withValue: '-l -f -i -s -b --lib --faked' },
    gosu: { withValue: '', operands: 1 },
    ifne: { withValue: '' },
    linux32: { withValue: '' },
    linux64: { withValue: '' },
    numactl: { withValue: '-N -m -i -p -C' },
    proxychains: { withValue: '-f' },
    proxychains4: { withValue: '-f' },
    run0: { withValue: '-u -g -D' },
    setarch: { withValue: '', operands: 1 },
    'su-exec': { withValue: '', operands: 1 },
    tini: { withValue: '-p -e' },
    torsocks: { withValue: '-a -P -u -p' },
    xargs: {
      withValue:
        '-a -d -E -I -L -n -P -s --arg-file --delimiter --max-args --max-chars --max-lines --max-procs --process-slot-var --replace',
    },
  }),
);
