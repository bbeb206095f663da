/** How bytes get under a name: all of them or none, and never over what the caller has not seen. */
import { lstat, open, rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { createContentHash, hashContent } from '@tarn-code/acp-bridge/files/contentHash';
import { chunksFromHandle } from '@tarn-code/core/files/content/largeTextReader';
import { putIntoFile } from '@tarn-code/core/files/fileSystemService';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { getTemporaryPath } from '@tarn-code/core/utils/files/atomicWrite';
import { openNoFollow } from '@tarn-code/core/utils/files/fileIdentity';
import { installExclusively } from '@tarn-code/core/utils/files/fileLock';
import { FsError } from './fsError.ts';
import { assertRegularFile } from './textReads.ts';

export interface PublishedFile {
  sizeBytes: number;
  hash: string;
}

export interface PublishOptions {
  /** Permission bits of a new file; those that the user's programs give, if missing. */
  mode: number | undefined;
  /** Asked again at the last moment. Throws when nothing may be written any more. */
  assertOpen: () => void;
}

/** Fails when something has the name already, also when it has come there just now. */
export async function publishNewFile(
  target: string,
  bytes: Uint8Array,
  { mode, assertOpen }: PublishOptions,
): Promise<PublishedFile> {
  await assertCreateTargetAbsent(target);
  const temporary = getTemporaryPath(target);
  const hash = createContentHash();
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      // Piece by piece: the daemon has others to serve.
      for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
        const piece = bytes.subarray(start, start + PIECE_BYTES);
        hash.update(piece);
        await file.writeFile(piece);
      }
      // Not all file systems can; the bytes are there, whether or not a power cut would spare them.
      await file.sync().catch(() => {});
    } finally {
      await file.close();
    }
    assertOpen();
    if (!(await installExclusively(temporary, target))) throw createExistsError(target);
  } finally {
    await rm(temporary, { force: true });
  }
  return { sizeBytes: bytes.length, hash: hash.finish() };
}

const PIECE_BYTES = 1024 * 1024;

/** A file that is there keeps its mode, its owner and its other names. */
export async function publishReplacement(
  target: string,
  bytes: Uint8Array,
  /** What has to be there until the end; anything, if missing. */
  expectedHash: string | undefined,
  { mode, assertOpen }: PublishOptions,
): Promise<PublishedFile> {
  await putIntoFile(target, bytes, {
    noFollow: true,
    ...(mode !== undefined && { mode }),
    async assertCanCommit() {
      if (expectedHash !== undefined) assertHash(expectedHash, await hashIfPresent(target));
      assertOpen();
    },
  });
  return { sizeBytes: bytes.length, hash: hashContent(bytes) };
}

export function assertHash(expected: string, found: string | undefined): void {
  if (found === undefined || found === expected) return;
  throw new FsError('hash_mismatch', `expected ${expected || 'no file'}, found ${found}`, {
    hint: 're-read the file and retry with the latest hash',
  });
}

async function hashIfPresent(path: string): Promise<string | undefined> {
  const file = await openNoFollow(path).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  });
  if (!file) return undefined;
  try {
    const status = await file.stat({ bigint: true });
    assertRegularFile(status, basename(path));
    const hash = createContentHash();
    for await (const chunk of chunksFromHandle(file, 0, Number(status.size))) hash.update(chunk);
    return hash.finish();
  } finally {
    await file.close();
  }
}

async function assertCreateTargetAbsent(target: string): Promise<void> {
  const status = await lstat(target).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  });
  if (status?.isSymbolicLink()) {
    const message = `path is a symlink and cannot be created over: ${basename(target)}`;
    throw new FsError('symlink_escape', message, {
      hint: 'remove the symlink or resolve the target explicitly',
    });
  }
  if (status) throw createExistsError(target);
}

function createExistsError(target: string): FsError {
  return new FsError('file_already_exists', `file already exists: ${basename(target)}`, {
    hint: 'read it, and replace it with the hash of what you have read',
  });
}
