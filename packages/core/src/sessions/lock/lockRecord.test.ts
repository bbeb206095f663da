/*
 * Checks which parsed values count as lock records, and when the owner named in one is judged live
 * or stale. One valid record is built from the running test process, and nearly all cases change a
 * few of its members, so each case fails or passes for the change alone. The liveness tests use
 * real processes and run only on Linux, where boot, namespace and zombies can be read.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { readPidNamespaceId } from '../../utils/process/processIdentity.ts';
import { type ActiveLockRecord, isLockRecord } from './lockRecord.ts';
import { lockStateForRecord, readProcessStartIdentity } from './ownerLiveness.ts';

const proof = { relative_path: 'a/b.jsonl', exists: true, byte_length: 3, sha256: 'a'.repeat(64) };
const own: ActiveLockRecord = {
  schema_version: 2,
  state: 'active',
  owner_id: 'owner',
  process_kind: 'interactive',
  session_id: 'session',
  tarn_version: null,
  hostname: hostname(),
  pid: process.pid,
  pid_namespace_id: readPidNamespaceId() ?? undefined,
  process_start_identity: await readProcessStartIdentity(process.pid),
  acquired_at: '2026-01-02T03:04:05Z',
};
const sealed = { ...own, state: 'sealed', sealed_at: own.acquired_at, transcript: proof };

// Some cases sit just past a limit: a process id must be at least 1, a digest has lower-case hex
// digits only, and a transcript that doesn't exist must have 0 bytes, where the proof says 3.
test.each<[string, boolean, unknown]>([
  ['active', true, own],
  ['sealed', true, sealed],
  ['legacy', true, { ...own, schema_version: 1, state: undefined }],
  ['no version of the program', false, { ...own, tarn_version: undefined }],
  ['legacy with a state', false, { ...own, schema_version: 1 }],
  ['sealed without a proof', false, { ...sealed, transcript: undefined }],
  ['sealed at no time', false, { ...sealed, sealed_at: 'once' }],
  ['bytes of a missing file', false, { ...sealed, transcript: { ...proof, exists: false } }],
  ['another digest', false, { ...sealed, transcript: { ...proof, sha256: 'A'.repeat(64) } }],
  ['a later version', false, { ...own, schema_version: 3 }],
  ['process 0', false, { ...own, pid: 0 }],
  ['an unknown kind', false, { ...own, process_kind: 'robot' }],
  ['a list', false, [own]],
])('%s: %s', (_, isValid, record) => {
  // As it comes from the file, where an undefined member is a missing one.
  expect(isLockRecord(JSON.parse(JSON.stringify(record)))).toBe(isValid);
});

/**
 * `spawnSync` returns after the child has ended and been collected, so its process id is free
 * again.
 */
const { pid: deadPid } = spawnSync(process.execPath, ['-e', '']);
/**
 * Only the last number changes. The boot id still matches, so the owner is looked up here, and the
 * differing identity makes it stale although the process id is in use.
 */
const otherStart = own.process_start_identity?.replace(/\d+$/, '1');
/**
 * Replaces what stands between the first and the last colon, so `getBootId` returns '0-0'. The
 * owner then isn't one of this boot, and its dead process id proves nothing.
 */
const otherBoot = own.process_start_identity?.replace(/:.*:/, ':0-0:');

test.runIf(process.platform === 'linux').each<[string, string, Partial<ActiveLockRecord>]>([
  ['runs', 'live', {}],
  ['is dead', 'stale', { pid: deadPid }],
  ['had the same process id earlier', 'stale', { process_start_identity: otherStart }],
  ['ran on another host', 'live', { pid: deadPid, hostname: 'elsewhere' }],
  ['ran before a restart', 'live', { pid: deadPid, process_start_identity: otherBoot }],
  ['ran in another container', 'live', { pid: deadPid, pid_namespace_id: 1 }],
  ['ran who knows where', 'live', { pid: deadPid, pid_namespace_id: undefined }],
])('an owner that %s is %s', async (_, state, changes) => {
  const record = { ...own, ...changes };
  expect(await lockStateForRecord(record, 'text')).toEqual({ state, record, text: 'text' });
});

test.runIf(process.platform === 'linux')('nobody waits for a zombie', async () => {
  // The shell prints the id of its background child and then turns into a `sleep`, which never
  // collects children. The killed child therefore stays a zombie.
  const parent = spawn('sh', ['-c', 'sleep 30 & echo $!; exec sleep 30']);
  try {
    const [output] = await once(parent.stdout, 'data');
    const pid = Number(output);
    const record = { ...own, pid, process_start_identity: await readProcessStartIdentity(pid) };
    // From now on the parent is no shell, which would collect its child.
    await expect.poll(() => readFileSync(`/proc/${parent.pid}/comm`, 'utf8')).toBe('sleep\n');
    process.kill(pid);
    await expect.poll(async () => (await lockStateForRecord(record, '')).state).toBe('stale');
    // Signal 0 only asks whether the process id exists, and throws if not. It proves that the
    // record became stale because of the zombie check, not because the process had vanished.
    process.kill(pid, 0);
  } finally {
    parent.kill();
  }
});
