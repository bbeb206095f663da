/*
 * Pins down the rules by which findings of a review are placed, ranked and carried from one round
 * to the next. The tests call pure functions on literals, so nothing touches the disk and no order
 * between tests matters. They follow a finding's way: an anchor gets a line from the diff,
 * findings become a sorted report, and a ledger remembers them inside posted text so that later
 * rounds can match, close or count them. The constants `DIFF`, `entry` and `LEDGER` and the
 * factory `finding` are shared and are spread into new objects, not changed.
 */
import { expect, test } from 'vitest';
import { anchorVariants, resolveAnchors } from './anchors.ts';
import { countStreak, nonConvergenceCritical, renderSuccessorChain } from './convergence.ts';
import {
  candidateMatches,
  draftedFindingsOf,
  isFreshDraft,
  isLedgerClosure,
  isLedgerFinding,
  openLedgerCriticalEntries,
} from './findingsLedger.ts';
import {
  buildReport,
  holdCriticalsFailingOnBase,
  namesPath,
  type ReviewFinding,
  renderFindings,
  sharedFailingFilesOf,
  validateOutcomes,
} from './findingsReport.ts';
import { parseLedgerMarker, type ReviewLedger, writeLedgerMarker } from './ledgerMarker.ts';

const DIFF = `diff --git a/a.ts b/a.ts
--- a/a.ts
+++ b/a.ts
@@ -1,4 +1,4 @@
 start();
-old();
+twice();
 middle();
 end();
@@ -20,2 +20,3 @@
 other();
+twice();
 last();
`;

// The result is the first anchored line that exists in the new file, so an anchor that begins with
// the removed `old();` gives 2. A claimed line merely picks among several matches: 19 is nearer to
// 21 than to 2. Without it the doubled text gets a reason instead of a guess, and so does an
// anchor that runs across two hunks.
test.each([
  ['+twice();\n middle();', undefined, 2],
  ['-old();\n+twice();\n middle();', undefined, 2],
  ['  middle();  ', undefined, 3],
  ['twice();', 19, 21],
  ['twice();', undefined, undefined],
  ['end();\nother();', undefined, undefined],
  ['old();', 2, undefined],
])('%j with line %s stands on line %s', (anchor, line, expected) => {
  const request = { id: 'F', path: 'a.ts', anchor, ...(line !== undefined && { line }) };
  const [result] = resolveAnchors(DIFF, [request]);
  expect(result).toMatchObject(
    expected === undefined ? { reason: expect.any(String) } : { status: 'matched', line: expected },
  );
});

test('a file outside of the diff has no line', () => {
  expect(resolveAnchors(DIFF, [{ id: 'F', path: 'b.ts', anchor: 'x', line: 4 }])).toEqual([
    {
      id: 'F',
      path: 'b.ts',
      anchor: 'x',
      claimedLine: 4,
      status: 'unmatched',
      reason: 'file is not in the diff (1 file(s) changed)',
    },
  ]);
  // An anchor of nothing but line breaks offers no text to search for, so it must not match blank
  // lines.
  expect(anchorVariants('\n\n')).toEqual([]);
});

const finding = (id: string, more: Partial<ReviewFinding> = {}): ReviewFinding => ({
  id,
  severity: 'Suggestion',
  confidence: 'high',
  locations: [{ file: 'a.ts', line: 3 }],
  summary: 'S',
  shortSummary: 'S',
  failureScenario: 'F',
  ...more,
});

// Severity counts first, then confidence, then place. R1-2 shares a.ts:3 with R1-3 but comes last
// for its low confidence, and R1-5, which has no location, stands before those that have one.
test('findings are sorted by weight, then by place', () => {
  const report = buildReport([
    finding('R1-4', { locations: [{ file: 'b.ts' }] }),
    finding('R1-3'),
    finding('R1-2', { confidence: 'low' }),
    finding('R1-1', { severity: 'Critical', direction: 'fails-open' }),
    finding('R1-5', { locations: [] }),
  ]);
  expect(report.findings.map(({ id }) => id)).toEqual(['R1-1', 'R1-5', 'R1-3', 'R1-4', 'R1-2']);
  expect(report.counts.bySeverity).toEqual({ Critical: 1, Suggestion: 4, Note: 0 });
  expect(renderFindings(report)[0]).toBe('Critical [fails-open] — a.ts:3 — S');
  expect(renderFindings(report)[1]).toBe('Suggestion — (no location) — S');
});

