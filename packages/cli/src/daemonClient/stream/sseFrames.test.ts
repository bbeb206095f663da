/*
 * Checks how a text is cut into frames and which frames count as events. Cutting is tried on whole
 * texts first, then with one text split into pieces of 1 to 11 characters, where the collector has
 * to find the same frames. The last test holds the cutter to a time limit on a large input.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { consumeFrames, FrameCollector, parseFrame } from './sseFrames.ts';

test.each([
  ['a\n\nb\r\n\r\nc', ['a', 'b'], 'c'],
  ['x\r\n\r\ny\n\nz', ['x', 'y'], 'z'],
  ['no end', [], 'no end'],
  ['\n\n\n\n', ['', ''], ''],
])('%j holds the frames %j', (text, frames, tail) => {
  expect(consumeFrames(text)).toEqual({ frames, tail });
});

test('frames are the same in whatever pieces they arrive', () => {
  // Both kinds of ends are mixed here. In pieces of one character `\r\n\r\n` is spread over four
  // calls, so its beginning has to be remembered from call to call.
  const text = 'data: 1\n\n: sign of life\r\n\r\ndata: 22\r\ndata: 3\r\n\r\n\n\ndata: 4\n\nrest';
  const { frames } = consumeFrames(text);
  for (let size = 1; size < 12; size++) {
    const collector = new FrameCollector();
    const pieces = text.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? [];
    expect(pieces.flatMap(piece => collector.add(piece))).toEqual(frames);
  }
});

const good = '{"v":1,"type":"t","id":1}';
// 9007199254740992 is one more than the largest safe integer, so it is refused as an id just like
// 0.
test.each<[string, boolean]>([
  [`data:${good}`, true],
  [`id: 1\r\nevent: t\r\ndata:  ${good}\r`, true],
  ['data: {"v":1,\ndata: "type":"t"}', true],
  ['id: 1\nevent: t', false],
  [': comment', false],
  ['data: [1]', false],
  ['data: {"v":2,"type":"t"}', false],
  ['data: {"v":1}', false],
  ['data: {"v":1,"type":"t","id":0}', false],
  ['data: {"v":1,"type":"t","id":"5"}', false],
  ['data: {"v":1,"type":"t","id":null}', false],
  ['data: {"v":1,"type":"t","id":9007199254740992}', false],
])('%j is an event: %s', (frame, isEvent) => {
  expect(parseFrame(frame)?.type).toBe(isEvent ? 't' : undefined);
});

test('a hundred thousand frames at once are found in no time', () => {
  // None of these million characters begins a `\n\n`. Looking for one again at each frame would
  // read the rest of the text 200,000 times.
  const start = getCpuTime();
  expect(consumeFrames('a\r\n\r\n'.repeat(200_000)).frames).toHaveLength(200_000);
  expect(getCpuTime() - start).toBeLessThan(2_000);
});
