/** Finds the lines of findings by the code that stands there. Nobody has to count lines. */
import { findSections, splitDiffLines } from '../diff/diffParser.ts';
import type { FileSection } from '../diff/planTypes.ts';
import type { AnchorRequest } from './findingsReport.ts';

export interface NewSideLine {
  /** In the file after the change. */
  newLine: number;
  /**
   * Without the sign that the diff puts in front.
   */
  text: string;
  /** False for a line that only stands around the change. */
  added: boolean;
}

/**
 * `line` is where the code was found; what the request claimed moves to `claimedLine`, so the two
 * can't be mixed up.
 */
export type AnchorResult = Omit<AnchorRequest, 'line'> & { claimedLine?: number } & (
    | { status: 'matched'; line: number }
    | { status: 'unmatched' | 'ambiguous'; reason: string }
  );

/**
 * Gives one result for each request, in the same order. Sections are looked up by the path after
 * the change, so a request with the old name of a moved file is unmatched.
 */
export function resolveAnchors(diff: string, requests: readonly AnchorRequest[]): AnchorResult[] {
  const lines = splitDiffLines(diff);
  const files = new Map(findSections(lines).map(file => [file.path, file]));
  const newSides = new Map<string, NewSideLine[]>();
  return requests.map(({ line: claimedLine, ...request }) => {
    const kept = { ...request, ...(claimedLine !== undefined && { claimedLine }) };
    const file = files.get(request.path);
    if (!file) {
      const reason = `file is not in the diff (${files.size} file(s) changed)`;
      return { ...kept, status: 'unmatched', reason };
    }
    // Requests for one file must share the same array, not just equal ones: `normalizeOnce` keeps
    // its results by the identity of that array.
    const newSide = newSides.get(request.path) ?? collectNewSideLines(lines, file);
    newSides.set(request.path, newSide);
    return { ...kept, ...resolve(newSide, request.anchor, claimedLine) };
  });
}

export function collectNewSideLines(lines: readonly string[], file: FileSection): NewSideLine[] {
  const found: NewSideLine[] = [];
  for (const { diffStart, diffEnd, newStart, newCount } of file.hunks) {
    let newLine = newStart;
    // The index `diffStart` is the first line below the `@@` header. A hunk with `newCount` 0 only
    // removes, and has nothing to find.
    for (let at = diffStart; newCount > 0 && at < diffEnd && at < lines.length; at++) {
      const line = lines[at] ?? '';
      const added = line.startsWith('+');
      // Some editors take the blank of an empty line around the change.
      if (!added && !line.startsWith(' ') && line !== '') continue;
      // The number moves on only for lines kept here; removed lines and the newline marker were
      // skipped above and take none.
      found.push({ newLine: newLine++, text: line.slice(1), added });
    }
  }
  return found;
}

interface Candidate {
  startLine: number;
  added: boolean;
}

/**
 * The strictest way of comparing that finds anything decides. If it finds several places and none
 * can be chosen, the answer is ambiguous at once, because looser comparing would only find the
 * same places and perhaps more.
 */
function resolve(newSide: readonly NewSideLine[], anchor: string, claimedLine: number | undefined) {
  const variants = anchorVariants(anchor);
  for (const normalize of NORMALIZERS) {
    // Keyed by line, since two variants of an excerpt can hit the same place, which must not count
    // as two.
    const starts = new Map<number, Candidate>();
    for (const needle of variants) {
      for (const start of matchRuns(newSide, needle, normalize)) {
        const run = newSide.slice(start, start + needle.length);
        const startLine = run[0]?.newLine ?? 0;
        // One added line is enough for the whole run to count as added.
        starts.set(startLine, { startLine, added: run.some(({ added }) => added) });
      }
    }
    const candidates = [...starts.values()];
    const chosen = pick(candidates, claimedLine);
    if (chosen) return { status: 'matched' as const, line: chosen.startLine };
    if (candidates.length > 0) {
      const reason = `the code stands there ${candidates.length} times: name more lines of it, or the line`;
      return { status: 'ambiguous' as const, reason };
    }
  }
  const reason = 'no line of the change, as it is now, reads like that';
  return { status: 'unmatched' as const, reason };
}

