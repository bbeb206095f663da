/*
 * Written sessions go through `mendRecordLinks` and then `prepareTranscriptRecords`, so each row
 * checks the order in which a session is read back as well as the links themselves. A row holds
 * the session in file order, the ids expected back, the number of records placed by file order and
 * the number of gaps.
 */
import { expect, test } from 'vitest';
import type { ChatRecord, RecordType } from '../records/chatRecord.ts';
import { mendRecordLinks } from './brokenLinks.ts';
import { prepareTranscriptRecords } from './transcriptChain.ts';

const TYPES: Record<string, RecordType> = {
  u: 'user',
  a: 'assistant',
  r: 'tool_result',
  s: 'system',
};

/** `u1>a0` is a prompt that names `a0` as the record before it. */
function toRecord(text: string): ChatRecord {
  const [uuid = '', parent = ''] = text.split('>');
  const type = TYPES[uuid.charAt(0)] ?? 'system';
  const base = { sessionId: 's', timestamp: '', cwd: '/', version: '1' };
  // A bare `u1` has an empty parent, which becomes null: it names no record.
  return { uuid, parentUuid: parent || null, type, ...base };
}

test.each([
  ['a whole session', 'u1 a1>u1 s1>a1 u2>a1 a2>u2', 'u1 a1 u2 a2', 0, 0],
  ['a session that was rewound', 'u1 a1>u1 u2>a1 a2>u2 s1>a1 u3>s1 a3>u3', 'u1 a1 s1 u3 a3', 0, 0],
  ['all name the first', 'u1 a1>u1 u2>u1 a2>u1 s1>u1', 'u1 a1 u2 a2 s1', 3, 0],
  ['all name one that is gone', 'u1>x a1>x u2>x s1>x', 'u1 a1 u2 s1', 3, 1],
  ['none names any', 'u1 a1 u2 a2', 'u1 a1 u2 a2', 3, 0],
  ['a record is gone', 'u1 a1>u1 r1>a2 a3>r1', 'u1 a1 r1 a3', 0, 1],
  ['a circle', 'u1>a1 a1>u1 u2>a1', 'u1 a1 u2', 0, 1],
])('%s', (_name, written, read, misplacedCount, gapCount) => {
  const mended = mendRecordLinks(written.split(' ').map(toRecord));
  const { records } = prepareTranscriptRecords(mended.records);
  expect(records.map(({ uuid }) => uuid).join(' ')).toBe(read);
  // In 'all name the first', `a2>u1` is an answer beside `a1`, so file order counts, and `u2`,
  // `a2` and `s1` move: 3.
  expect(mended.misplacedCount).toBe(misplacedCount);
  expect(mended.gaps).toHaveLength(gapCount);
});
