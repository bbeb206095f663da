/** Small parts of a change that can be taken back, to see whether a test notices. */
import { extractHunkPatch, hunkBodyEnd } from '../diff/hunks.ts';
import type { FileSection } from '../diff/planTypes.ts';
import { scanLineDelimiters, viewCode } from './codeView.ts';

/** A statement that the change has added, and that is left out. */
export interface Mutant {
  file: string;
  /**
   * Counted from 1, as in `added`; `isRemovableStatement` takes an index from 0.
   */
  line: number;
}

/** `code` holds the same lines without texts and comments. */
export function isRemovableStatement(
  lines: readonly string[],
  code: readonly string[],
  index: number,
): boolean {
  const own = (code[index] ?? '').trim();
  // The only semicolon must stand at the end, so `a(); b();` is refused. Looking at `code` keeps a
  // semicolon within a text from counting.
  if (!own.endsWith(';') || own.indexOf(';') !== own.length - 1) return false;
  const text = (lines[index] ?? '').trim();
  if (!/^(?:await\s+)?[\w$]/.test(text) || NO_STATEMENT.test(text)) return false;
  if (insideClassBody(code, index)) return false;
  const open = scanLineDelimiters(own);
  if (!open || open.parentheses + open.brackets + open.braces > 0) return false;
  // If the nearest line with code doesn't end a statement or open a block, this one is the tail of
  // something longer: `compute();` below `total =` is refused.
  const before = code.slice(0, index).findLast(line => line.trim() !== '');
  return before === undefined || /[;{}]\s*$/.test(before);
}

/**
 * The word boundary lets `returnValue = 1;` through, but `type.run();` is refused too, though it
 * is a call.
 */
const NO_STATEMENT =
  /^(?:const|let|var|import|export|return|throw|break|continue|if|else|for|while|do|switch|case|default|type|interface|declare|function|class|enum|namespace|module|try|catch|finally|public|private|protected|readonly|static|abstract|super|\d)\b/;

/** There such a line declares a field. */
function insideClassBody(code: readonly string[], index: number): boolean {
  // Walks back to the brace that encloses the line. Each `}` on the way is paired with its `{`, so
  // a finished method above is passed over; a `{` met at depth 0 is the enclosing one. Within a
  // method that is the method's own, not that of the class.
  let depth = 0;
  for (let line = index - 1; line >= 0; line--) {
    const text = code[line] ?? '';
    for (let at = text.length - 1; at >= 0; at--) {
      if (text[at] === '}') depth++;
      else if (text[at] === '{' && depth-- === 0) return opensClass(code, line, text.slice(0, at));
    }
  }
  return false;
}

function opensClass(code: readonly string[], line: number, head: string): boolean {
  if (/\bclass\b/.test(head)) return true;
  for (let above = line - 1; above >= 0; above--) {
    const text = code[above] ?? '';
    const open = scanLineDelimiters(text);
    // Must come before the test for `class`: the line `class A {` above `run() {` opens a block of
    // its own and isn't the head of this one. A head spread over lines, `class A` and then
    // `extends B {`, is still found.
    if (text.includes(';') || !open || open.braces > 0) return false;
    if (/\bclass\b/.test(text)) return true;
  }
  return false;
}

/** Of each file in turn, so that a long one does not take all. */
export function selectMutants(
  files: ReadonlyArray<{ path: string; content: string; added: readonly number[] }>,
  cap: number = MAX_MUTANTS,
): Mutant[] {
  const perFile = files
    .filter(({ path }) => /\.[cm]?[jt]sx?$/.test(path))
    .map(({ path, content, added }) => {
      const lines = content.split(/\r?\n/);
      const code = viewCode(lines);
      const removable = added.filter(line => isRemovableStatement(lines, code, line - 1));
      return removable.map(line => ({ file: path, line }));
    });
  const longest = Math.max(0, ...perFile.map(({ length }) => length));
  // Round by round: a1, a2, a3 of one file and b1 of another become a1, b1, a2, a3, and a cap of 3
  // keeps a1, b1, a2. A file that has run out adds nothing to a round.
  const mixed = Array.from({ length: longest }, (_, index) =>
    perFile.flatMap(mutants => mutants[index] ?? []),
  );
  return mixed.flat().slice(0, cap);
}

const MAX_MUTANTS = 12;

export interface HunkProbeInput {
  section: FileSection;
  /** A new test lies beside the file. */
  hasNewTests: boolean;
  mutantLines: readonly number[];
}

export interface HunkProbe {
  file: string;
  startLine: number;
  patch: string;
}

export function selectHunkProbes(
  diff: string,
  inputs: readonly HunkProbeInput[],
  cap: number = MAX_HUNK_PROBES,
): { probes: HunkProbe[]; skippedForCap: number } {
  const lines = diff.split('\n');
  // The sort is stable: files with new tests come first, and otherwise the given order stays. It
  // decides which probes survive the cap.
  const eligible = inputs
    .toSorted((one, other) => Number(other.hasNewTests) - Number(one.hasNewTests))
    .flatMap(({ section, mutantLines }) => {
      // `diffStart` counts from 1. Deleted files are left out as well, since their `+++` line
      // names /dev/null.
      const header = lines.slice(section.diffStart - 1, section.hunks[0]?.diffStart ?? 0);
      // A new file as a whole is the first thing that is taken back.
      if (header.some(line => /^(?:---|\+\+\+) \/dev\/null/.test(line))) return [];
      return section.hunks.flatMap((hunk, index) => {
        const { newStart, newCount } = hunk;
        const isProbed = mutantLines.some(line => line >= newStart && line < newStart + newCount);
        const isEmpty = hunkBodyEnd(lines, hunk) === hunk.diffStart;
        return isProbed || isEmpty ? [] : [{ section, index, startLine: newStart }];
      });
    });
  // Patches are cut only for what the cap lets through; of 15 eligible hunks, a cap of 12 leaves 3
  // as skipped.
  return {
    probes: eligible.slice(0, cap).map(({ section, index, startLine }) => ({
      file: section.path,
      startLine,
      patch: extractHunkPatch(diff, section, index + 1),
    })),
    skippedForCap: Math.max(0, eligible.length - cap),
  };
}

const MAX_HUNK_PROBES = 12;
