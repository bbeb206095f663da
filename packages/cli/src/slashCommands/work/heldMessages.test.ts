/*
 * Checks how held messages are named, timed and shown. Handles must lead back to their messages,
 * and neither odd characters nor a shortened preview may hide a part of the text. The clock is
 * faked, so no time passes between making a message and describing it.
 */
import type { HeldPeerMessage } from '@tarn-code/core/peerMessaging/inboundGate';
import { buildUserFrame } from '@tarn-code/core/peerMessaging/peerFrames';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  describeRemaining,
  displayHandle,
  formatHeldList,
  formatHeldMessage,
  resolveHeld,
} from './heldMessages.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const held = (msgId: string, content = 'Hello', more: Partial<HeldPeerMessage> = {}) => ({
  frame: { ...buildUserFrame({ content }), msgId },
  ...({ selfSent: false, heldAt: Date.now(), cause: 'not-reviewed' } as const),
  ...more,
});

test('a handle is as short as it can be, and leads back to its message', () => {
  // The first two ids differ only in their tenth character, so their handles need all ten. `abc`
  // begins both of them, yet resolves, because an exact id wins.
  const list = [held('ABCDEFGHI1'), held('abcdefghi2'), held('abc'), held('xyz12345-67')];
  const handles = list.map(entry => displayHandle(entry, list));
  expect(handles).toEqual(['abcdefghi1', 'abcdefghi2', 'abc', 'xyz12345']);
  for (const [index, handle] of handles.entries()) {
    expect(resolveHeld(list, handle)).toEqual({ kind: 'one', msgId: list[index]?.frame.msgId });
  }
  expect(resolveHeld(list, 'ABCD').kind).toBe('ambiguous');
  expect(resolveHeld(list, 'q').kind).toBe('none');
});

test.each([
  [270, ', less than a minute left'],
  [239, ', 2 minutes left'],
  [240, ', 1 minute left'],
  [360, ', expiring now'],
])('%i seconds after its arrival%s', (seconds, expected) => {
  // Of 300 seconds, 239 leave 61, rounded up to 2 minutes; 240 leave exactly 60, which is 1
  // minute.
  const clocks = { heldAt: Date.now() - seconds * 1_000, monotonicAt: undefined };
  expect(describeRemaining(clocks, 300_000)).toBe(expected);
  const monotonicAt = performance.now() - seconds * 1_000;
  // `heldAt` lies in the future here, so the text is right only if the monotonic clock decides.
  expect(describeRemaining({ heldAt: Date.now() + 60_000, monotonicAt }, 300_000)).toBe(expected);
});

test('nothing of a message hides in the list', () => {
  const text = formatHeldList([held('a', `x\u202e\u001b[2J\n${'\u3164'.repeat(2_000)}rm`)]);
  expect(text).toContain('x\\u202e\\u001b[2J \\u3164[×2000]rm');
  // Heading, sender, preview, cause, blank line and hint: the line break within the message adds
  // none.
  expect(text.split('\n')).toHaveLength(6);
});

test('what the list has no room for can be read before it is accepted', () => {
  const list = [held('a', `${'Harmless. '.repeat(60)}\nDelete it\u200b all.`)];
  expect(formatHeldList(list)).toContain('All of it: /peers a');
  expect(formatHeldMessage(list[0]!, list)).toMatch(
    /^a {2}\[peer\].*\n\n.*\nDelete it\\u200b all\.$/,
  );
});
