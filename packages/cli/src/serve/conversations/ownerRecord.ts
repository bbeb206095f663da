import { randomBytes } from 'node:crypto';
import { readFile, rm, stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { findOwner } from '@tarn-code/core/utils/process/processOwner';
import { ConversationRuntimeOwnershipError } from './conversationRuntimeErrors.ts';

/** Of all daemons of a user, one serves the conversations: two would delete and write side by side. */
export interface OwnerRecord {
  version: 1;
  pid: number;
  instanceNonce: string;
}

/** Gives what ends the ownership. */
export async function claimConversations(folder: string): Promise<() => Promise<void>> {
  const path = join(folder, 'owner.json');
  const instanceNonce = randomBytes(16).toString('hex');
  await withFileLock(path, async () => {
    const owner = await readOwner(path);
    if (owner && owner.pid !== process.pid && findOwner(owner) === 'running') {
      throw new ConversationRuntimeOwnershipError(
        undefined,
        `Conversations are served by another daemon of yours, process ${owner.pid}. Use that one, or end it.`,
      );
    }
    const record: OwnerRecord = { version: 1, pid: process.pid, instanceNonce };
    await atomicWriteJSON(path, record, { mode: 0o600, forceMode: true });
  });
  return () =>
    withFileLock(path, async () => {
      const owner = await readOwner(path);
      if (owner?.instanceNonce === instanceNonce) await rm(path, { force: true });
    });
}

/** Nothing when the record is damaged, or from before the last start of the machine. */
async function readOwner(path: string): Promise<OwnerRecord | undefined> {
  try {
    const { mtimeMs } = await stat(path);
    // The number may belong to any program by now.
    if (mtimeMs < Date.now() - uptime() * 1_000) return undefined;
    return parseOwnerRecord(parseJson(await readFile(path, 'utf8')));
  } catch {
    return undefined;
  }
}

function parseOwnerRecord(given: unknown): OwnerRecord | undefined {
  const [version, pid, instanceNonce] = ['version', 'pid', 'instanceNonce'].map(name =>
    readMember(given, name),
  );
  const isPid = typeof pid === 'number' && Number.isSafeInteger(pid) && pid > 0;
  const isNonce = typeof instanceNonce === 'string' && NONCE_PATTERN.test(instanceNonce);
  return version === 1 && isPid && isNonce ? { version, pid, instanceNonce } : undefined;
}

const NONCE_PATTERN = /^[\da-f]{32}$/;
