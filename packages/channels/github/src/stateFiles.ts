/** What the channel keeps on the disk, for its user alone. */
import { createHash } from 'node:crypto';
import { chmodSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';

export function channelFilePath(folder: string, channelName: string, suffix: string): string {
  // Different names can be encoded alike: "a b" and "a/b" both give "a_b". The hash of the
  // unchanged name keeps their files apart.
  const hash = createHash('sha256').update(channelName).digest('hex').slice(0, 16);
  return join(folder, `${encodeFileName(channelName)}-${hash}-${suffix}`);
}

export function encodeFileName(channelName: string): string {
  return channelName.replace(/[^a-z\d_-]/giu, '_').slice(0, 200);
}

export function openStateFolder(path: string): void {
  const folder = dirname(path);
  // The mode counts only for folders created here, and the umask can narrow it. The `chmodSync`
  // below also covers a folder that was there before.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
}

/** Without records there is no file. */
export function writeRecords(path: string, records: readonly unknown[]): void {
  if (records.length === 0) {
    // With `force`, a file that is already absent is no error.
    rmSync(path, { force: true });
    return;
  }
  openStateFolder(path);
  atomicWriteFileSync(path, `${JSON.stringify(records)}\n`, { mode: 0o600, forceMode: true });
}
