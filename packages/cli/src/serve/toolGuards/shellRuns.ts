/** Words of commands as far as they can be known without running anything. */
import { expandBraces } from '@tarn-code/core/shell/commands/braceExpansion';
import { hasGlob } from '@tarn-code/core/shell/commands/commandSplitting';
import { normalizeExecutableName } from '@tarn-code/core/shell/commands/commandWrappers';
import { readWordPieces } from '@tarn-code/core/shell/commands/shellTokens';
import { findFolderOperand } from '@tarn-code/core/shell/lines/workingFolders';
import type { InnerWords } from '@tarn-code/core/shell/lines/wrappers';
import { expandTilde } from '@tarn-code/core/utils/paths/paths';

export interface ShellWord {
  /** Without quotes. What the shell computes stands there as written. */
  text: string;
  /** Only the shell knows what becomes of it. */
  dynamic: boolean;
  /** With its quotes, to be read once more. */
  written: string;
}

/** One simple command. */
export type Run = readonly ShellWord[];

/** What moves git to another place than the folder in which it runs. */
export interface Relocation {
  target: string;
  kind: 'git-dir' | 'work-tree';
}

export interface RelocationState {
  /** Something that moves git can't be known. */
  unresolved: boolean;
  relocations: Relocation[];
  /** Changes of the folder by options of wrappers, in their order. */
  folders: string[];
}

const GIT_DIR_ENV_KEYS: ReadonlySet<string> = new Set([
  'GIT_DIR',
  'GIT_COMMON_DIR',
  'GIT_INDEX_FILE',
  'GIT_OBJECT_DIRECTORY',
]);
const GIT_WORK_TREE_ENV_KEYS: ReadonlySet<string> = new Set(['GIT_WORK_TREE']);
const GIT_PROGRAM_ENV_KEYS: ReadonlySet<string> = new Set(['PATH', 'GIT_EXEC_PATH']);
const GIT_UNRESOLVABLE_ENV_KEYS: ReadonlySet<string> = new Set([
  'GIT_CONFIG',
  'GIT_CONFIG_COUNT',
  'GIT_CONFIG_PARAMETERS',
  'GIT_CONFIG_GLOBAL',
  'GIT_CONFIG_SYSTEM',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'BASH_ENV',
  'CDPATH',
]);
const GIT_NUMBERED_CONFIG_ENV_PATTERN = /^GIT_CONFIG_(?:KEY|VALUE)_\d+$/;

export function readWords(written: string): ShellWord[] {
  const words = expandBraces(written);
  return words ? words.map(readWord) : [{ ...readWord(written), dynamic: true }];
}

function readWord(written: string): ShellWord {
  const pieces = readWordPieces(written);
  const isComputed = pieces.some(({ kind }) => kind !== 'literal') || hasGlob(pieces);
  const text = pieces.map(piece => piece.text).join('');
  const isOwnHome = /^~(?:\/|$)/.test(written);
  return {
    text: isOwnHome ? expandTilde(text) : text,
    dynamic: isComputed || (written.startsWith('~') && !isOwnHome),
    written,
  };
}

/** Behind a program's name stand its arguments, in front of it assignments. */
export function runFromProgramWord(run: Run): Run {
  const start = run.findIndex(word => leadingEnvAssignmentKey(word) === undefined);
  return start < 0 ? [] : run.slice(start);
}

export function joinArgvTexts(words: Run): string {
  return words.map(({ written }) => written).join(' ');
}

export function executableBaseName({ text }: ShellWord): string {
  return normalizeExecutableName(text);
}

