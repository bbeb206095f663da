/** What a shell has come to know and where it stands, as far as the text of its commands tells. */
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, resolve } from 'node:path';
import { resolveDiscoveredRepository, resolvePhysicalPath } from './gitRepositories.ts';
import {
  expandShellLocals,
  findChdirTarget,
  leadingEnvAssignmentKey,
  type RelocationState,
  type Run,
  readWords,
  recordEnvAssignment,
  type ShellWord,
} from './shellRuns.ts';

export interface Place {
  /** All folders in which the shell may be. */
  folders: readonly string[];
  isUnknown: boolean;
}

export interface ShellState {
  place: Place;
  /** Where it is when the last `cd` was not carried out. */
  alternatives: readonly string[];
  previous: Place | undefined;
  pushed: readonly Place[];
  /** What later commands find in their environment. */
  exported: RelocationState;
  exportedNames: Set<string>;
  exportsAll: boolean;
  locals: Map<string, ShellWord>;
  /** Aliases and functions. Each may have been defined more than once. */
  definitions: Map<string, string[]>;
  /** Links and some variables lead to other folders than the text says. */
  isMisleading: boolean;
  isWindows: boolean;
}

export function createShellState(folder: string, isWindows: boolean): ShellState {
  return {
    place: { folders: [folder], isUnknown: false },
    alternatives: [],
    previous: undefined,
    pushed: [],
    exported: { unresolved: false, relocations: [], folders: [] },
    exportedNames: new Set(['PATH']),
    exportsAll: false,
    isMisleading: false,
    isWindows,
    locals: new Map([['HOME', { text: `HOME=${homedir()}`, written: 'HOME=', dynamic: false }]]),
    definitions: new Map(),
  };
}

/** For a subshell: what happens there stays there. */
export function cloneShellState(state: ShellState): ShellState {
  return {
    ...state,
    exported: cloneRelocations(state.exported),
    exportedNames: new Set(state.exportedNames),
    locals: new Map(state.locals),
    definitions: new Map(state.definitions),
  };
}

export function cloneRelocations(state: RelocationState): RelocationState {
  return { ...state, relocations: [...state.relocations], folders: [...state.folders] };
}

/** The words of a command with the variables that are known. */
export function expandRun(written: readonly string[], { locals, place }: ShellState): Run {
  const [folder, ...others] = place.folders;
  const isHereKnown = folder !== undefined && others.length === 0 && !place.isUnknown;
  const here: ShellWord = { text: `PWD=${folder}`, written: 'PWD=', dynamic: !isHereKnown };
  const known = new Map(locals).set('PWD', here);
  return written.flatMap(readWords).flatMap(word => {
    const expanded = expandShellLocals(word, known);
    const isSplit = expanded !== word && !/["']/.test(word.written) && /\s/.test(expanded.text);
    if (!isSplit || leadingEnvAssignmentKey(word)) return expanded;
    return expanded.text.split(/\s+/).filter(Boolean).flatMap(readWords);
  });
}

export function assign(word: ShellWord, state: ShellState): void {
  const name = leadingEnvAssignmentKey(word);
  if (name === undefined) return;
  const known = state.locals.get(name);
  // Of two assignments, either may be the one that counts.
  const isCertain = (!known || known.text === word.text) && !/^\w+\+?=\(/.test(word.written);
  state.locals.set(name, isCertain ? word : { ...word, dynamic: true });
  if (name === 'HOME' || name === 'CDPATH') state.isMisleading = true;
  if (state.exportsAll || state.exportedNames.has(name)) {
    recordEnvAssignment(word, state.exported, state.isWindows);
  }
}

/** With a value or without one. */
export function exportVariable(word: ShellWord, state: ShellState): void {
  const name = leadingEnvAssignmentKey(word) ?? word.text;
  state.exportedNames.add(name);
  const known = state.locals.get(name);
  if (known) recordEnvAssignment(known, state.exported, state.isWindows);
}

/** `read` and its like give these variables a value of which the text says nothing. */
export function forgetVariables(run: Run, state: ShellState): void {
  for (const { text } of run.filter(word => /^[A-Za-z_]\w*$/.test(word.text))) {
    assign({ text: `${text}=`, written: `${text}=`, dynamic: true }, state);
  }
}

/** Into one folder behind the other, as programs do that are told to. */
export async function enterFolders(place: Place, targets: readonly string[]): Promise<Place> {
  let { folders } = place;
  for (const target of targets) {
    folders = await Promise.all(folders.map(folder => resolvePhysicalPath(folder, target)));
  }
  return { ...place, folders };
}

/** `isCertain`: nothing decides whether the command runs at all. */
export async function changeFolder(
  run: Run,
  variant: 'cd' | 'pushd' | 'popd',
  state: ShellState,
  boundary: string,
  isCertain: boolean,
): Promise<void> {
  const { place, previous, pushed } = state;
  if (variant === 'popd') {
    state.place = pushed.at(-1) ?? { ...place, isUnknown: true };
    state.pushed = pushed.slice(0, -1);
    return;
  }
  state.previous = place;
  if (variant === 'cd' && run[1]?.text === '-' && previous) {
    state.place = previous;
    return;
  }
  const target =
    run.length === 1 && variant === 'cd'
      ? { text: homedir(), written: '~', dynamic: false }
      : findChdirTarget(run, state.isWindows);
  if (target && TOP_OF_REPOSITORY.test(target.text)) {
    const tops = place.folders.map(
      async folder => (await resolveDiscoveredRepository(folder, boundary)) ?? folder,
    );
    state.place = { ...place, folders: await Promise.all(tops) };
    return;
  }
  if (!target || target.dynamic) {
    state.place = { ...place, isUnknown: true };
    state.pushed = [];
    return;
  }
  if (variant === 'pushd') state.pushed = [...pushed, place];
  if (place.isUnknown && !isAbsolute(target.text)) return;
  // By its settings the shell takes `..` out of the text, or goes up from where a link leads.
  const textual = place.folders.map(folder => resolve(folder, target.text));
  const { folders: physical } = await enterFolders(place, [target.text]);
  const folders = [...new Set([...physical, ...textual])];
  if (!isCertain || !textual.every(isFolder)) {
    state.alternatives = [...state.alternatives, ...place.folders];
  }
  if (folders.some(folder => folder.length > MAX_PATH_LENGTH)) {
    state.place = { ...place, isUnknown: true };
    return;
  }
  state.place = { folders, isUnknown: false };
}

/** Far deeper than projects go. To follow links through all of it takes its time. */
const MAX_PATH_LENGTH = 1_000;

const TOP_OF_REPOSITORY = /^\$\(git rev-parse --show-toplevel\)$/;

/** Only what `&&` ties to a `cd` certainly runs in its folder. */
export function passOperator(state: ShellState, operator: string): void {
  if (operator === '&&' || state.alternatives.length === 0) return;
  const folders = [...new Set([...state.place.folders, ...state.alternatives])];
  const isUnknown = state.place.isUnknown || folders.length > MAX_FOLDERS;
  state.place = { folders: folders.slice(0, MAX_FOLDERS), isUnknown };
  state.alternatives = [];
}

const MAX_FOLDERS = 8;

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