// The path has to stand by itself: a closing full stop or bracket may follow, a longer extension
// or a parent folder may not. One rejected occurrence does not end the search, as the last case
// shows.
test.each([
  ['see src/a.ts.', true],
  ['see src/a.tsx', false],
  ['in lib/src/a.ts', false],
  ['(src/a.ts)', true],
  ['lib/src/a.ts and src/a.ts', true],
])('%s names src/a.ts: %s', (text, expected) => {
  expect(namesPath(text, 'src/a.ts')).toBe(expected);
});

// The workspace in the command turns `a.test.ts` into a path from the root of the project.
// `c.test.ts` failed in both runs of one entry but is net new in another, so it excuses nothing
// and appears in neither list.
test('a test that fails without the change, too, makes no Critical', () => {
  const entry = { flaky: [], netNew: [] };
  const { shared, unidentifiable } = sharedFailingFilesOf({
    entries: [
      {
        ...entry,
        command: 'npm test --workspace packages/app',
        shared: ['a.test.ts', 'x::b.test.ts'],
      },
      { ...entry, command: 'npm test', shared: ['c.test.ts'], netNew: [] },
      { ...entry, command: 'npm test', shared: [], netNew: ['c.test.ts'] },
    ],
  });
  expect([shared, unidentifiable]).toEqual([['packages/app/a.test.ts'], ['x::b.test.ts']]);
  const critical = finding('R1-1', {
    severity: 'Critical',
    summary: 'packages/app/a.test.ts fails.',
  });
  const first = holdCriticalsFailingOnBase([critical], shared);
  expect(first.held).toEqual([{ id: 'R1-1', file: 'packages/app/a.test.ts' }]);
  expect(first.findings[0]).toMatchObject({ severity: 'Suggestion' });
  // The finding goes back in with what the first pass left on it. Raised again after that, it
  // keeps its severity, so the same failing file cannot lower it twice.
  const raised = { ...first.findings[0]!, severity: 'Critical' as const };
  const second = holdCriticalsFailingOnBase([raised], shared);
  expect(second).toMatchObject({ held: [], readjudicated: [{ id: 'R1-1' }] });
  expect(second.findings[0]!.severity).toBe('Critical');
});

test.each([
  [{}, 'must be a JSON array'],
  [[{ id: 'R1-1', outcome: 'done' }], 'expected one of "fixed", "skipped", "open"'],
  [[{ id: 'R1-1', outcome: 'skipped' }], 'with no note'],
])('the outcomes %j are refused', (raw, reason) => {
  expect(() => validateOutcomes(raw)).toThrow(reason);
});

const entry = {
  id: 'R1-2',
  sev: 'C',
  file: 'a.ts',
  line: 10,
  title: 'The lock is never released',
} as const;

// An id may not come from a round later than the memory's own, which rules out R4-1 in round 3. A
// missing line is accepted, a fractional one is not.
test.each([
  [{ ...entry, id: 'R4-1' }, false],
  [{ ...entry, sev: 'N' }, false],
  [{ ...entry, d: 'x' }, true],
  [{ ...entry, id: 'D3-1', line: undefined }, true],
  [{ ...entry, line: 1.5 }, false],
])('%j stands in a memory of round 3: %s', (value, expected) => {
  expect(isLedgerFinding(value, 3)).toBe(expected);
});

// R2-1 was born in round 2, so the earliest round that can close it is 3. Round 999 is the
// exception, where birth and closure may share the number.
test('a finding is closed after the round of its birth', () => {
  expect(isLedgerClosure({ r: 2, id: 'R2-1', f: 'a' }, 3)).toBe(false);
  expect(isLedgerClosure({ r: 3, id: 'R2-1', f: 'a' }, 3)).toBe(true);
  expect(isLedgerClosure({ r: 999, id: 'R999-1', f: 'a' }, 999)).toBe(true);
});

test.each([
  [{ title: 'The lock is released never' }, true],
  [{ title: 'The lock is released never', line: 19 }, false],
  [{ title: 'Nothing in common with it' }, false],
  [{ title: 'The lock is never released', file: 'b.ts' }, false],
  [{ title: 'The lock is never there', line: undefined }, false],
])('%j repeats a posted finding: %s', (more, expected) => {
  const candidate = { severity: 'Critical', file: './a.ts', line: 12, ...more } as const;
  expect(candidateMatches(candidate, entry)).toBe(expected);
  expect(candidateMatches(candidate, { ...entry, sev: 'S' })).toBe(false);
});

