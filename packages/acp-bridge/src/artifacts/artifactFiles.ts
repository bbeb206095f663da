/** Looks at the files of a workspace that are artifacts of a session. */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import {
  type ArtifactMetadata,
  WORKSPACE_CONTENT_MTIME_MS_METADATA_KEY,
  WORKSPACE_CONTENT_SHA256_METADATA_KEY,
  WORKSPACE_CONTENT_SIZE_BYTES_METADATA_KEY,
} from '@tarn-code/core/sessions/artifactRecords/payloads';
import { resolveWorkspaceArtifactLocator } from '@tarn-code/core/tools/artifact/workspaceLocator';
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';
import type { FileObservation } from './artifactRecords.ts';

export type FileInspection =
  /** `workspacePath`: the one name that the file has, whatever links lead to it. */
  | { status: 'available'; workspacePath: string; observed: FileObservation }
  | { status: 'missing'; isUnreadable: boolean }
  | { status: 'outside' };

/** A file that looks as it did is not read again. */
export async function inspectWorkspaceFile(
  workspaceCwd: string,
  path: string,
  last?: FileObservation,
): Promise<FileInspection> {
  const located = await resolveWorkspaceArtifactLocator(path, { getTargetDir: () => workspaceCwd });
  if (!located.ok) {
    const isThere = located.type !== ToolErrorType.FILE_NOT_FOUND;
    if (isThere && located.type !== ToolErrorType.PERMISSION_DENIED) return { status: 'outside' };
    return { status: 'missing', isUnreadable: isThere };
  }
  const { workspacePath, resolvedPath } = located;
  try {
    const { size: sizeBytes, mtimeMs, ...status } = await stat(resolvedPath);
    const isSame = last?.sizeBytes === sizeBytes && last.mtimeMs === mtimeMs;
    const isHashed = !isSame && sizeBytes <= MAX_HASHED_BYTES && (status.mode & 0o170000) === FILE;
    const sha256 = isHashed ? await hashFile(resolvedPath) : isSame ? last.sha256 : undefined;
    const observed = { sizeBytes, mtimeMs, ...(sha256 !== undefined && { sha256 }) };
    return { status: 'available', workspacePath, observed };
  } catch {
    return { status: 'missing', isUnreadable: true };
  }
}

/** For the record: the file as it was when it became an artifact. */
export function describeContent({ sha256, mtimeMs, sizeBytes }: FileObservation): ArtifactMetadata {
  return {
    ...(sha256 !== undefined && { [WORKSPACE_CONTENT_SHA256_METADATA_KEY]: sha256 }),
    [WORKSPACE_CONTENT_MTIME_MS_METADATA_KEY]: mtimeMs,
    [WORKSPACE_CONTENT_SIZE_BYTES_METADATA_KEY]: sizeBytes,
  };
}

/** Without a hash the size alone decides: a file that was copied has another time. */
export function isWorkspaceContentChanged(
  metadata: ArtifactMetadata | undefined,
  { sizeBytes, sha256 }: FileObservation,
): boolean {
  const recordedSize = metadata?.[WORKSPACE_CONTENT_SIZE_BYTES_METADATA_KEY];
  const recordedHash = metadata?.[WORKSPACE_CONTENT_SHA256_METADATA_KEY];
  if (typeof recordedSize === 'number' && recordedSize !== sizeBytes) return true;
  return typeof recordedHash === 'string' && sha256 !== undefined && recordedHash !== sha256;
}

async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

const FILE = 0o100000;
const MAX_HASHED_BYTES = 64 * 1024 * 1024;
