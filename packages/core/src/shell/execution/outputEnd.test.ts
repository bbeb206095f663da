/*
 * Adds each output as one chunk and compares what is read back, from plain lines to one
 * 200,000-byte line.
 */
import { expect, test } from 'vitest';
import { OutputEnd } from './outputEnd.ts';

test.each([
  ['a\nb\n', 'a\nb'],
  ['10%\r50%\r100%\ndone\r\n', '100%\ndone'],
  [`first\n${'x'.repeat(20_000)}\nlast\n`, 'last'],
  ['x'.repeat(200_000), 'x'.repeat(16_384)],
])('the end of %.20j is shown', (output, shown) => {
  const end = new OutputEnd();
  end.add(Buffer.from(output));
  expect(end.read()).toBe(shown);
});
