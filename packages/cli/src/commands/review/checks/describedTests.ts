/** Checks what the description of a change claims about files and tests. */
import { existsSync } from 'node:fs';
import { join, posix } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { readPlan } from '../lib/planFile.ts';
import {
  type BuildTestReport,
  readReviewRecord,
  type TestPlanReport,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath } from '../lib/stepFiles.ts';
import { openPlatform } from '../platforms/platform.ts';
import { readPlace } from '../platforms/pullRequestPlace.ts';
import { isIgnoredByIntent } from '../trees/ignoreSources.ts';
import { readTreeOf } from '../trees/scratchTrees.ts';

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

/**
 * An unwritable output path is refused before the plan is read and the platform is asked. Without
 * a test plan section the record is still written, with an empty list of claims.
 */
export async function runTestPlan(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  const { number, ownerRepo, host } = readPlace({ plan: planPath }, undefined);
  const platform = await openPlatform(host);
  platform.ensureAuthenticated();
  const section = extractTestPlanSection(platform.getFetchMeta(number, ownerRepo).body);
  // Without a build record this is an empty list, and then `ruleCount` leaves the claimed counts
  // `unchecked`.
  const counts = observedTestCounts(readReviewRecord(planPath, plan, 'build-test.json'));
  const changed = new Set(plan.files.map(({ path }) => path));
  const tree = readTreeOf(plan);
  const claims = section
    ? [
        ...findPathClaims(section.content).map(text => rulePath(text, tree, changed)),
        ...findCountClaims(section.content).map(text => ruleCount(text, counts)),
      ]
    : [];
  const reportPath = writeReviewRecord(planPath, plan, 'test-plan.json', { claims }, out);
  // `contradicted` comes only from `rulePath` and `differs` only from `ruleCount`; `unchecked`
  // claims are not counted as doubtful.
  const doubtful = claims.filter(({ verdict }) => /^(?:contradicted|differs)$/.test(verdict));
  return { claims: claims.length, doubtful, reportPath };
}

type Claim = TestPlanReport['claims'][number];

/**
 * Anchored at both ends, so the whole title must be such a name: `Test Plan:` fits, `Test plan for
 * the parser` does not.
 */
const PLAN_NAME =
  /^(?:test(?:ing)?(?: plan| instructions| steps)?|how (?:was|has) this (?:been )?tested\??|how to test|verification|测试(?:计划|方案)?)\s*:?$/i;
