/*
 * Checks that a key cut by either limit of a capture leaves no readable part, with the output
 * arriving whole or in 97-byte chunks.
 */
import { expect, test } from 'vitest';
import { hideUsedKeys, rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { OutputCapture } from './outputCapture.ts';

const KEY = 'f1f2f3f4f5f6f7f8f9f0';
rememberUsedKeys(KEY);

test.each([
  ['one piece', 100_000],
  ['many pieces', 97],
])('where long output is cut, no part of a key stays: %s', (_, size) => {
  const line = (letter: string) => letter.repeat(39_000);
  for (let place = 0; place <= KEY.length; place++) {
    // The first key lies where the beginning ends, and the second where the end begins.
    const end = 'z'.repeat(32_768 - place);
    const output = Buffer.from(`${line('x')} ${KEY}\n${line('y')} ${KEY} ${end}`);
    // With `place` at 5, five characters of the first key fit, and the last 32,768 bytes hold four
    // of the second.
    const capture = new OutputCapture(39_001 + place);
    for (let at = 0; at < output.length; at += size) capture.add(output.subarray(at, at + size));
    const { overflow } = capture.describe(capture.getText());
    expect(overflow?.beginning).toMatch(/^x{30000,} ?$/);
    expect(hideUsedKeys(overflow?.end ?? '')).toMatch(/^(?:\[redacted\])? ?z{28000,}$/);
  }
});
