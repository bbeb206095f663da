/*
 * Checks how findings are shortened, sorted and identified, and then the tool that takes them in.
 * The `find` helper supplies the required fields, so a test names just those it is about. The last
 * test sends several reports to one `tool`, and their order matters: the second is recognised as a
 * repetition because the first came before it.
 */
import { expect, test } from 'vitest';
import {
  compressFindingSummary,
  type GivenFinding,
  normalizeFinding,
  reportIdentity,
  sortReportedFindings,
} from './findings.ts';
import { ReportFindingsTool } from './reportFindingsTool.ts';

const find = (given: Partial<GivenFinding>) =>
  normalizeFinding({ severity: 'Note', file: 'a', summary: 's', failureScenario: 'f', ...given });

// With a limit of 10, nine characters stay beside the ellipsis and a blank counts from index 6 on.
// The blank at 4 is therefore ignored and the word is cut, while the one at 7 is used. In the last
// row the ninth character would be half of a surrogate pair, so it is dropped.
test.each([
  ['alpha\n\n  beta', 100, 'alpha beta'],
  ['aaaa bbbbbbbbbb', 10, 'aaaa bbbb…'],
  ['aaaaaaa bbbbbbb', 10, 'aaaaaaa…'],
  ['aaaaaaaa\u{1f600}b', 10, 'aaaaaaaa…'],
])('%j within %i', (text, limit, short) => {
  expect(compressFindingSummary(text, limit)).toBe(short);
});

test('a report is sorted by weight, certainty and place', () => {
  const ids = ['critical', 'high', 'none', 'low', 'b', 'b9', 'b10'];
  const findings = [
    find({ id: 'b10', file: 'b', line: 10, confidence: 'low' }),
    find({ id: 'b', file: 'b', confidence: 'low' }),
    find({ id: 'low', confidence: 'low' }),
    find({ id: 'b9', file: 'b', line: 9, confidence: 'low' }),
    find({ id: 'none' }),
    find({ id: 'high', confidence: 'high' }),
    find({ id: 'critical', severity: 'Critical', file: 'z' }),
  ];
  expect(sortReportedFindings(findings).map(({ id }) => id)).toEqual(ids);
  expect(reportIdentity(findings)).toEqual(new Set(ids));
  // One finding without a usable id is enough to leave the whole report without an identity.
  expect(reportIdentity([...findings, find({ id: ' ' })])).toBeUndefined();
});

test('the same findings again take the place of the first list; too many are refused', async () => {
  const createTool = (isInteractive: boolean) =>
    new ReportFindingsTool({
      isInteractive: () => isInteractive,
      getExperimentalZedIntegration: () => false,
      getInputFormat: () => 'text',
    });
  let tool = createTool(true);
  const report = (...ids: string[]) =>
    tool
      .build({ findings: ids.map(id => find({ id, line: 3 })) })
      .execute(new AbortController().signal);
  expect((await report('a', 'b')).llmContent).toContain('1. [Note] a:3 s');
  expect((await report('b', 'a')).llmContent).toContain('in place of the earlier one');
  const ids = Array.from({ length: 51 }, (_, index) => String(index));
  // The refusal is thrown synchronously, before there is a promise to await.
  expect(() => report(...ids)).toThrow('at most 50 findings, and this one has 51');
  tool = createTool(false);
  expect((await report('a')).llmContent).toContain('put the findings into it');
});
