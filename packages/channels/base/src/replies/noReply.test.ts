import { expect, test } from 'vitest';
import { isNoReply } from './noReply.ts';

test.each([
  ['TARN_NO_REPLY', true],
  ['  tarn_no_reply.\n', true],
  ['`TARN_NO_REPLY`', true],
  ['```TARN_NO_REPLY```', true],
  ['```text\nTARN_NO_REPLY\n```', true],
  ['```\n`TARN_NO_REPLY`\n```', true],
  ['Done. TARN_NO_REPLY', false],
  ['TARN_NO_REPLY is what I write when nothing is to be said.', false],
  ['`TARN_NO_REPLY` `TARN_NO_REPLY`', false],
  ['', false],
])('%j publishes nothing: %s', (text, isNone) => {
  expect(isNoReply(text)).toBe(isNone);
});