/** From strict to lenient. */
const NORMALIZERS: ReadonlyArray<(line: string) => string> = [
  line => line,
  line => line.trimEnd(),
  line => line.replace(/\s+/g, ' ').trim(),
];

/** Excerpts are often copied from the diff, with its signs. */
export function anchorVariants(anchor: string): string[][] {
  const lines = anchor.replaceAll('\r\n', '\n').split('\n');
  // Blank lines at the edges go first, so the line reported is that of the first line with text.
  while (lines.length > 0 && lines[0]?.trim() === '') lines.shift();
  while (lines.length > 0 && lines.at(-1)?.trim() === '') lines.pop();
  // Without variants nothing is compared, and a blank excerpt ends as unmatched.
  if (lines.length === 0) return [];
  // The text as given stays a variant, since code itself may begin with a plus or minus.
  const variants = [lines];
  const filled = lines.filter(line => line.trim() !== '');
  if (filled.every(line => line.startsWith('+'))) {
    variants.push(lines.map(line => line.replace(/^\+/, '')));
  }
  const marked = lines.filter(line => line !== '' && line !== NO_NEWLINE);
  // At least one plus is required, because plain indented code also begins with blanks. From ` a`,
  // `-b`, `+c` the variant is `a`, `c`: the removed line is not in the new file.
  if (marked.every(line => /^[-+ ]/.test(line)) && marked.some(line => line.startsWith('+'))) {
    variants.push(
      lines.filter(line => !line.startsWith('-') && line !== NO_NEWLINE).map(it => it.slice(1)),
    );
  }
  return variants;
}

const NO_NEWLINE = '\\ No newline at end of file';

/** Where the lines stand one after the other, without a gap between two hunks. */
export function matchRuns(
  newSide: readonly NewSideLine[],
  needle: readonly string[],
  normalize: (line: string) => string,
): number[] {
  const wanted = needle.map(normalize);
  const texts = normalizeOnce(newSide, normalize);
  const starts: number[] = [];
  // An empty needle must be stopped here, or it would match at each start. The results are indexes
  // into `newSide`, not line numbers.
  for (let start = 0; needle.length > 0 && start + needle.length <= newSide.length; start++) {
    const first = newSide[start]?.newLine ?? 0;
    const isSame = wanted.every((text, index) => {
      const at = start + index;
      return newSide[at]?.newLine === first + index && texts[at] === text;
    });
    if (isSame) starts.push(start);
  }
  return starts;
}

type Normalizer = (line: string) => string;

/** Hundreds of findings may lie in one file with many lines. */
function normalizeOnce(newSide: readonly NewSideLine[], normalize: Normalizer): string[] {
  // Kept per array and per normalizing function, so the functions must be the same objects on each
  // call, as those in `NORMALIZERS` are.
  const known = normalized.get(newSide) ?? new Map<Normalizer, string[]>();
  normalized.set(newSide, known);
  const texts = known.get(normalize) ?? newSide.map(({ text }) => normalize(text));
  known.set(normalize, texts);
  return texts;
}

/**
 * Entries go away with their arrays. An array must not be changed once it has been searched, or
 * the kept texts no longer fit it.
 */
const normalized = new WeakMap<readonly NewSideLine[], Map<Normalizer, string[]>>();

export function pick(
  candidates: readonly Candidate[],
  claimedLine: number | undefined,
): Candidate | undefined {
  // A single place is taken however far it lies from the claimed line.
  if (candidates.length <= 1) return candidates[0];
  if (claimedLine === undefined) {
    // Without a claimed line, a place in the change wins over places around it, but only if there
    // is exactly one.
    const added = candidates.filter(candidate => candidate.added);
    return added.length === 1 ? added[0] : undefined;
  }
  const distance = ({ startLine }: Candidate) => Math.abs(startLine - claimedLine);
  const least = Math.min(...candidates.map(distance));
  const nearest = candidates.filter(candidate => distance(candidate) === least);
  // A tie is left undecided. For places at 10 and 20, a claim of 12 picks 10, while 15 is equally
  // far from both and gives undefined.
  return nearest.length === 1 ? nearest[0] : undefined;
}
