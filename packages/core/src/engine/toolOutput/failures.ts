import { cutText } from '../../utils/text/formatters.ts';

/**
 * Lines that tell of a failure, each with those behind it, numbered as in the whole text. Of a long test
 * run they are what the reader needs, and they rarely stand at its end.
 */
export function quoteFailures(
  text: string,
  /** By index of the line. */
  numberOf: (index: number) => number,
  maxChars: number,
): string {
  const lines = text.split('\n');
  const places = lines.flatMap((line, index) => (tellsOfFailure(line) ? [index] : []));
  // A stack of errors is one failure.
  const starts = places.filter((place, index) => place - (places[index - 1] ?? -9) > 8);
  const quoted = starts.slice(0, MAX_FAILURES);
  const share = Math.floor(maxChars / quoted.length);
  const blocks = quoted.map((start, index) => {
    const end = Math.min(start + MAX_LINES_EACH, quoted[index + 1] ?? lines.length);
    return takeWhileItFits(lines, start, end, share, numberOf);
  });
  const more = starts.length - quoted.length;
  return [...blocks, more > 0 && `[... and ${more} more]`].filter(Boolean).join('\n');
}

function tellsOfFailure(line: string): boolean {
  return (
    line.length < MAX_LINE_CHARS &&
    (FAILURE.test(line) || LOGGED_FAILURE.test(line)) &&
    !SUCCESS.test(line)
  );
}

function takeWhileItFits(
  lines: string[],
  start: number,
  end: number,
  maxChars: number,
  numberOf: (index: number) => number,
): string {
  const taken: string[] = [];
  let used = 0;
  for (let index = start; index < end; index++) {
    const line = `${numberOf(index)}: ${cutText(lines[index] ?? '', MAX_LINE_CHARS)}`;
    used += line.length + 1;
    if (taken.length > 0 && used > maxChars) break;
    taken.push(line);
  }
  return taken.join('\n');
}

const MAX_FAILURES = 10;
const MAX_LINES_EACH = 12;
const MAX_LINE_CHARS = 300;
/** As test programs, compilers and languages begin to tell it. */
const FAILURE =
  /^\s*(not ok\b|[✗✖×✘●]\s|FAIL(ED|URE)?\b|--- FAIL|E {3}|Traceback \(|panic:|thread '.*' panicked|fatal:|(\w+(Error|Exception)|error|ERROR)(\[\w+\])?:)|^\S+[:(]\d+([:,]\d+)?\)?:? (fatal )?error\b/;
/** `12:03:07 ERROR db: connection lost`, `[ERROR] a.java`, `a.py::test_add FAILED`; but not `0 FAILED`. */
const LOGGED_FAILURE = /^.{0,120}?(?<!\b0 )\b(?:ERROR|FATAL|CRITICAL|FAILED)\b(?!-)/;
/** Names of passed tests speak of errors too. */
const SUCCESS = /^\s*(ok\b|[✓✔√]|PASS)/;
