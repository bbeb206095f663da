/*
 * Feeds hand-made transcript records to the accumulator and checks which snapshots survive, then
 * tests two guards from the neighbouring modules: the refusal of backup names and the search for
 * binary content. The snapshot tests share `record`, which builds one system record with a
 * snapshot for each prompt id and a single tracked file.
 */
import { expect, test } from 'vitest';
import { resolveBackupPath } from './backups.ts';
import { MAX_SNAPSHOTS, SessionFileHistoryAccumulator } from './snapshots.ts';
import { BINARY_SNIFF_BYTES, looksBinary } from './turnDiffs.ts';

test('a later record replaces an earlier one of its prompt, until that is too old', () => {
  const accumulator = new SessionFileHistoryAccumulator();
  accumulator.add({ type: 'user' });
  // Neither this record nor the one before yields a snapshot: one has another type, the other no
  // list in its payload.
  accumulator.add({ type: 'system', subtype: 'file_history_snapshot', systemPayload: {} });
  accumulator.add(record(['p0', 'p1'], 'early'));
  accumulator.add(record(['p0'], 'late'));
  // `finish` changes nothing, so more records can follow. The replaced p0 keeps its place before
  // p1, as a Map does not reorder a key that is set again.
  const half = accumulator.finish();
  expect(half?.map(it => [it.promptId, [...it.trackedFileBackups.keys()]])).toEqual([
    ['p0', ['late']],
    ['p1', ['early']],
  ]);
  // These 99 ids with p0 and p1 make 101, one above the limit, so p0 is given up.
  const others = Array.from({ length: MAX_SNAPSHOTS - 1 }, (_, index) => `q${index}`);
  accumulator.add(record(others, 'x'));
  // p0 has been seen but is no longer retained, so this record is ignored instead of coming back
  // as the newest.
  accumulator.add(record(['p0'], 'too late'));
  const ids = accumulator.finish()?.map(it => it.promptId);
  expect(ids).toEqual(['p1', ...others]);
  expect(new SessionFileHistoryAccumulator().finish()).toBeUndefined();
});

test('damaged records lose what is damaged', () => {
  const accumulator = new SessionFileHistoryAccumulator();
  // The date can't be parsed and the snapshot has no timestamp at all; both must read as the
  // epoch.
  const good = { backupFileName: null, version: 1, backupTime: 'yesterday' };
  const snapshots = [
    { promptId: 'p1', trackedFileBackups: { a: good, b: 'b', c: { version: 1 } } },
    7,
  ];
  accumulator.add({
    type: 'system',
    subtype: 'file_history_snapshot',
    systemPayload: { snapshots },
  });
  const epoch = new Date(0);
  expect(accumulator.finish()).toEqual([
    {
      promptId: 'p1',
      timestamp: epoch,
      trackedFileBackups: new Map([['a', { ...good, backupTime: epoch }]]),
    },
  ]);
});

test.each(['../x', '/etc/passwd', '', 'a/../../x'])('refuses the backup name %j', name => {
  expect(() => resolveBackupPath(name, 'session')).toThrow(
    `backupFileName escapes base directory: ${name}`,
  );
});

// With N for the sniff length, the third text has its NUL at index N: the start ends just before
// it and the end begins at N + 1, so it is missed.
test.each([
  ['', false],
  [`${'a'.repeat(3 * BINARY_SNIFF_BYTES)}\0`, true],
  [`${'a'.repeat(BINARY_SNIFF_BYTES)}\0${'a'.repeat(BINARY_SNIFF_BYTES)}`, false],
  [`a\0${'a'.repeat(3 * BINARY_SNIFF_BYTES)}`, true],
])('looks for binary content at both ends (%#)', (text, isBinary) => {
  expect(looksBinary(text)).toBe(isBinary);
});

function record(promptIds: string[], file: string): object {
  const timestamp = new Date().toISOString();
  const backup = { backupFileName: 'x', version: 1, backupTime: timestamp };
  const snapshots = promptIds.map(promptId => ({
    promptId,
    timestamp,
    trackedFileBackups: { [file]: backup },
  }));
  return { type: 'system', subtype: 'file_history_snapshot', systemPayload: { snapshots } };
}
