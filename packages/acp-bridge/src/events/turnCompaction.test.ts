/*
 * Drives the compaction engine through an event bus and checks its snapshots: what a finished turn
 * is reduced to, what the live journal keeps until then, and what is reported once either outgrows
 * its limit. `openSession` gives a test its own engine and short ways to publish; `describe`
 * flattens events to strings, so that order and joining can be compared as plain lists.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { expect, test } from 'vitest';
import { EventBus } from './eventBus.ts';
import type { DaemonEventEnvelope } from './eventTypes.ts';
import { createJournalGrowthPolicy } from './journalGrowth.ts';
import { TurnBoundaryCompactionEngine } from './turnCompaction.ts';

type Options = ConstructorParameters<typeof TurnBoundaryCompactionEngine>[0];

/** A session whose events are published in short. */
function openSession(options?: Options) {
  const engine = new TurnBoundaryCompactionEngine(options);
  const bus = new EventBus(undefined, undefined, engine);
  const tell = (update: object) =>
    bus.publish({ type: 'session_update', data: { sessionId: 's', update } });
  return {
    engine,
    bus,
    tell,
    // `more` is spread last, so a `_meta` in it replaces the one made from `parentToolCallId`.
    say: (text: string, parentToolCallId?: string, more: object = {}) =>
      tell({
        sessionUpdate: 'agent_message_chunk',
        content: { type: 'text', text },
        ...(parentToolCallId && { _meta: { parentToolCallId } }),
        ...more,
      }),
    use: (toolCallId: string, fields: object, parentToolCallId?: string) =>
      tell({
        sessionUpdate: 'tool_call_update',
        toolCallId,
        ...fields,
        ...(parentToolCallId && { _meta: { parentToolCallId } }),
      }),
    end: (data: object = {}) => bus.publish({ type: 'turn_complete', data }),
  };
}

/** Texts, names of calls with their state, and types of all else. */
function describe(events: readonly DaemonEventEnvelope[]): string[] {
  return events.map(({ type, data }) => {
    const update = readMember(data, 'update');
    const text = readText(readMember(update, 'content'), 'text');
    const call = readText(update, 'toolCallId');
    return text ?? (call ? `${call} ${readText(update, 'status')}` : type);
  });
}

test('words, calls and subagents in turn keep their order, and each message is one event', () => {
  const { engine, say, use, end } = openSession();
  for (let i = 0; i < 1_000; i++) say('a');
  use('c1', { status: 'pending', title: 'Agent' });
  say('x', 'c1');
  say('b');
  say('y', 'c1');
  // Told within `c1`, so the summary leaves it out. It also ends the message `xy`: `z` gets a slot
  // of its own.
  use('c2', { status: 'pending' }, 'c1');
  say('z', 'c1');
  // The main agent's newest slot is still the first `b`, since all that came between belongs to
  // `c1`. The finished turn therefore has `bb`, while the live journal keeps the two apart.
  say('b');
  // Merged into the slot where `c1` began, so the completed call stays second in the turn. A null
  // title counts as not told, and `Agent` survives.
  use('c1', { status: 'completed', title: null });
  say('c');
  const live = describe(engine.snapshot().liveJournal);
  expect(live[0]).toBe('a'.repeat(1_000));
  expect(describe(engine.snapshot('summary').liveJournal)).not.toContain('c2 pending');
  end();
  const { compactedTurns, liveJournal, lastEventId } = engine.snapshot();
  expect(liveJournal).toEqual([]);
  expect(describe(compactedTurns)).toEqual([
    'a'.repeat(1_000),
    'c1 completed',
    'xy',
    'bb',
    'c2 pending',
    'z',
    'c',
    'turn_complete',
  ]);
  expect(lastEventId).toBe(compactedTurns.at(-1)?.id);
  expect(readMember(readMember(compactedTurns[1]?.data, 'update'), 'title')).toBe('Agent');
});

test('the end of a prompt that never ran ends no other turn', () => {
  const { engine, say, end } = openSession();
  say('one ');
  // Becomes an ordinary event of the running turn, between the two texts.
  end({ neverRan: true });
  say('two');
  expect(engine.snapshot().compactedTurns).toEqual([]);
  end();
  expect(describe(engine.snapshot().compactedTurns)).toContain('two');
});

test('pieces of unknown shape, of other segments and marked messages stay apart', () => {
  const { engine, say } = openSession();
  const inSegment = (segmentId: string) => ({
    messageId: segmentId,
    _meta: { tarnTranscript: { segmentId } },
  });
  say('a', undefined, inSegment('s1'));
  say('b', undefined, inSegment('s1'));
  say('c', undefined, inSegment('s2'));
  say('!', undefined, { _meta: { tarnDiscreteMessage: true } });
  // A member that isn't known keeps this from being a chunk, so `e` can't be joined to it either.
  say('d', undefined, { novelty: 1 });
  say('e');
  say('f');
  expect(describe(engine.snapshot().liveJournal)).toEqual(['ab', 'c', '!', 'd', 'ef']);
});

test('old turns make room, and a client learns from where it can page back', () => {
  const { engine, bus, say, end } = openSession({ maxReplayBytes: 3_000 });
  for (let turn = 1; turn <= 10; turn++) {
    say(`${turn}`.repeat(500));
    end({ _meta: { 'tarn.session.recordId': `r${turn}` } });
  }
  const [marker, ...rest] = engine.snapshot().compactedTurns;
  // Ten turns of two events make 20. If 6 remain, 14 were dropped and the oldest turn kept is 11 -
  // 6 / 2 = 8.
  expect(marker).toMatchObject({
    type: 'history_truncated',
    data: {
      retainedEvents: rest.length,
      truncatedEvents: 20 - rest.length,
      // Of the first turn that is still there.
      recordId: `r${11 - rest.length / 2}`,
    },
  });
  const record = (id?: string) => ({
    type: 'session_update',
    data: { update: { sessionUpdate: 'x', _meta: id ? { 'tarn.session.recordId': id } : {} } },
  });
  // Seeding empties the window first, so these four small events come back without a marker.
  bus.seedReplayEvents([record('A'), record('A'), record(), record('B')]);
  expect(engine.snapshot().compactedTurns).toHaveLength(4);
  expect(engine.snapshot().lastEventId).toBe(24);
});

test('a long turn takes more memory as long as the daemon has some, then its beginning goes', () => {
  // The entry count is what binds here. The fifth event doubles the bytes to 200,000, which uses
  // up the pool, and the entries rise in step from 4 to 8.
  const baseline = { maxEvents: 4, maxBytes: 100_000 };
  const growth = createJournalGrowthPolicy({ poolBytes: 100_000, hardCapBytes: 400_000, baseline });
  const first = openSession({ growth });
  const second = openSession({ growth });
  const fill = ({ use }: typeof first) => {
    for (let i = 0; i < 10; i++) use(`c${i}`, { status: 'pending' });
  };
  fill(first);
  fill(second);
  expect(first.engine.snapshot().liveJournal).toHaveLength(8 + 1);
  // The first session holds the whole pool, so this one stays at 4 entries and the marker.
  expect(second.engine.snapshot().liveJournal).toHaveLength(4 + 1);
  // The end of a turn puts the limits back to the baseline, which frees the pool for the second
  // session.
  first.end();
  second.end();
  fill(second);
  expect(second.engine.snapshot().liveJournal[0]).toMatchObject({
    data: { scope: 'live_journal', truncatedEvents: 2, retainedEvents: 8, maxEvents: 8 },
  });
});