// Two remarks under one id would make a single old finding count twice. The second therefore loses
// the id and the mark that came with it, and the remark without a path or heading is no draft at
// all.
test('only the first of two remarks keeps an id', () => {
  const body = '**[Critical]** R2-1 [fix-induced] x';
  const drafts = draftedFindingsOf([{ path: 'a', body }, { path: 'b', body }, { body: 'plain' }]);
  expect(drafts).toEqual([
    { file: 'a', carriedId: 'R2-1', fixInduced: true },
    { file: 'b', fixInduced: false },
  ]);
  const old = { file: 'a', carriedId: 'R1-1', fixInduced: false };
  // In round 2 a draft is fresh if it has no id or one born in that round; R1-1 is carried over
  // from before.
  expect([...drafts, old].map(draft => isFreshDraft(draft, 2))).toEqual([true, true, false]);
});

// `null` means that the open Criticals are unknown, an empty list that there are none. A doubled
// id or one malformed entry makes the whole memory unknown, since dropping just that entry could
// hide an open Critical.
test('a memory that nobody can read is not an empty one', () => {
  const open = (value: unknown) =>
    openLedgerCriticalEntries({
      cache: { kind: 'bytes', bytes: Buffer.from(JSON.stringify(value)) },
    });
  const critical = { id: 'R1-1', severity: 'Critical', status: 'open', title: ' T ', file: '' };
  expect(open({ findings: [critical] })).toEqual([{ id: 'R1-1', title: 'T' }]);
  expect(open({ findings: [critical, critical] })).toBeNull();
  expect(open({ findings: [critical, { ...critical, id: 'x', status: 'lost' }] })).toBeNull();
  expect(open({})).toEqual([]);
  expect(openLedgerCriticalEntries({ cache: { kind: 'missing' } })).toEqual([]);
  expect(openLedgerCriticalEntries({ cache: { kind: 'unreadable' } })).toBeNull();
});

/**
 * The title holds the characters that end an HTML comment. Written as they are, they would close
 * the marker early and spill the rest into the visible text.
 */
const LEDGER: ReviewLedger = {
  v: 1,
  run: 'a-b',
  round: 2,
  head: 'c0ffee',
  findings: [{ ...entry, title: 'ends --> here' }],
  closed: [{ r: 2, id: 'R1-1', f: 'a.ts' }],
  fresh: 1,
  induced: 0,
  streak: 0,
};

test('the memory survives its way through a posted text, and stays small', () => {
  const marker = writeLedgerMarker(LEDGER);
  expect(marker.match(/-->/g)).toHaveLength(1);
  expect(parseLedgerMarker(`Text ${marker}\r\n`)).toEqual(LEDGER);
  // The titles alone come to 900 × 160 = 144,000 characters, far beyond the limit of 16,000.
  // Findings have to be left out, and `cut` tells the reader of the marker that the list is not
  // whole.
  const findings = Array.from({ length: 900 }, (_, index) => ({
    ...entry,
    id: `R2-${index + 1}`,
    sev: index % 2 ? ('S' as const) : ('C' as const),
    title: '-'.repeat(160),
  }));
  const full = writeLedgerMarker({ ...LEDGER, findings });
  expect(full.length).toBeLessThanOrEqual(16_000);
  expect(parseLedgerMarker(full)).toMatchObject({ cut: true, round: 2 });
  expect(parseLedgerMarker('<!-- review-ledger {"v":1,"round":0} -->')).toBeUndefined();
});

// Two induced findings out of three fresh ones lengthen the streak from 1 to 2, one out of three
// ends it. An unknown number of induced ones leaves it as it was, and a round with nothing fresh
// resets it.
test('rounds that mend one fault by another are counted', () => {
  expect(countStreak({ fresh: 3, induced: 2 }, 1)).toBe(2);
  expect(countStreak({ fresh: 3, induced: 1 }, 1)).toBe(0);
  expect(countStreak({ fresh: 3 }, 1)).toBe(1);
  expect(countStreak({ fresh: 0, induced: 0 }, 1)).toBe(0);
  // 11 ends in 1 but takes "th", unlike 3 with its "rd".
  expect(nonConvergenceCritical({ fresh: 4, induced: 2 }, 11, 12)).toContain('the 11th round');
  expect(nonConvergenceCritical({ fresh: 4, induced: 2 }, 3, 4)).toContain('the 3rd round');
  // Seven ids in one generation are cut to five, and the two left over are given as a number.
  const ids = Array.from({ length: 7 }, (_, index) => `R2-${index + 1}`);
  expect(renderSuccessorChain({ generations: [['R1-1'], ids], newIds: ['R3-1'] })).toBe(
    'R1-1 → R2-1/R2-2/R2-3/R2-4/R2-5 … (+2) → R3-1',
  );
});
