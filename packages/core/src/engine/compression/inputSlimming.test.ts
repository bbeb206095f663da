/*
 * Pins down what slimming may change: tool output, call arguments and media shrink, while the
 * words of the conversation stay and an untouched record is still the same object. The second test
 * cuts one text twice, since the figure in the mark has to add up over repeated cuts.
 */
import { expect, test } from 'vitest';
import type { Content } from '../content/contentTypes.ts';
import { keepBothEnds, slimCompactionInput } from './inputSlimming.ts';

const OPTIONS = { maxOutputChars: 20, maxArgumentChars: 10, imageTokens: 100 };
const call = (text: string): Content => ({
  role: 'model',
  parts: [{ text: 'I write.' }, { functionCall: { id: '1', name: 'write', args: { text } } }],
});
const picture = { inlineData: { mimeType: 'image/png', data: 'A'.repeat(4_000) } };

test('only bulk goes, and what needs no change is the same record', () => {
  const said: Content = { role: 'user', parts: [{ text: 'long words of the user '.repeat(9) }] };
  const small: Content[] = [said, { role: 'model', parts: [{ text: 'Fine.' }] }];
  expect(slimCompactionInput(small, {}, OPTIONS).slimmedHistory).toBe(small);

  // These are 107 characters; 10 stay at each end, so 87 are left out.
  const output = `begin${'.'.repeat(99)}end`;
  const response = { id: '1', name: 'write', response: { output }, parts: [picture] };
  const history: Content[] = [
    said,
    call('a'.repeat(99)),
    { role: 'user', parts: [{ functionResponse: response }, picture] },
  ];
  const { slimmedHistory, stats } = slimCompactionInput(history, {}, OPTIONS);
  expect(slimmedHistory[0]).toBe(said);
  // The picture counts twice, once nested in the response and once beside it; the two cut texts
  // are the arguments and the output.
  expect(stats).toEqual({ imagesStripped: 2, documentsStripped: 0, textPartsTruncated: 2 });
  const text = JSON.stringify(slimmedHistory);
  expect(text).toMatch(/begin\.{5}\\n.*87 characters left out.*\\n\.{7}end/);
  expect(text).toContain('[image: image/png, 3 KB]');
  // One picture alone has 4,000 characters of data, so none can be left in here.
  expect(text.length).toBeLessThan(800);

  const kept = slimCompactionInput([{ role: 'user', parts: [picture] }], { image: true }, OPTIONS);
  expect(kept.stats.imagesStripped).toBe(0);
});

test('a text that is cut again still tells how much is missing of the whole', () => {
  const once = keepBothEnds('x'.repeat(3_000), 2_000);
  expect(keepBothEnds(once, 2_000)).toBe(once);
  const twice = keepBothEnds(once, 1_000);
  expect(twice).toContain('[… 2000 characters left out …]');
  expect(twice.match(/x/g)).toHaveLength(1_000);
});
