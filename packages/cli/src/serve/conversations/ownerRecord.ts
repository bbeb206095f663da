/*
 * Takes a lease on the conversations folder and writes a record of the owner beside the lock. The
 * lock decides who serves; the record only lets a refused daemon name the process that does. A
 * claim takes the lease first and writes the record second. Release removes the record before it
 * gives up the lease, so it can't delete the record of the next owner.
 */
import { randomBytes } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';
import { FileLockError } from '@tarn-code/core/utils/files/fileLock';
import { acquireFolderLease } from '@tarn-code/core/utils/files/folderLease';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { ConversationRuntimeOwnershipError } from './conversationRuntimeErrors.ts';

/** Of all daemons of a user, one serves the conversations: two would delete and write side by side. */
export interface OwnerRecord {
  version: 1;
  pid: number;
  instanceNonce: string;
}

export interface ConversationOwnership {
  /** Another process may serve the conversations by now. */
  readonly isLost: boolean;
  release: () => Promise<void>;
}

export async function claimConversations(folder: string): Promise<ConversationOwnership> {
  const path = join(folder, 'owner.json');
  // Only a lock held by somebody else becomes the 503 error; other failures go on unchanged.
  const lease = await acquireFolderLease(folder, { lockPath: join(folder, 'owner.lock') }).catch(
    async error => {
      throw error instanceof FileLockError
        ? createServedElsewhereError(await readOwner(path))
        : error;
    },
  );
  const release = async () => {
    // After a lost lease the file may be another daemon's, so it stays.
    if (!lease.compromised) await rm(path, { force: true });
    lease.release();
  };
  try {
    const instanceNonce = randomBytes(16).toString('hex');
    const record: OwnerRecord = { version: 1, pid: process.pid, instanceNonce };
    await atomicWriteJSON(path, record, { mode: 0o600, forceMode: true });
  } catch (error) {
    // Without its record the claim has failed, and the lease must not outlive it.
    await release();
    throw error;
  }
  return {
    // A getter, so that callers see the lease as it is now and not as it was at the claim.
    get isLost() {
      return lease.compromised;
    },
    release,
  };
}

function createServedElsewhereError(owner: OwnerRecord | undefined) {
  const name = owner ? `, process ${owner.pid}` : '';
  return new ConversationRuntimeOwnershipError(
    undefined,
    `Conversations are served by another daemon of yours${name}. Use that one, or end it.`,
  );
}

/** Nothing when the record is damaged, or not written yet. */
async function readOwner(path: string): Promise<OwnerRecord | undefined> {
  try {
    return parseOwnerRecord(parseJson(await readFile(path, 'utf8')));
  } catch {
    return undefined;
  }
}

function parseOwnerRecord(given: unknown): OwnerRecord | undefined {
  if (!isRecord(given)) return undefined;
  const { version, pid, instanceNonce } = given;
  const isPid = typeof pid === 'number' && Number.isSafeInteger(pid) && pid > 0;
  const isNonce = typeof instanceNonce === 'string' && NONCE_PATTERN.test(instanceNonce);
  // Another version or a damaged member gives undefined, and the message then names no process.
  return version === 1 && isPid && isNonce ? { version, pid, instanceNonce } : undefined;
}

/**
 * The 16 random bytes of a claim, written as 32 hex digits.
 */
const NONCE_PATTERN = /^[\da-f]{32}$/;
