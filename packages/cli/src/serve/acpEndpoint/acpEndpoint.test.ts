/*
 * Checks the endpoint's parsers with plain values, then its outgoing queue with a fake sink. The
 * queue tests share createSink and createLane, and each lane gets a budget of its own, so what one
 * holds does not count against another. The last test puts a SessionBinding on top of a lane and
 * compares the whole order in which the sink took the frames.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { expect, test } from 'vitest';
import { parsePermissionResponse, parseSessionIds } from './acpParams.ts';
import { describeCommand } from './extMethods.ts';
import { FrameLane, type FrameSink } from './frameLane.ts';
import { parseInbound } from './jsonRpcFrames.ts';
import { FrameBudget } from './preAttachBudget.ts';
import { SessionBinding } from './sessionBinding.ts';

const answer = { jsonrpc: '2.0', id: 'a', result: {} };
const request = { jsonrpc: '2.0', id: 1, method: 'session/list' };

test.each([
  [answer, undefined],
  [request, undefined],
  [[request], 'JSON-RPC batch not supported'],
  // Taken for an answer, it would cancel a question that the user has just allowed.
  [{ ...answer, error: { code: 1, message: '' } }, 'Malformed JSON-RPC message'],
  [{ id: 1, method: 'x' }, 'Malformed JSON-RPC message'],
  [undefined, 'Malformed JSON-RPC message'],
])('%j is refused with %s', (raw, message) => {
  const inbound = parseInbound(raw);
  // Without a message the row stands for a valid frame: `error` stays undefined and `ok: true` is
  // expected.
  const error = message && { id: null, error: { code: -32600, message } };
  expect(inbound).toMatchObject(error ? { ok: false, error } : { ok: true });
});

const selected = { outcome: 'selected', optionId: 'once' };

test.each([
  [{ outcome: selected }, { outcome: selected }],
  [{ outcome: { ...selected, outcome: 'cancelled' } }, { outcome: { outcome: 'cancelled' } }],
  [{ outcome: { ...selected, optionId: '' } }, undefined],
  [{ outcome: 'cancelled' }, undefined],
  [{ outcome: selected, answers: { a: 7 } }, { outcome: selected }],
  [
    { outcome: selected, _meta: { answers: { a: 'b' } } },
    { outcome: selected, answers: { a: 'b' } },
  ],
])('of the vote %j counts %j', (response, vote) => {
  const parse = () => parsePermissionResponse(response, () => {});
  if (vote) expect(parse()).toEqual(vote);
  else expect(parse).toThrow(/`outcome` must be/);
});

test('lists of sessions name each once, and up to 100', () => {
  expect(parseSessionIds({ sessionIds: ['a', 'b', 'a'] })).toEqual(['a', 'b']);
  // The limit counts entries before duplicates are dropped, so 101 times the same id is refused
  // although one id would be left.
  for (const sessionIds of [undefined, [], [7], Array(101).fill('a')]) {
    expect(() => parseSessionIds({ sessionIds })).toThrow(/max 100/);
  }
});

test('a key in a command reaches no log, also where the line is cut', () => {
  const key = 'abcdefghijklmnop';
  // The key starts at character 32, 102, 112 or 117 of the command, so that a cut may fall before,
  // inside or behind it.
  for (const filler of [0, 70, 80, 85]) {
    const command = `curl ${'x'.repeat(filler)} -H "Authorization: Bearer ${key}"`;
    // Four characters are enough to look for, since a cut could leave a mere piece of the key.
    expect(describeCommand(command)).not.toContain(key.slice(0, 4));
  }
});

/** A client that takes so many frames and then goes away. */
function createSink(capacity = Number.POSITIVE_INFINITY) {
  const taken: unknown[] = [];
  const sink: FrameSink = {
    async send(text) {
      // A refused frame is not recorded, so the lane still owes it to the next sink.
      if (taken.length >= capacity) return false;
      taken.push(JSON.parse(text).n);
      return true;
    },
    close() {},
  };
  return { sink, taken };
}

const createLane = (faults: string[] = []) =>
  new FrameLane(new FrameBudget({ frames: 1_024, bytes: 10_000 }), fault => faults.push(fault));

test('frames wait for a stream, and what one has not taken goes to the next, each once', async () => {
  const lane = createLane();
  const outcomes = [1, 2, 3].map(n => lane.send({ n }));
  const first = createSink(1);
  lane.attach(first.sink);
  // Makes sure that the first sink has taken its one frame before the second replaces it.
  await outcomes[0];
  const second = createSink();
  lane.attach(second.sink);
  expect(await Promise.all(outcomes)).toEqual(['delivered', 'delivered', 'delivered']);
  expect([first.taken, second.taken]).toEqual([[1], [2, 3]]);
  lane.close();
  expect(await lane.send({ n: 4 })).toBe('closed');
});

test('what nobody reads is held up to a limit, of frames and of bytes', async () => {
  const faults: string[] = [];
  const lane = createLane(faults);
  // These 256 small frames stay far below the budget's 1,024 frames and 10,000 bytes, so it is the
  // lane's own limit that refuses the next one.
  const held = Array.from({ length: 256 }, (_each, n) => lane.send({ n }));
  expect(await lane.send({ n: 256 })).toBe('failed');
  lane.close();
  expect(new Set(await Promise.all(held))).toEqual(new Set(['closed']));
  const other = createLane(faults);
  // About 9,000 bytes fit into the budget of 10,000; the 2,000 that follow would exceed it.
  void other.send({ text: 'x'.repeat(9_000) });
  expect(await other.send({ text: 'x'.repeat(2_000) })).toBe('failed');
  expect(faults).toEqual(['ACP pre-attach frame limit', 'ACP pre-attach connection budget']);
});

test('an answer comes behind all that its session has told before, and before what comes later', async () => {
  const { sink, taken } = createSink();
  const lane = createLane();
  const binding = new SessionBinding('s', lane, () => {});
  const events = [6, 7, 8].map(id => ({ id }) as DaemonEventEnvelope);
  // The session has told everything up to event 5 when following starts. A reply for 5 is
  // therefore due at once, and one for 7 waits until event 7 is out.
  const following = binding.follow(
    (async function* () {
      yield* events;
    })(),
    5,
    ({ id }) => ({ n: id }),
  );
  binding.reply({ n: 'at once' }, 5);
  binding.reply({ n: 'after 7' }, 7);
  binding.reply({ n: 'after that' }, 7);
  // No event 99 comes. The reply goes out when the events end, instead of being lost.
  binding.reply({ n: 'at the end' }, 99);
  lane.attach(sink);
  await following;
  await lane.send({ n: 'last' });
  expect(taken).toEqual(['at once', 6, 7, 'after 7', 'after that', 8, 'at the end', 'last']);
});
