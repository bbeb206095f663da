/*
 * Checks how a conversation is found in a transcript and how the lines of one record become one,
 * both through prepareTranscriptRecords. Each row of the table gives raw records, an optional leaf
 * and the expected walk, compared by uuid alone, so it proves choice and order but no content. The
 * second test looks at the content that joining yields.
 */
import { expect, test } from 'vitest';
import type { ChatRecord } from '../records/chatRecord.ts';
import { prepareTranscriptRecords } from './transcriptChain.ts';

function record(
  uuid: string,
  parentUuid: string | null,
  more: Partial<ChatRecord> = {},
): ChatRecord {
  // The uuid doubles as timestamp: validation wants a string there and in sessionId, or the record
  // is dropped before the walk.
  const base = { sessionId: 's', timestamp: uuid, cwd: '/', version: '1' };
  return { uuid, parentUuid, type: 'user', ...base, ...more };
}

const ROOT = record('a', null);

test.each<[string, unknown[], string | undefined, object]>([
  ['nothing', [], undefined, { uuids: [] }],
  [
    'the newest branch',
    [ROOT, record('b', 'a'), record('c', 'a')],
    undefined,
    { uuids: ['a', 'c'] },
  ],
  ['the branch asked for', [ROOT, record('b', 'a'), record('c', 'a')], 'b', { uuids: ['a', 'b'] }],
  ['no other one for an unknown leaf', [ROOT], 'x', { uuids: [] }],
  [
    'a missing parent ends the way back',
    [ROOT, record('b', 'x'), record('c', 'b')],
    undefined,
    { uuids: ['b', 'c'], gaps: [{ childUuid: 'b', missingParentUuid: 'x' }] },
  ],
  ['a circle', [record('a', 'b'), record('b', 'a')], 'a', { uuids: ['b', 'a'], cycleUuid: 'a' }],
  [
    'titles belong to the way, artifacts do not',
    [
      ROOT,
      record('t', 'a', { type: 'system', subtype: 'custom_title' }),
      record('b', 't'),
      record('c', 'b', { type: 'system', subtype: 'session_artifact_event' }),
    ],
    undefined,
    { uuids: ['a', 't', 'b'] },
  ],
  [
    'what is no record',
    [ROOT, null, 7, { uuid: 'x' }, { ...ROOT, uuid: 'y', message: 'text' }],
    undefined,
    { uuids: ['a'] },
  ],
])('finds the conversation: %s', (_name, records, leaf, expected) => {
  const { records: found, ...walk } = prepareTranscriptRecords(records, leaf);
  // An empty gaps list is the default, so a row names gaps only where it expects one, and an
  // unexpected cycleUuid fails the row.
  expect({ uuids: found.map(it => it.uuid), ...walk }).toEqual({ gaps: [], ...expected });
});

test('joins the lines of one record', () => {
  const say = (text: string, more: Partial<ChatRecord>) =>
    record('b', 'a', { type: 'assistant', message: { role: 'model', parts: [{ text }] }, ...more });
  const { records } = prepareTranscriptRecords([
    ROOT,
    say('1', { timestamp: '2', model: 'first', usageMetadata: { totalTokenCount: 1 } }),
    say('2', { timestamp: '9', model: 'second' }),
    say('3', { timestamp: '5', usageMetadata: { totalTokenCount: 3 } }),
  ]);
  // Timestamps compare as strings and the greatest stays, '9' here, although '5' was written
  // later. The first model wins, but the last usage.
  expect(records[1]).toMatchObject({
    message: { role: 'model', parts: [{ text: '1' }, { text: '2' }, { text: '3' }] },
    timestamp: '9',
    model: 'first',
    usageMetadata: { totalTokenCount: 3 },
  });
});
