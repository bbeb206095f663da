/** Looks for git in one command, also behind the programs that start others. */
import { readFindClauses, unwrapCommand } from '@tarn-code/core/shell/lines/wrappers';
import { judgeGitCommand } from './gitCommands.ts';
import { type GuardContext, type Refusal, refuseUnresolved } from './gitRepositories.ts';
import type { ShellPlatform } from './gitWorktreeGuard.ts';
import {
  executableBaseName,
  hasGitRelocationMarker,
  joinArgvTexts,
  type RelocationState,
  type Run,
  readAliasDefinitions,
  recordEnvAssignment,
  recordWrapper,
  requestsAllExport,
  runFromProgramWord,
  type ShellWord,
} from './shellRuns.ts';
import {
  assign,
  changeFolder,
  cloneRelocations,
  cloneShellState,
  enterFolders,
  exportVariable,
  forgetVariables,
  type ShellState,
} from './shellState.ts';
import { splitFusedWindowsChdirs } from './windowsShells.ts';

/** What stays the same for all of a call. */
export interface Reading extends GuardContext, ShellPlatform {
  /** Where the first command runs. */
  start: string;
  /** How many lines may still be read: functions that call each other could go on for ever. */
  linesLeft: number;
}

export interface RunContext {
  state: ShellState;
  reading: Reading;
  depth: number;
  /** What the command may read from a pipe or here-document, as far as the line has it. */
  input: string;
  isCertain: boolean;
  readLine(
    line: string,
    state: ShellState,
    reading: Reading,
    depth: number,
  ): Promise<Refusal | undefined>;
}

