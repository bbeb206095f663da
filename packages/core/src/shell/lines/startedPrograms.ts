import { isEnvAssignmentToken } from '../commands/commandSplitting.ts';
import { normalizeExecutableName } from '../commands/commandWrappers.ts';
import { readLineSteps } from './lineSteps.ts';
import { expandWord, type LineVariables, UNKNOWN_TEXT } from './lineWords.ts';
import { enterFolders, type WorkingPlace } from './workingFolders.ts';
import { readFindClauses, unwrapCommand } from './wrappers.ts';

/** A program with its arguments, as `sudo -u me git log` and `X=log; timeout 5 git $X` start `git log`. */
export interface StartedProgram {
  /** Without quotes. `UNKNOWN_TEXT` stands for what the text of the line does not tell. */
  words: readonly string[];
  /** Lower case, without its folder. */
  name: string;
  place: WorkingPlace;
  /** The command of the line in which the words stand as they are. Nothing for a text that a shell reads anew. */
  range?: TextRange;
}

/** Offsets in the text of the line. */
export interface TextRange {
  start: number;
  end: number;
}

/**
 * All programs that a line starts on this computer, in their order: also those behind wrappers, in
 * substitutions and in lines inside of the line. `known` holds variables that are set before it.
 */
export function readStartedPrograms(
  line: string,
  cwd = '.',
  known: LineVariables = new Map(),
): StartedProgram[] {
  return readLine(line, { folders: [cwd], isUnknown: false }, known, 0);
}

/**
 * The folders in which the programs of a line may run, but for what only changes the folder. Nothing
 * stands for one that can't be known.
 */
export function findWorkingFolders(line: string, cwd: string): Array<string | undefined> {
  const places = readStartedPrograms(line, cwd)
    .filter(({ name }) => !/^(?:cd|pushd|popd)$/.test(name))
    .flatMap(({ place }) => [...place.folders, ...(place.isUnknown ? [undefined] : [])]);
  return [...new Set(places)];
}

function readLine(
  line: string,
  start: WorkingPlace,
  known: LineVariables,
  depth: number,
): StartedProgram[] {
  if (depth > MAX_DEPTH) return [ANY_PROGRAM];
  const programs: StartedProgram[] = [];
  const steps = readLineSteps(line, start);
  let input: readonly string[] = [UNKNOWN_TEXT];
  let next = steps.next();
  for (; !next.done; next = steps.next()) {
    const { command, place, substitutions, variables, assigned } = next.value;
    const inner = new Map([...known, ...assigned, ...variables]);
    const words = command.words.flatMap(word => expandWord(word, inner));
    const range = depth === 0 ? { start: command.start, end: command.end } : undefined;
    programs.push(
      ...substitutions.flatMap(it => readLine(it, place, inner, depth + 1)),
      ...readWords(words, { place, known: inner, depth, range, input }),
    );
    const isPrinted = words[0] === 'echo' && command.endsWith.startsWith('|');
    input = isPrinted ? words.slice(1) : [UNKNOWN_TEXT];
  }
  const { place, fedLines } = next.value;
  return [...programs, ...fedLines.flatMap(it => readLine(it, place, known, depth + 1))];
}

const MAX_DEPTH = 8;
const ANY_PROGRAM: StartedProgram = {
  words: [UNKNOWN_TEXT],
  name: UNKNOWN_TEXT,
  place: { folders: ['.'], isUnknown: true },
};

interface WordContext {
  place: WorkingPlace;
  known: LineVariables;
  depth: number;
  range: TextRange | undefined;
  /** What `xargs` gets to read. */
  input: readonly string[];
}

function readWords(given: readonly string[], context: WordContext): StartedProgram[] {
  const { place, known, range, input } = context;
  const first = given.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0) return [];
  if (context.depth > MAX_DEPTH) return [ANY_PROGRAM];
  const words = given.slice(first);
  const name = normalizeExecutableName(words[0]!);
  const deeper = { ...context, depth: context.depth + 1 };
  const inner = unwrapCommand(words);
  if (inner && 'words' in inner) {
    const started = name === 'xargs' ? [...inner.words.slice(0, -1), ...input] : inner.words;
    return readWords(started, { ...deeper, place: enterFolders(place, inner.folders) });
  }
  if (inner && !inner.isRemote) return readLine(inner.line, place, known, deeper.depth);
  const program = { words, name, place, ...(range && { range }) };
  // An empty variable leaves the next word as the program.
  if (name === UNKNOWN_TEXT) return [program, ...readWords(words.slice(1), deeper)];
  if (name !== 'find') return [program];
  const clauses = readFindClauses(words.slice(1)).flatMap(clause => {
    const folder = clause.changesFolder ? { ...place, isUnknown: true } : place;
    return readWords(clause.words, { ...deeper, place: folder });
  });
  return [program, ...clauses];
}