/** Replaces the variables that the same command has set, by what it has set them to. */
export function expandShellLocals(
  word: ShellWord,
  locals: ReadonlyMap<string, ShellWord>,
): ShellWord {
  if (!word.dynamic || locals.size === 0) return word;
  let isKnown = true;
  const text = word.text.replace(/\$(?:\{(\w+)\}|(\w+))/g, (reference, braced, plain) => {
    const local = locals.get(braced ?? plain);
    if (local && !local.dynamic) return getAssignedValue(local);
    isKnown = false;
    return reference;
  });
  if (text === word.text) return word;
  // What is computed in another way stands there as well.
  return { ...word, text, dynamic: !isKnown || /[$`*?[]|^~/.test(text) };
}

export function leadingEnvAssignmentKey({ written }: ShellWord): string | undefined {
  return /^([A-Za-z_]\w*)\+?=/.exec(written)?.[1];
}

function getAssignedValue({ text }: ShellWord): string {
  return text.slice(text.indexOf('=') + 1);
}

export function recordEnvAssignment(
  word: ShellWord,
  state: RelocationState,
  ignoresCase = false,
): void {
  const written = leadingEnvAssignmentKey(word);
  if (written === undefined) return;
  const key = ignoresCase ? written.toUpperCase() : written;
  // Folders behind the usual ones hide no program.
  if (key === 'PATH' && /^PATH="?\$(?:PATH|\{PATH\}):/.test(word.written)) return;
  if (
    GIT_PROGRAM_ENV_KEYS.has(key) ||
    GIT_UNRESOLVABLE_ENV_KEYS.has(key) ||
    GIT_NUMBERED_CONFIG_ENV_PATTERN.test(key)
  ) {
    state.unresolved = true;
    return;
  }
  const kind = GIT_WORK_TREE_ENV_KEYS.has(key) ? 'work-tree' : 'git-dir';
  if (kind === 'git-dir' && !GIT_DIR_ENV_KEYS.has(key)) return;
  const target = getAssignedValue(word);
  const isAppended = word.text.startsWith(`${written}+=`);
  if (word.dynamic || isAppended || /^~|[$`]/.test(target)) state.unresolved = true;
  else state.relocations.push({ target, kind });
}

/** Coarse, for commands that start others in ways which are not followed. */
export function hasGitRelocationMarker(words: Run): boolean {
  return words.some(word => {
    const key = leadingEnvAssignmentKey(word) ?? '';
    return (
      /^-C|^--(?:git-dir|work-tree)(?:=|$)/.test(word.text) ||
      GIT_DIR_ENV_KEYS.has(key) ||
      GIT_WORK_TREE_ENV_KEYS.has(key) ||
      GIT_PROGRAM_ENV_KEYS.has(key)
    );
  });
}

/** Whether `set` makes a variable of the environment of every later assignment. */
export function requestsAllExport(run: Run, start: number): boolean {
  return run
    .slice(start)
    .some(
      ({ text, dynamic }, index, words) =>
        dynamic ||
        /^(?:--)?allexport$/.test(text) ||
        /^-[a-z]*a/i.test(text) ||
        (/^(?:-o|--)$/.test(text) && words[index + 1]?.text === 'allexport'),
    );
}

/** Where `cd` or `pushd` leads. Nothing when the text does not say so. */
export function findChdirTarget(run: Run, isWindows: boolean): ShellWord | undefined {
  const args = run.slice(1).filter(({ text }) => !isWindows || !/^\/d$/i.test(text));
  const target = args[findFolderOperand(args.map(({ text }) => text))];
  return /^[-+]/.test(target?.text ?? '') ? undefined : target;
}

/** Notes what a wrapper such as `sudo` or `env` changes for the program that it starts at `start`. */
export function recordWrapper(
  run: Run,
  start: number,
  { options, folders }: Pick<InnerWords, 'options' | 'folders'>,
  state: RelocationState,
): void {
  const values = new Set(options.filter(it => it.value !== undefined).map(it => it.index));
  for (const [index, word] of run.slice(0, start).entries()) {
    if (leadingEnvAssignmentKey(word)) recordEnvAssignment(word, state);
    // What the shell puts in here may be any option.
    else if (word.dynamic && !values.has(index)) state.unresolved = true;
  }
  for (const folder of folders) {
    const isKnown = options.some(({ value, index }) => value === folder && !run[index]?.dynamic);
    if (isKnown) state.folders.push(folder);
    else state.unresolved = true;
  }
}

export function recordChdirValue(word: ShellWord | undefined, state: RelocationState): void {
  if (!word || word.dynamic) state.unresolved = true;
  else state.folders.push(word.text);
}

export function readAliasDefinitions(run: Run): Array<{ name: string; body: string }> {
  const [program, ...words] = run;
  if (!program || executableBaseName(program) !== 'alias') return [];
  return words.flatMap(({ text }) => {
    const [, name, body] = /^([^=]+)=(.*)$/s.exec(text) ?? [];
    return name === undefined || body === undefined ? [] : [{ name, body }];
  });
}