/** Whether git may be meant where the text does not tell what will run. */
export function mentionsGit(text: string): boolean {
  const plain = text.replace(/\\\n|['"\\^`]/g, '');
  return /(?<![\w.-])git(?![\w])/i.test(plain) || /\$'[^']*\\/.test(text);
}

export async function readRun(written: Run, context: RunContext): Promise<Refusal | undefined> {
  const { state } = context;
  const run = runFromProgramWord(written);
  if (run.length === 0) {
    for (const word of written) assign(word, state);
    return undefined;
  }
  const moved = cloneRelocations(state.exported);
  for (const word of written.slice(0, written.length - run.length)) {
    recordEnvAssignment(word, moved, state.isWindows);
  }
  return readProgram(state.isWindows ? splitFusedWindowsChdirs(run) : run, moved, context);
}

/** `moved` is what the programs in front of this one have changed for it. */
async function readProgram(
  run: Run,
  moved: RelocationState,
  context: RunContext,
): Promise<Refusal | undefined> {
  const { state, depth } = context;
  const [program, ...args] = run;
  if (!program) return undefined;
  if (program.dynamic) return readComputedProgram(program, run, moved, context);
  const bodies = state.definitions.get(program.text);
  if (bodies) return callDefinition(program.text, bodies, args, context);

  const name = executableBaseName(program);
  if (name === 'git' || name.startsWith('git-')) {
    return judgeGitCommand(name === 'git' ? run : asSubcommand(run), moved, context);
  }
  switch (name) {
    case 'env':
      if (args.some(({ text }) => /^(?:-\w*S|--split-string)/.test(text))) {
        return mentionsGit(joinArgvTexts(run)) ? refuseUnresolved(joinArgvTexts(run)) : undefined;
      }
      break;
    case 'find':
      for (const { words, changesFolder } of readFindClauses(args.map(({ text }) => text))) {
        const inner = cloneShellState(state);
        if (changesFolder) inner.place = { ...inner.place, isUnknown: true };
        const started = words.map(text => markReplaced(toWord(text), '{}'));
        const refusal = await readProgram(started, moved, { ...context, state: inner });
        if (refusal) return refusal;
      }
      return undefined;
  }
  if (await runBuiltin(name, run, context)) return undefined;

  const inner = unwrapCommand(run.map(({ text }) => text));
  if (inner && 'line' in inner) {
    // `eval` is the only one that runs it in the same shell.
    const shell = name === 'eval' ? state : await createInnerShell(state, moved);
    if (name === 'eval') state.exported = moved;
    return context.readLine(inner.line, shell, context.reading, depth + 1);
  }
  if (inner) {
    if (name !== 'xargs') {
      const start = run.length - inner.words.length;
      recordWrapper(run, start, inner, moved);
      // It may also be a setting for what follows.
      if (/^(?:env|sudo|doas)$/.test(name) && run[start]?.dynamic) moved.unresolved = true;
      return readProgram(run.slice(start), moved, context);
    }
    const start = run.length - inner.words.length + 1;
    const mark = readReplacedText(run.slice(1, start));
    const started = run.slice(start).map(word => markReplaced(word, mark));
    return readProgram([...started, { ...toWord('{}'), dynamic: true }], moved, context);
  }
  return readOtherProgram(name, run, moved, context);
}

/** Gives whether it was one: what the shell does itself changes only its state. */
async function runBuiltin(
  name: string,
  run: Run,
  { state, reading, isCertain }: RunContext,
): Promise<boolean> {
  const folderCommand = FOLDER_COMMANDS.get(name);
  if (folderCommand) {
    await changeFolder(run, folderCommand, state, reading.canonicalEffectiveCwd, isCertain);
  } else if (/^(?:export|declare|typeset|readonly|local)$/.test(name)) {
    const isExport = name === 'export' || run.some(({ text }) => /^-\w*x/.test(text));
    for (const word of run.slice(1)) {
      if (isExport) exportVariable(word, state);
      assign(word, state);
    }
  } else if (name === 'set') {
    state.exportsAll ||= requestsAllExport(run, 1);
  } else if (name === 'alias') {
    for (const { name: alias, body } of readAliasDefinitions(run)) {
      state.definitions.set(alias, [...(state.definitions.get(alias) ?? []), body]);
    }
  } else if (/^(?:read|readarray|mapfile|printf|getopts|let|for|select)$/.test(name)) {
    forgetVariables(run.slice(1), state);
  } else if (name === 'shift') {
    for (const key of state.locals.keys()) if (/^\d+$/.test(key)) state.locals.delete(key);
  } else {
    if (/^(?:ln|mount|mklink)$/.test(name)) state.isMisleading = true;
    // Git follows such a file to wherever it leads.
    if (/^(?:ln|mv|cp)$/.test(name) && isGitEntry(run.at(-1)?.text))
      state.exported.unresolved = true;
    return false;
  }
  return true;
}

const FOLDER_COMMANDS: ReadonlyMap<string, 'cd' | 'pushd' | 'popd'> = new Map([
  ...(['cd', 'chdir', 'set-location', 'sl'] as const).map(name => [name, 'cd'] as const),
  ...(['pushd', 'push-location'] as const).map(name => [name, 'pushd'] as const),
  ...(['popd', 'pop-location'] as const).map(name => [name, 'popd'] as const),
]);

/** It may be git, or nothing at all, so that the next word names the program. */
async function readComputedProgram(
  program: ShellWord,
  run: Run,
  moved: RelocationState,
  context: RunContext,
): Promise<Refusal | undefined> {
  const { locals } = context.state;
  const names = [...program.text.matchAll(/\$\{?(\w+)/g)].map(([, name = '']) => name);
  const texts = [program.written, ...names.map(name => locals.get(name)?.written ?? '')];
  if (texts.some(mentionsGit)) return refuseUnresolved(joinArgvTexts(run));
  return readProgram(run.slice(1), moved, context);
}

async function callDefinition(
  name: string,
  bodies: readonly string[],
  args: Run,
  { state, reading, depth, readLine }: RunContext,
): Promise<Refusal | undefined> {
  const { definitions } = state;
  // Inside of itself the name means the program.
  state.definitions = new Map(definitions);
  state.definitions.delete(name);
  for (const [index, { text, dynamic }] of args.entries()) {
    const parameter = `${index + 1}=`;
    state.locals.set(`${index + 1}`, { text: parameter + text, written: parameter, dynamic });
  }
  try {
    for (const body of bodies) {
      const given = joinArgvTexts(args);
      const isFunction = /^[{(]/.test(body);
      const line = isFunction ? body.replace(/"\$[@*]"|\$[@*]/g, () => given) : `${body} ${given}`;
      const refusal = await readLine(line, state, reading, depth + 1);
      if (refusal) return refusal;
    }
  } finally {
    state.definitions = definitions;
  }
  return undefined;
}

async function createInnerShell(state: ShellState, moved: RelocationState): Promise<ShellState> {
  const place = await enterFolders(state.place, moved.folders);
  return {
    ...cloneShellState(state),
    place,
    exported: { ...cloneRelocations(moved), folders: [] },
  };
}

/** Interpreters, and programs that may start what their arguments name. */
async function readOtherProgram(
  name: string,
  run: Run,
  moved: RelocationState,
  context: RunContext,
): Promise<Refusal | undefined> {
  if (INTERPRETERS.test(name)) {
    const operand = run.findIndex((word, index) => index > 0 && !/^-./.test(word.text));
    const code = run.slice(1, CODE_OPTION.test(joinArgvTexts(run)) ? run.length : operand);
    const readsInput = operand < 0 || /^(?:-|\/dev\/stdin)$/.test(run[operand]?.text ?? '');
    const texts = [...code.map(({ text }) => text), readsInput ? context.input : ''];
    const file = run[operand];
    if (file?.dynamic) texts.push(file.text);
    return texts.some(mentionsGit) ? refuseUnresolved(joinArgvTexts(run)) : undefined;
  }
  if (/awk$/.test(name) && /system\s*\(|\|/.test(joinArgvTexts(run))) {
    return mentionsGit(joinArgvTexts(run)) ? refuseUnresolved(joinArgvTexts(run)) : undefined;
  }
  if (ELSEWHERE_OR_TEXT.test(name)) return undefined;
  const git = run.findIndex((word, index) => index > 0 && executableBaseName(word) === 'git');
  if (git > 0) {
    const words = run.slice(git);
    // What such a program does with folders is not known.
    if (hasGitRelocationMarker(run.slice(1, git))) return refuseUnresolved(joinArgvTexts(run));
    return judgeGitCommand(words, moved, context);
  }
  if (!LINE_READERS.test(name)) return undefined;
  for (const { text } of run.slice(1).filter(word => mentionsGit(word.text))) {
    const shell = await createInnerShell(context.state, moved);
    const refusal = await context.readLine(text, shell, context.reading, context.depth + 1);
    if (refusal) return refusal;
  }
  return undefined;
}

const INTERPRETERS =
  /^(?:(?:ba|z|da|k|fi)?sh|python[\d.]*|node|deno|bun|perl|ruby|php|lua|tclsh|osascript|source|\.)$/;
const CODE_OPTION = /(?:^| )(?:-\w*[ceEpr]|--eval|--print|eval)(?= |=|$)/;
const ELSEWHERE_OR_TEXT =
  /^(?:echo|[ef]?grep|rg|ag|man|which|type|whereis|ssh|docker|podman|kubectl|apt|apt-get|brew)$/;
const LINE_READERS =
  /^(?:trap|watch|script|su|runuser|parallel|tmux|screen|flock|nix-shell|cmd|powershell|pwsh|iex|invoke-expression)$/;

/** `git-push` is `git push`. */
function asSubcommand([program, ...args]: Run): Run {
  const name = program ? executableBaseName(program) : '';
  return [toWord('git'), toWord(name.slice('git-'.length)), ...args];
}

/** What `xargs` puts its input in the place of. */
function readReplacedText(options: Run): string {
  const texts = options.map(({ text }) => text);
  const index = texts.findIndex(text => /^(?:-I|--replace=)/.test(text));
  return texts[index]?.replace(/^(?:-I|--replace=)/, '') || (texts[index + 1] ?? '{}');
}

function markReplaced(word: ShellWord, mark: string): ShellWord {
  return mark !== '' && word.text.includes(mark) ? { ...word, dynamic: true } : word;
}

export function isGitEntry(path = ''): boolean {
  return /(?:^|[\\/])\.git["']?$/.test(path);
}

function toWord(text: string): ShellWord {
  return { text, written: `'${text.replaceAll("'", "'\\''")}'`, dynamic: false };
}