const HEADING = /^\s{0,3}(#{1,6})\s+(.*)/;
/**
 * The colon may stand outside the signs, as in `**Test Plan**:`, or inside, where it lands in the
 * captured title and `PLAN_NAME` accepts it.
 */
const BOLD_LINE = /^\s*(?:\*\*|__)(.+?)(?:\*\*|__)\s*(?::\s*)?$/;

/** `## Title ##` may end with signs as well. */
function readHeading(line: string): { level: number; title: string } | undefined {
  const [, signs, written = ''] = HEADING.exec(line) ?? [];
  const title = written
    .trimEnd()
    .replace(/(?<!#)#+$/, '')
    .trimEnd();
  return signs === undefined ? undefined : { level: signs.length, title };
}

/**
 * Takes the first fitting heading or bold line outside of fences and all that follows until a line
 * that ends the section. Gives nothing when no such line is there.
 */
export function extractTestPlanSection(
  description: string,
): { heading: string; content: string } | undefined {
  const lines = markFences(description.split(/\r?\n/));
  const start = lines.findIndex(({ text, isFenced }) => {
    const title = readHeading(text)?.title ?? BOLD_LINE.exec(text)?.[1];
    return !isFenced && title !== undefined && PLAN_NAME.test(title.trim());
  });
  // When nothing was found `start` is -1, and reading that index gives undefined.
  const heading = lines[start]?.text;
  if (heading === undefined) return undefined;
  const level = readHeading(heading)?.level;
  const following = lines.slice(start + 1);
  // After `## Test Plan` (level 2) a `### Unit` (level 3) still belongs to the section, while `##
  // Risks` or `# Notes` ends it. A bold line has no level, so any heading with a title or the next
  // bold line ends its section. Signs in a fence, such as shell comments, end nothing.
  const end = following.findIndex(({ text, isFenced }) => {
    if (isFenced) return false;
    const next = readHeading(text);
    if (next) return next.title !== '' && (level === undefined || next.level <= level);
    return level === undefined && BOLD_LINE.test(text);
  });
  const taken = end < 0 ? following : following.slice(0, end);
  const content = taken.map(({ text }) => text).join('\n');
  return { heading: heading.trim(), content: content.trim() };
}

/** A fence ends with the sign with which it has begun. */
function markFences(lines: readonly string[]): Array<{ text: string; isFenced: boolean }> {
  // The lines that open and close a fence count as fenced, too. A `~~~` within a ``` block leaves
  // it open, and a fence that is not closed runs to the last line.
  let open: string | undefined;
  return lines.map(text => {
    const sign = /^\s*(```|~~~)/.exec(text)?.[1];
    const isFenced = open !== undefined || sign !== undefined;
    if (open === undefined) open = sign;
    else if (sign === open) open = undefined;
    return { text, isFenced };
  });
}

/** Numbers of files are no numbers of tests. */
export function maskFileCounts(section: string): string {
  // Blanks the label and the rest of its line, so that the `3 passed` in `Test Files  3 passed
  // (3)` is not taken for a count of tests. The text keeps its length.
  return section.replace(/\b(?:test files?|files? changed|changed files?)\b.*$/gim, label =>
    ' '.repeat(label.length),
  );
}

/** What stands there as code, fenced blocks first. */
export function codeSpans(section: string): string[] {
  const lines = markFences(section.split(/\r?\n/));
  const fenced = lines.flatMap(({ text, isFenced }) =>
    isFenced && !/^\s*(?:```|~~~)/.test(text) ? [text] : [],
  );
  const inline = lines.flatMap(({ text, isFenced }) =>
    isFenced ? [] : Array.from(text.matchAll(/`([^`\n]+)`/g), ([, span = '']) => span),
  );
  return [...fenced, ...inline].flatMap(span => {
    const text = span.trim();
    // Lines of a pasted diff would name paths that nobody has claimed.
    if (/^(?:diff --git |\+\+\+ |--- |@@ |index |[+-])/.test(text)) return [];
    // `$ npm test # all of them` becomes `npm test`. The comment sign needs blanks before it, so
    // `a#b` stays whole.
    const code = text
      .replace(/^[$>]\s+/, '')
      .replace(/(?<!\s)\s+#.*/, '')
      .trim();
    return code ? [code] : [];
  });
}

/** A path of the repository, and no address, option or command. */
function findPathClaims(section: string): string[] {
  const words = codeSpans(section).flatMap(span => span.split(/\s+/));
  // At least one slash is needed, which rules out plain commands. Options fail at their first
  // character and addresses at the colon.
  const paths = words.filter(word => /^(?:\.\/)?[\w@][\w@.-]*(?:\/[\w@.-]+)+$/.test(word));
  return [...new Set(paths.filter(path => /\.[A-Za-z]\w{0,9}$/.test(path)))].slice(0, MAX_CLAIMS);
}

function findCountClaims(section: string): string[] {
  // A match cannot start within a number: `1,234 tests` is read from the 1, not from 234. It goes
  // on to the next full stop or the end of the line.
  const found = maskFileCounts(section).matchAll(
    /(?=\d)(?<!\w|\d,+)\d[\d,]*\s+(?:unit |new )?(?:tests?\b|passed\b)[^\n.]*/gi,
  );
  return [...new Set(Array.from(found, ([text]) => text.trim()))].slice(0, MAX_CLAIMS);
}

const MAX_CLAIMS = 20;

/** For each command that was run the number of tests that it has reported as passed. */
export function observedTestCounts(report: Pick<BuildTestReport, 'test'> | undefined): number[] {
  // Several summaries in one output are added up: 41 and 7 passed give 48. A command without any
  // summary is left out instead of counting as 0.
  return (report?.test ?? []).flatMap(({ output }) => {
    const counts = Array.from(stripVTControlCharacters(output).matchAll(PASSED), ([, count]) =>
      Number(count),
    );
    return counts.length > 0 ? [counts.reduce((sum, count) => sum + count)] : [];
  });
}

// Matches `Tests: 1 failed, 41 passed, 42 total` and `      Tests  1 failed | 41 passed (42)`.
const PASSED = /^[ \t]*tests:?[ \t]+(?:\d+[ \t]+\w+[ \t]*[,|][ \t]*)*(\d+)[ \t]+passed\b/gim;

/**
 * The order of the cases matters: a path that the diff lists is confirmed without a look at the
 * tree, so it need not exist there.
 */
export function rulePath(text: string, tree: string, changed: ReadonlySet<string>): Claim {
  const path = posix.normalize(text);
  const claim = { kind: 'path', text } as const;
  if (changed.has(path)) {
    return { ...claim, verdict: 'reproduces', note: 'the diff changes this file' };
  }
  // The pattern for claims lets `a/../../b.ts` through, which normalizes to `../b.ts` and would be
  // looked up outside of the tree.
  if (path.startsWith('..')) {
    return { ...claim, verdict: 'unchecked', note: 'not a repo-relative path' };
  }
  const isIgnored = isIgnoredByIntent(tree, path);
  if (existsSync(join(tree, path))) {
    const note = isIgnored
      ? 'exists in the review worktree — gitignored, so it is a build output this run produced, not state at the reviewed commit'
      : 'exists at the reviewed commit (the diff does not change it)';
    return { ...claim, verdict: 'reproduces', note };
  }
  // An ignored file that is absent proves nothing against the description, as a build may create
  // it.
  if (isIgnored) {
    const note = 'gitignored — a build output, absent at the reviewed commit by construction';
    return { ...claim, verdict: 'unchecked', note };
  }
  return {
    ...claim,
    verdict: 'contradicted',
    observed: 'no such file or directory',
    note: 'the Test Plan names a path that is neither in the diff nor in the tree at the reviewed commit',
  };
}

export function ruleCount(text: string, observed: readonly number[]): Claim {
  const claim = { kind: 'count', text } as const;
  // Only the first number counts: `1,234 tests passed` claims 1234.
  const digits = /\d[\d,]*/.exec(text)?.[0];
  if (digits === undefined || observed.length === 0) {
    const note = 'no suite in this review reported a pass count to compare against';
    return { ...claim, verdict: 'unchecked', note };
  }
  const claimed = Number(digits.replaceAll(',', ''));
  // The claim is compared with each command on its own, not with their sum: with 41 and 7
  // observed, a claim of 48 differs.
  if (observed.includes(claimed)) {
    const note = 'a suite this review ran reported the same count';
    return { ...claim, verdict: 'reproduces', observed: `${claimed} passed`, note };
  }
  return {
    ...claim,
    verdict: 'differs',
    observed: `${observed.join(', ')} passed`,
    note: 'the suites this review ran reported a different count — they may not be the suite the Test Plan means',
  };
}
