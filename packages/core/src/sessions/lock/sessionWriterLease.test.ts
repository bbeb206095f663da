/*
 * Runs leases against real files in a fresh folder for each test, and checks how a call ends and
 * which lock files remain. The usual path is to acquire a lease, change the transcript or the lock
 * behind its back, and compare the outcome that `kindOf` turns into a string. The paths are shared
 * variables set before each test, and the helpers read them only when called. Dead or foreign
 * owners are made by editing the JSON of a real lock.
 */
import { spawnSync } from 'node:child_process';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MAINTENANCE_SUFFIX } from './acquireLease.ts';
import { SessionWriterLease } from './sessionWriterLease.ts';
import { findSessionLock, unlockSession } from './unlockSession.ts';
import { SessionWriterError } from './writerErrors.ts';

/**
 * In lower case, because `getSessionLockPath` lowers the id and `lockPath` below is built without
 * doing so.
 */
const SESSION_ID = '3f2b8c1e-9d4a-4b6f-8e21-5a7c9d0b1e23';
let base: string;
let transcript: string;
let lockPath: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'lease-'));
  // Nobody creates these folders here, so a lease starts with a missing transcript and has to cope
  // with missing parents.
  transcript = join(base, 'projects', 'p', 'chats', `${SESSION_ID}.jsonl`);
  lockPath = join(base, 'session-locks', `${SESSION_ID}.lock`);
});

afterEach(() => rmSync(base, { recursive: true }));

const acquire = (transcriptPath = transcript) =>
  SessionWriterLease.acquire({ runtimeBaseDir: base, sessionId: SESSION_ID, transcriptPath });
const readLines = () => readFileSync(transcript, 'utf8').split('\n');
const listLocks = () => readdirSync(join(base, 'session-locks'));

/**
 * An error of another class becomes its own text, so an unexpected failure shows its message in
 * the comparison instead of passing for a known kind.
 */
async function kindOf(work: Promise<unknown>): Promise<string> {
  try {
    await work;
    return 'done';
  } catch (error) {
    return error instanceof SessionWriterError ? error.errorKind : String(error);
  }
}

test('one writer at a time, and nothing is left behind', async () => {
  const lease = await acquire();
  expect(await kindOf(acquire())).toBe('session_writer_conflict');
  // Another transcript path doesn't help: the lock's name comes from the session id alone.
  expect(await kindOf(acquire(transcript + MAINTENANCE_SUFFIX))).toBe('session_writer_conflict');
  // None of the appends waits for the one before, yet the file must hold them in the order of the
  // calls.
  await Promise.all([1, 2, 3].map(n => lease.appendJsonLine({ n })));
  await lease.assertOwnedAndUnchanged();
  lease.assertCleanupOwned();

  const release = lease.release();
  // The same promise, not just an equal result: a second call must not start a second removal.
  expect(lease.release()).toBe(release);
  await release;
  expect([lease.isReleased, lease.isReleaseDurabilityPending]).toEqual([true, false]);
  expect(() => lease.assertCleanupOwned()).toThrow('Write ownership');
  expect(await kindOf(lease.appendJsonLine({}))).toBe('session_writer_lost');
  expect(readLines()).toEqual(['{"n":1}', '{"n":2}', '{"n":3}', '']);
  expect(listLocks()).toEqual([]);
});

