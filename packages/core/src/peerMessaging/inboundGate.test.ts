/*
 * Runs the gate with the real admission and the real policy under faked clocks, and checks what
 * senders and the user are told. A table first pins the policy by itself, and another at the end
 * pins how the lifetime setting is read. The tests between them build a gate whose callbacks write
 * into one `log`, so the order of deliveries and receipts can be compared as text. They steer it
 * by changing `state`, the policy object or the lifetime between two calls, because the gate asks
 * for these values anew.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseHeldExpiry } from './heldExpiry.ts';
import { InboundGate } from './inboundGate.ts';
import { decideInbound, type InboundPolicy } from './inboundPolicy.ts';
import { PeerAdmission } from './peerAdmission.ts';
import { buildUserFrame, type PeerUserFrame } from './peerFrames.ts';

// Ages are taken from `Date.now()` and `performance.now()`, so both have to move together with the
// faked timers.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const controller = { id: '1', label: 'ci' };
const peer = { selfSent: false };
const child = { selfSent: true };
const minutes = (count: number) => count * 60_000;

// Columns are the policy value, the origin, the mode the sender claims and the decision as text.
// The order of the checks shows in pairs: a child is delivered even under 'refuse', but a
// controller does not get past 'hold'.
test.each([
  [undefined, peer, undefined, 'hold not-reviewed'],
  [undefined, peer, 'default', 'deliver'],
  [undefined, peer, 'yolo', 'hold not-reviewed'],
  [undefined, peer, 'whatever', 'hold not-reviewed'],
  [undefined, { ...peer, controller }, undefined, 'deliver'],
  ['accept', peer, undefined, 'deliver'],
  ['hold', peer, 'default', 'hold hold-policy user'],
  ['hold', { ...peer, controller }, 'default', 'hold hold-policy user'],
  ['hold', child, undefined, 'deliver'],
  ['refuse', { ...peer, controller }, 'default', 'refuse'],
  ['refuse', child, undefined, 'deliver'],
] as const)('with %s, %j in mode %s: %s', (value, origin, fromMode, expected) => {
  const decision = decideInbound({ fromMode }, origin, { value, scope: value && 'user' });
  expect(Object.values(decision).filter(Boolean).join(' ')).toBe(expected);
});

function createGate(more: { policy?: InboundPolicy; expiry?: () => number | null } = {}) {
  const log: string[] = [];
  const state = { sessionId: 'mine', room: 100 };
  const text = ({ message }: PeerUserFrame) => message.content;
  const gate = new InboundGate({
    admission: new PeerAdmission(),
    getPolicy: () => more.policy ?? {},
    ...(more.expiry && { getHeldExpiryMs: more.expiry }),
    getSessionId: () => state.sessionId,
    deliver: frame => {
      // Compared before it is lowered: with a room of 0 this throws and leaves -1, so a test has
      // to set the room anew.
      if (state.room-- <= 0) throw new Error('full');
      log.push(`read ${text(frame)}`);
    },
    report: async (frame, status) => void log.push(`${status} ${text(frame)}`),
    reportDropped: (frame, reason) => void log.push(`${reason} ${text(frame)}`),
    // Throws on each drop, so the tests that expect 'dropped' also prove that the gate survives
    // it.
    onDropped: () => {
      throw new Error('a listener that fails');
    },
  });
  const arrive = (content: string, fields = {}, origin = peer) =>
    gate.arrive(buildUserFrame({ content, ...fields }), origin);
  return { gate, log, state, arrive };
}

test('the user decides about what is held, and the sender learns each step', () => {
  const { gate, log, state, arrive } = createGate();
  const counts: number[] = [];
  gate.onHeldChange(held => counts.push(held.length));
  expect([arrive('a'), arrive('b'), arrive('c', { fromMode: 'default' })]).toEqual([
    'held',
    'held',
    'delivered',
  ]);
  const [a, b] = gate.getHeld().map(({ frame }) => frame.msgId.toUpperCase());
  state.room = 0;
  expect(gate.release(a ?? '')).toBe('full');
  state.room = 1;
  expect(gate.release(a ?? '')).toBe('delivered');
  expect(gate.release(a ?? '')).toBe('missing');
  expect(gate.deny(b ?? '')).toBe(true);
  expect(log).toEqual([
    'held a',
    'held b',
    'read c',
    'delivered c',
    'read a',
    'delivered a',
    'denied b',
  ]);
  expect(counts).toEqual([0, 1, 2, 1, 0]);
});

test('a sender has five messages, and again one every five seconds', () => {
  const { log, arrive } = createGate({ policy: { value: 'accept' } });
  const send = (text: string, from = '/a') => arrive(text, { from });
  expect(send('0')).toBe('delivered');
  expect(send('0')).toBe('dropped');
  // Text 0 took the first of five places and its repetition none, so 1 to 4 pass while 5 and 6 do
  // not.
  for (let n = 1; n < 7; n++) send(String(n));
  vi.advanceTimersByTime(5_000);
  expect(send('late')).toBe('delivered');
  expect(log.filter(line => !line.startsWith('read') && !line.startsWith('delivered'))).toEqual([
    'duplicate 0',
    'rate-limited 5',
    'rate-limited 6',
  ]);
  // New names don't help: all of them share twenty.
  for (let n = 0; n < 50; n++) send('x', `/${n}`);
  expect(log.filter(line => line === 'read x')).toHaveLength(18);
  vi.advanceTimersByTime(minutes(11));
  expect(send('0')).toBe('delivered');
});

test('held messages expire by the lifetime of now, and may be sent again', () => {
  let lifetime: number | null = null;
  const { gate, log, arrive } = createGate({ expiry: () => lifetime });
  arrive('old');
  vi.advanceTimersByTime(minutes(20));
  // The new lifetime takes hold when 'new' arrives and the timer is set again: 'old' is 20 minutes
  // old and has 10 left.
  lifetime = minutes(30);
  arrive('new');
  vi.advanceTimersByTime(minutes(10) - 1);
  expect(gate.getHeld()).toHaveLength(2);
  vi.advanceTimersByTime(1);
  expect(gate.getHeld().map(({ frame }) => frame.message.content)).toEqual(['new']);
  expect(log.at(-1)).toBe('expired old');
  // A clock that is set back holds nothing longer.
  vi.setSystemTime(0);
  // 'new' is 10 minutes old here by the steady clock, and 20 more reach the lifetime of 30, though
  // the wall clock now gives a negative age.
  vi.advanceTimersByTime(minutes(20));
  expect(gate.getHeld()).toHaveLength(0);
  expect(arrive('new')).toBe('held');
});

test('what was meant for the session before is no message for this one', async () => {
  const { gate, log, state, arrive } = createGate();
  arrive('for mine', { toSessionId: 'mine' });
  arrive('for anybody');
  // Must come before the call below, which compares each held address with the current session.
  state.sessionId = 'next';
  gate.noteSessionChange();
  expect(arrive('late', { toSessionId: 'mine' })).toBe('misaddressed');
  expect(log.slice(2)).toEqual(['misaddressed for mine', 'misaddressed late']);
  await gate.shutdown();
  expect(log.at(-1)).toBe('expired for anybody');
  expect(vi.getTimerCount()).toBe(0);
});

test('without its controller a held message is judged anew', () => {
  const policy: InboundPolicy = { value: 'hold', scope: 'user' };
  const { gate, arrive } = createGate({ policy });
  arrive('x', {}, Object.assign({ controller }, peer));
  policy.value = undefined;
  expect(gate.forgetControllersWhere(id => id === '2')).toBe(0);
  expect(gate.forgetControllersWhere(id => id === '1')).toBe(1);
  const [entry] = gate.getHeld();
  // With no policy value left, the new judgement finds neither review nor controller, so the cause
  // changes and the scope goes.
  expect(entry).toMatchObject({ cause: 'not-reviewed', policyScope: undefined });
  expect(entry?.controller).toBeUndefined();
});

test.each([
  [undefined, minutes(60)],
  ['15m', minutes(15)],
  ['never', null],
  ['soon', minutes(60)],
  [7, minutes(60)],
])('a lifetime of %s is %s ms', (value, ms) => expect(parseHeldExpiry(value)).toBe(ms));
