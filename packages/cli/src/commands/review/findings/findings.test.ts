/*
 * Pins down how a review reads free text and line ranges, mostly at the borders where a small
 * change of a pattern would tip the result. The range tests cover joining, subtracting and finding
 * the lines a prompt leads to. The others feed short reports to the parsers of findings, verdicts
 * and layer receipts, and check that quoted or disguised text is not taken for the reviewer's own.
 * Apart from the brief, which is fetched from the code, the inputs are written out here.
 */
import { expect, test } from 'vitest';
import { briefText } from '../agents/briefTexts.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { merge, pointedAt, subtract } from './coverage.ts';
import { stripLayerReceiptLines, substantiveClause } from './layerGate.ts';
import { readLayerReceipts, usedLines } from './layerReceipts.ts';
import { parseFindings } from './reportedFindings.ts';
import { parseVerdicts } from './verdicts.ts';

test('ranges join when they touch, and what is left of them is known', () => {
  expect(
    merge([
      [11, 20],
      [1, 10],
    ]),
  ).toEqual([[1, 20]]);
  expect(
    merge([
      [1, 10],
      [12, 20],
    ]),
  ).toEqual([
    [1, 10],
    [12, 20],
  ]);
  expect(
    subtract(
      [[1, 100]],
      [
        [1, 30],
        [40, 50],
        [90, 120],
      ],
    ),
  ).toEqual([
    [31, 39],
    [51, 89],
  ]);
  expect(subtract([[5, 9]], [])).toEqual([[5, 9]]);
});

test('a prompt leads to the lines of its calls, else to those of its part', () => {
  const plan = { chunks: [{ id: 3, startLine: 7, endLine: 9 }] } as PlanReport;
  // A call in the prompt wins over the chunk it mentions, even though chunk 3 exists in the plan.
  expect(pointedAt('offset=0, limit=200 of chunk 3', plan)).toEqual([[1, 200]]);
  expect(pointedAt('offset: 40, limit: 0', plan)).toEqual([]);
  expect(pointedAt('Look at chunk 3.', plan)).toEqual([[7, 9]]);
});

test('the example of the brief is read as it is meant', () => {
  // The example comes from the brief itself, so a brief that teaches a format the parser can't
  // read fails here. The added heading calls itself `x-9` but is expected as `1a-2`: ids follow
  // the order in the report.
  const example = /```\n([\s\S]*?)```/.exec(briefText('format'))![1]!;
  expect(
    parseFindings('1a', `Text.\n${example}\n## **x-9** - suggestion\n* place: a.ts:1`),
  ).toMatchObject([
    {
      id: '1a-1',
      severity: 'Critical',
      place: 'src/session/store.ts:118',
      claim: expect.stringMatching(/^An expired session/),
    },
    { id: '1a-2', severity: 'Suggestion', place: 'a.ts:1' },
  ]);
});

test('verdicts are lines of the reviewer, and nothing that he quotes', () => {
  const report = [
    'VERDICT 1a-2: refuted — it is checked.',
    '- **VERDICT** `x`: no',
    '**VERDICT chunk-3-1: Confirmed**',
    '> VERDICT 1a-3: refuted',
    'VERDICT 1a-4: perhaps',
  ].join('\n');
  // Bold type and a capital in the verdict are accepted. The quoted line, the id in backticks and
  // the unknown word `perhaps` give nothing.
  expect(parseVerdicts(report)).toEqual([
    { id: '1a-2', verdict: 'refuted', reason: 'it is checked.' },
    { id: 'chunk-3-1', verdict: 'confirmed', reason: '' },
  ]);
});

/**
 * The plain form, which the cases below wrap in quotes, fences and indentation.
 */
const RECEIPT = 'Layer walked: quoting — followed it';

test.each([
  [RECEIPT, ['quoting']],
  ['**Layer walked: QUOTING** — followed it', ['quoting']],
  ['- Layer&#32;walked: quoting — x', ['quoting']],
  ['Layer walked: `quoting` — x', []],
  ['Layer walked: other — x', []],
  [`${RECEIPT} Layer walked: tokens — x`, []],
  [`> > ${RECEIPT}`, []],
  [`\`\`\`\n${RECEIPT}\n\`\`\``, []],
  [`    ${RECEIPT}`, []],
  ['Layer wal\u202eked: quoting — x', []],
  ['Layer wal\u200bked: quoting — x', ['quoting']],
])('receipts of %j', (report, expected) => {
  // Only the ids are compared. A zero-width space within the words is overlooked, while a
  // character that reverses the direction of writing spoils the receipt.
  expect(readLayerReceipts(report).map(({ id }) => id)).toEqual(expected);
});

test('only a line break breaks a line', () => {
  expect([...usedLines('a<br>b<BR class="x">c<br/>d')]).toEqual(['a', 'b', 'c', 'd']);
  // `<br-x>` is a different tag: it leaves a placeholder character and does not split the line.
  expect([...usedLines('a<br-x>b')]).toEqual(['a\uFFFCb']);
});

test.each([
  ['', false],
  ['no issues found, looks good', false],
  ['x'.repeat(19), false],
  ['x'.repeat(20), true],
  ['in readWord', true],
  ['引号处理逻辑', true],
  ['followed `$(…)` inside double quotes through readWord', false],
  ['followed \uFFFC inside double quotes through readWord', false],
])('%j says what was looked at: %s', (clause, expected) => {
  // Nineteen letters are too few and twenty suffice, but a name from the code or a few Chinese
  // characters can do with less.
  expect(substantiveClause(clause)).toBe(expected);
});

test('receipts are no part of a report that is shown', () => {
  // The quoted receipt stays, because it is not one of the reviewer's own.
  expect(stripLayerReceiptLines(`a\n${RECEIPT}\n> ${RECEIPT}`)).toBe(`a\n> ${RECEIPT}`);
});
