/*
 * Plays a killed process by dropping one service and starting another over the same folder. The
 * later service sees only the backup folder on disk and the snapshots in `transcript`. Since the
 * recorder keeps additions out of `transcript`, the backup of an edited file can reach it only
 * through the note in `added.jsonl`. The snapshots are read when a process starts, so a test has
 * to alter `transcript` before that.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getBackupFolder } from './backups.ts';
import { createFileHistoryService, type RewindableSession } from './createFileHistory.ts';
import type { FileHistoryService } from './fileHistoryService.ts';
import type { FileHistorySnapshot } from './snapshots.ts';

let folder: string;
/** What the transcript of a killed session holds: no addition has reached it. */
let transcript: FileHistorySnapshot[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'added-'));
  vi.stubEnv('TARN_HOME', join(folder, 'home'));
  transcript = [];
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test('changes of a killed process can be undone, also behind a torn note', async () => {
  const killed = startProcess();
  await killed.makeSnapshot('p1');
  await change(killed, 'a.txt');
  // The torn line has no line feed at its end. The next note brings its own in front, so the
  // fragment spoils no line but itself, and b.txt is still found.
  appendFileSync(join(getBackupFolder('session'), 'added.jsonl'), '\n{"promptId":"p1","ti');
  await change(killed, 'b.txt');

  const later = startProcess();
  expect((await later.rewind('p1')).filesChanged).toEqual([at('a.txt'), at('b.txt')]);
  expect(readFileSync(at('b.txt'), 'utf8')).toBe('before');
});

test('a later prompt with the same id gets nothing of an earlier one', async () => {
  const killed = startProcess();
  await killed.makeSnapshot('p1');
  await change(killed, 'a.txt');
  // Notes are matched by prompt id and time together. With the time moved to 0 the id still fits
  // but the key does not, so the backup of a.txt is not merged in.
  transcript = transcript.map(it => ({ ...it, timestamp: new Date(0) }));
  expect((await startProcess().rewind('p1')).filesChanged).toEqual([]);
});

test('what can not be noted is in the transcript before the file is changed', async () => {
  const flush = vi.fn(async () => {});
  const history = startProcess(flush);
  await history.makeSnapshot('p1');
  // No folder can be made there.
  writeFileSync(join(folder, 'home'), '');
  await history.trackEdit(at('new.txt'));
  expect(flush).toHaveBeenCalledOnce();
});

function startProcess(flush = async () => {}): FileHistoryService {
  const recorder = {
    recordFileHistorySnapshot(snapshot: FileHistorySnapshot) {
      // Cloned, so that later changes to the snapshot can't reach what was already recorded.
      if (!snapshot.isAddition) transcript.push(structuredClone(snapshot));
    },
    flush,
    timesRewound: 0,
  };
  const session: RewindableSession = {
    fileHistoryService: undefined,
    warnings: [],
    getSessionId: () => 'session',
    getFileCheckpointingEnabled: () => true,
    getTargetDir: () => folder,
    getStorage: () => ({ getProjectRoot: () => folder }),
    getChatRecordingService: () => recorder,
    getResumedSessionData: () => ({ fileHistorySnapshots: transcript }),
  };
  // Has to be set before the first snapshot: the recording callback ignores a service that is not
  // the session's current one.
  session.fileHistoryService = createFileHistoryService(session);
  return session.fileHistoryService;
}

async function change(history: FileHistoryService, name: string): Promise<void> {
  writeFileSync(at(name), 'before');
  await history.trackEdit(at(name));
  writeFileSync(at(name), 'after');
}

function at(name: string): string {
  return join(folder, name);
}
