/** A text with fewer lines, each of which knows its place in the whole one. */
export interface BriefText {
  text: string;
  /** By index of the line, the number that it has in the whole text, counted from 1. */
  lineNumbers: readonly number[];
}

/**
 * Of many tests that passed their number is enough, and so it is of calls within libraries, which stand
 * between those of the project when a test fails. All else that a program writes stays.
 */
export function leaveOutRoutineLines(text: string): BriefText {
  const lines = text.split('\n');
  const kept: string[] = [];
  const lineNumbers: number[] = [];
  const keep = (line: string, index: number) => {
    kept.push(line);
    lineNumbers.push(index + 1);
  };
  for (let index = 0; index < lines.length; ) {
    const run = findRun(lines, index);
    if (run?.isLong) {
      keep(`[... ${run.end - index} ${run.what} ...]`, index);
      index = run.end;
      continue;
    }
    // A short run stays whole, and is not looked through again from its second line.
    for (const end = run?.end ?? index + 1; index < end; index++) keep(lines[index] ?? '', index);
  }
  return { text: kept.join('\n'), lineNumbers };
}

interface Run {
  end: number;
  what: string;
  isLong: boolean;
}

/** From the first to the last line of one kind, with what may stand between them. */
function findRun(lines: readonly string[], start: number): Run | undefined {
  const kind = ROUTINES.find(({ isRoutine }) => isRoutine(lines, start));
  if (!kind) return undefined;
  let end = start;
  let count = 0;
  for (let index = start; index < lines.length; index++) {
    if (kind.isRoutine(lines, index)) {
      end = index + 1;
      count++;
    } else if (!kind.heading?.test(lines[index] ?? '')) break;
  }
  return { end, what: kind.what, isLong: count >= kind.least };
}

interface Routine {
  what: string;
  isRoutine(lines: readonly string[], index: number): boolean;
  /** May stand between two such lines. */
  heading?: RegExp;
  /** Fewer of them stay. */
  least: number;
}

/** `ok 12 adds`, `✓ adds (3 ms)`, `--- PASS: TestAdd`, `a.py::test_add PASSED [ 5%]`, `test add ... ok` */
const PASSED =
  /^\s*(?:ok \d+\b(?!.*# TODO)|[✓✔√]\s|PASS\s|--- PASS:|=== (?:RUN|PAUSE|CONT)\s)|^\S.{0,300}\sPASSED(?:\s+\[ *\d+%\])?$|^test .{1,300} \.\.\. ok$/;
/** `    at add (/home/me/project/add.js:1:2)` */
const CALL = /^\s+at \S/;
const CALL_WITHIN_LIBRARY = /^\s+at .*(?:[\\/]node_modules[\\/]|\bnode:)/;

const ROUTINES: readonly Routine[] = [
  {
    what: 'lines of passed tests',
    isRoutine: (lines, index) => PASSED.test(lines[index] ?? ''),
    // `# parses numbers`, `▶ numbers`, and empty lines; but not `# tests 12`.
    heading: /^\s*(?:$|# (?!\w+ +\d+$)|▶ )/,
    least: 10,
  },
  {
    what: 'calls within libraries',
    // The first call of a stack is where it failed.
    isRoutine: (lines, index) =>
      CALL_WITHIN_LIBRARY.test(lines[index] ?? '') && CALL.test(lines[index - 1] ?? ''),
    least: 2,
  },
];
