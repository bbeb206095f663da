/*
 * Plays the terminal by emitting answers on a plain stream, and reads from the mocked writer what
 * was sent back. The first test covers answers in time or none at all, the second one that comes
 * after detection has given up waiting.
 */
import { PassThrough } from 'node:stream';
import { beforeEach, expect, test, vi } from 'vitest';

const write = vi.hoisted(() => vi.fn());
vi.mock('./consolePatch.ts', () => ({ writeToTerminal: write }));

const PUSH = '\x1b[>1u\x1b[=4;2u';
const POP = '\x1b[<u';

beforeEach(() => {
  // Detection and its flags live in module variables, so each case imports a fresh copy.
  vi.resetModules();
  write.mockClear();
});

test.each([
  [['\x1b[?0u\x1b[?62;22c'], true, true],
  [['typed\x1b[?', '1u'], true, true],
  [['\x1b[?62;22c'], false, true],
  // A multiplexer, and the console of Linux.
  [['\x1b[?1;2c'], false, false],
  [['\x1b[?6c'], false, false],
  [[], false, false],
])('the terminal answers %j', async (answers, isSupported, marksPastes) => {
  const kitty = await import('./kittyProtocol.ts');
  const stdin = new PassThrough();
  // @ts-expect-error It lacks what only real devices have.
  const detected = kitty.detectAndEnableKittyProtocol(stdin, true);
  // The answer cut in two is found because the pieces are joined before they are searched.
  for (const answer of answers) stdin.emit('data', Buffer.from(answer));
  await detected;
  expect(kitty.isKittyProtocolEnabled()).toBe(isSupported);
  expect(kitty.marksPastes()).toBe(marksPastes);
  await kitty.waitForLastAnswer();
  expect(stdin.listenerCount('data')).toBe(0);

  // Two programs that took the terminal for a while, and the end.
  for (const _ of ['editor', 'editor']) kitty.pushKittyProtocolFlags();
  kitty.disableKittyProtocol();
  kitty.disableKittyProtocol();
  // The first write is the query. Support then pushes once, each later push pops before it, and of
  // the two calls at the end only one pops: three pairs.
  const flags = write.mock.calls.flat().slice(1);
  expect(flags).toEqual(isSupported ? [PUSH, POP, PUSH, POP, PUSH, POP] : []);
});

test.each([
  ['while the interface is there', true],
  ['while an editor has the terminal', false],
])('an answer that comes late still counts: %s', async (_, hasTerminal) => {
  const kitty = await import('./kittyProtocol.ts');
  const stdin = new PassThrough();
  // @ts-expect-error It lacks what only real devices have.
  await kitty.detectAndEnableKittyProtocol(stdin, true);
  // With no answer the wait ends after 200 ms, but the listener stays.
  expect(kitty.isKittyProtocolEnabled()).toBe(false);
  kitty.pushKittyProtocolFlags();
  if (!hasTerminal) kitty.disableKittyProtocol();
  let hasAnswered = false;
  const answered = kitty.waitForLastAnswer().then(() => {
    hasAnswered = true;
  });
  stdin.emit('data', Buffer.from('\x1b[?0u'));
  expect(kitty.isKittyProtocolEnabled()).toBe(hasTerminal);
  // Gives a promise that was settled too early the time to show itself; only the attributes may
  // end this wait.
  await new Promise(setImmediate);
  expect(hasAnswered).toBe(false);
  stdin.emit('data', Buffer.from('\x1b[?62;22c'));
  await answered;
  expect(stdin.listenerCount('data')).toBe(0);
  kitty.pushKittyProtocolFlags();
  expect(kitty.isKittyProtocolEnabled()).toBe(true);
});
