/*
 * Runs buildApiErrorReportContext on a stub chat of two entries and a request of three parts, and
 * checks that counts, names and short previews come out in place of the contents.
 */
import { expect, test } from 'vitest';
import type { Content } from '../content/contentTypes.ts';
import { buildApiErrorReportContext } from './errorReportContext.ts';

test('a report tells the shape of a request without its contents', () => {
  const history: Content[] = [
    { role: 'user', parts: [{ text: 'x'.repeat(10_000) }] },
    {
      role: 'model',
      parts: [
        { text: 'secret thought', thought: true },
        { functionCall: { name: 'f', args: { a: 1 } } },
      ],
    },
  ];
  const chat = {
    // The length is reported as the chat gives it, so it need not match the two entries held here.
    getHistoryLength: () => 9,
    getHistoryTailShallow: (count: number) => history.slice(-count),
  };
  const response = { functionResponse: { name: 'f', response: { output: 'long' } } };
  const context = buildApiErrorReportContext(chat, [response, { text: 'a' }, { text: 'b' }]);
  expect(context).toMatchObject({
    history: {
      rawLength: 9,
      tail: [{ role: 'user' }, { role: 'model', functionCalls: ['f'], textPreview: '' }],
    },
    request: { partCount: 3, functionCalls: [], functionResponses: ['f'], textPreview: 'ab' },
  });
  // The first entry alone has 10,000 characters, so this holds only while previews are cut.
  expect(JSON.stringify(context).length).toBeLessThan(1_000);
});