test('a torn line costs only itself', async () => {
  const first = await acquire();
  await first.appendJsonLine({ n: 1 });
  await first.appendJsonLine({ text: 'x'.repeat(30) });
  await first.release();
  // The file has 8 + 42 = 50 bytes. Cutting 20 leaves the first line and 22 bytes of the second:
  // `{"text":"` and 13 of the 30 letters, without a newline.
  truncateSync(transcript, readFileSync(transcript).length - 20);

  const pieces: Buffer[] = [];
  const second = await SessionWriterLease.acquire({
    runtimeBaseDir: base,
    sessionId: SESSION_ID,
    transcriptPath: transcript,
    transcriptSink: {
      // Drops what an earlier pass delivered, so that a reading that begins again doesn't count
      // twice.
      begin: () => pieces.splice(0),
      push: bytes => pieces.push(Buffer.from(bytes)),
    },
  });
  // Nothing has been appended yet, but the file already has one newline more than the sink
  // received. Acquiring the lease ended the torn line, so the next record starts on a line of its
  // own.
  expect(`${Buffer.concat(pieces)}\n`).toBe(readFileSync(transcript, 'utf8'));
  await second.appendJsonLine({ n: 2 });
  await second.release();
  expect(readLines()).toEqual(['{"n":1}', expect.stringMatching(/^{"text":"x+$/), '{"n":2}', '']);
});

test.each<[string, string, () => void]>([
  ['grew', 'session_transcript_changed', () => appendFileSync(transcript, '\n')],
  ['was deleted', 'session_transcript_changed', () => rmSync(transcript)],
  [
    'became a link to its copy',
    'session_transcript_changed',
    () => {
      // The bytes read through the link are the same, so comparing content alone would miss this
      // change.
      renameSync(transcript, `${transcript}.copy`);
      symlinkSync(`${transcript}.copy`, transcript);
    },
  ],
  ['got a new time', 'done', () => utimesSync(transcript, 1, 1)],
  [
    'has other bytes of the same length',
    'session_transcript_changed',
    () => writeFileSync(transcript, readFileSync(transcript, 'utf8').replace('1', '2')),
  ],
])('a transcript that %s: %s', async (_, kind, change) => {
  const lease = await acquire();
  await lease.appendJsonLine({ n: 1 });
  // The change comes after an append, so the lease already has a state of the file to compare
  // with. Swapping 1 for 2 keeps the length at 8 bytes, so the size can't give it away.
  change();
  expect(await kindOf(lease.assertOwnedAndUnchanged())).toBe(kind);
  expect(await kindOf(lease.appendJsonLine({ n: 3 }))).toBe(kind);
  // The session itself can be closed all the same.
  await lease.release();
});

test('a transcript that appears before the first record is somebody else’s', async () => {
  const lease = await acquire();
  mkdirSync(join(transcript, '..'), { recursive: true });
  // Even an empty file counts as a change, since the lease found none when it began.
  writeFileSync(transcript, '');
  expect(await kindOf(lease.appendJsonLine({}))).toBe('session_transcript_changed');
  // The first lease still holds the lock, so 'unavailable' instead of 'conflict' shows that a path
  // outside the base folder is refused before the lock matters.
  expect(await kindOf(acquire(join(base, '..', 'x.jsonl')))).toBe('session_writer_unavailable');
  await lease.release();
});

test('writes on where the session’s files were moved, if they are the same', async () => {
  const lease = await acquire();
  await lease.appendJsonLine({ n: 1 });
  const copy = join(base, 'copy.jsonl');
  // As long as the real transcript, but with another digit. The refusal must leave the lease
  // usable, as the same call succeeds below once the content matches.
  writeFileSync(copy, '{"n":9}\n');
  expect(await kindOf(lease.adoptMovedTranscript(copy))).toBe('session_transcript_changed');
  writeFileSync(copy, '{"n":1}\n');
  await lease.adoptMovedTranscript(copy);
  await lease.appendJsonLine({ n: 2 });

  // Replaces the old transcript, which still ends after the first record. Only the copy has the
  // second one.
  renameSync(copy, transcript);
  await lease.adoptMovedTranscript(transcript);
  await lease.appendJsonLine({ n: 3 });
  await lease.release();
  expect(readLines()).toEqual(['{"n":1}', '{"n":2}', '{"n":3}', '']);
});

test('after a hand-over only the same transcript is accepted, except for maintenance', async () => {
  const first = await acquire();
  await first.appendJsonLine({ n: 1 });
  const seal = first.sealForHandoff();
  // A release after a seal joins it. If it started a removal of its own, the proof for the next
  // writer would be gone.
  expect(first.release()).toBe(seal);
  await seal;
  expect(first.isReleased).toBe(true);
  expect(listLocks()).toEqual([`${SESSION_ID}.lock`]);

  const second = await acquire();
  await second.appendJsonLine({ n: 2 });
  await second.sealForHandoff();
  // Breaks the proof in the second seal. The refused writer leaves the seal in place, the
  // maintenance path gets past it, and its release removes it, so the last writer has no proof to
  // meet.
  appendFileSync(transcript, '{"n":3}\n');
  expect(await kindOf(acquire())).toBe('session_transcript_changed');
  await (await acquire(transcript + MAINTENANCE_SUFFIX)).release();
  await (await acquire()).release();
  expect(listLocks()).toEqual([]);
});

test('an owner whose lock is gone notices it, and does not touch the new one', async () => {
  const first = await acquire();
  const lock = readFileSync(lockPath, 'utf8');
  // Without the file the session looks free, so the second lease gets a lock of its own under the
  // same name. The first one can tell them apart only by the content.
  rmSync(lockPath);
  const second = await acquire();
  expect(await kindOf(first.appendJsonLine({}))).toBe('session_writer_lost');
  expect(() => first.assertCleanupOwned()).toThrow('Write ownership');
  expect(await kindOf(first.release())).toBe('session_writer_lost');
  await second.appendJsonLine({});
  await second.release();
  // Lost is lost, even if a back-up brings the lock again.
  writeFileSync(lockPath, lock);
  expect(await kindOf(first.release())).toBe('session_writer_lost');
});

test('a release that could not be done is tried again', async () => {
  const lease = await acquire();
  const folder = join(base, 'session-locks');
  const claim = `${lockPath}.claim`;
  // A claim that isn't the lease's own stops the release before the lock is touched. The failed
  // attempt isn't kept as the final answer: once the claim is gone, the next call tries afresh.
  writeFileSync(claim, 'somebody else’s');
  expect(await kindOf(lease.release())).toBe('session_writer_unavailable');
  expect(lease.isReleased).toBe(false);
  rmSync(claim);
  await lease.release();
  expect(readdirSync(folder)).toEqual([]);
});

test('what a dead owner left in the middle of a hand-over is in nobody’s way', async () => {
  const lease = await acquire();
  const { pid } = spawnSync(process.execPath, ['-e', '']);
  // Host, boot and namespace are copied from a live lock, so the owner can be looked up here and
  // is proven dead by its process id.
  const dead = JSON.stringify({
    ...JSON.parse(readFileSync(lockPath, 'utf8')),
    pid,
    owner_id: 'd',
  });
  await lease.release();
  // For the dead owner `d`, `acquireReclaimGuard` tries '.reclaim.d' first. The record in it is
  // also from `d`, so the next name is '.reclaim.d.d', which must be gone at the end.
  for (const name of ['', '.claim', '.released.d', '.reclaim.d'])
    writeFileSync(lockPath + name, dead);
  const next = await acquire();
  await next.sealForHandoff();
  // The guard only concerns the one dead owner, who never comes back.
  expect(listLocks()).toEqual([`${SESSION_ID}.lock`, `${SESSION_ID}.lock.reclaim.d`]);
});

// A malformed lock counts as abandoned after 10,000 ms, so 11,000 is just old enough and 0 may be
// a record still being written. Age doesn't help against a later schema version.
test.each([
  ['half a record, just written', '{"schema_version":2,', 0, 'session_writer_conflict'],
  ['half a record from before', '{"schema_version":2,', 11_000, 'done'],
  ['a record of a later version', '{"schema_version":3}', 11_000, 'session_writer_conflict'],
])('%s', async (_, text, age, kind) => {
  mkdirSync(join(base, 'session-locks'));
  writeFileSync(lockPath, text);
  // `utimesSync` takes seconds, not milliseconds.
  const time = (Date.now() - age) / 1000;
  utimesSync(lockPath, time, time);
  expect(await kindOf(acquire())).toBe(kind);
});

test('a person may free a session whose owner can’t be asked', async () => {
  const lease = await acquire();
  expect(await findSessionLock(base, SESSION_ID)).toMatchObject({ isOwnerRunning: true });
  // With another host name the process id can't be looked up here, so the lock counts as live for
  // ever and no writer may take it over.
  const foreign = { ...JSON.parse(readFileSync(lockPath, 'utf8')), hostname: 'elsewhere' };
  await lease.release();

  writeFileSync(lockPath, JSON.stringify(foreign));
  writeFileSync(`${lockPath}.claim`, JSON.stringify(foreign));
  expect(await kindOf(acquire())).toBe('session_writer_conflict');
  const found = await findSessionLock(base, SESSION_ID);
  // Not running means only that it wasn't seen running here; `place` tells why it couldn't be
  // asked.
  expect(found).toMatchObject({ isOwnerRunning: false, place: 'other-host' });

  // Between the question and the answer the owner came back.
  const renewed = JSON.stringify({ ...foreign, owner_id: 'renewed' });
  // Only the owner id differs from what was found. The unlock must notice that and leave the new
  // lock as it is, byte for byte.
  writeFileSync(lockPath, renewed);
  expect(await kindOf(unlockSession(found!))).toBe('session_writer_conflict');
  expect(readFileSync(lockPath, 'utf8')).toBe(renewed);

  // The earlier answer is out of date, so the question is asked again. The two entries match the
  // two files written above, the lock and its claim.
  const current = await findSessionLock(base, SESSION_ID);
  expect(await unlockSession(current!)).toHaveLength(2);
  expect(await findSessionLock(base, SESSION_ID)).toBeUndefined();
  await (await acquire()).release();
});
