/** The files that a conversation was about, as they are now. */
import { stat } from 'node:fs/promises';
import type { FileStatus } from '../../files/fileReadCache.ts';
import type { WorkspaceContext } from '../../files/workspaceContext.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { readRegularFile } from '../../utils/files/regularFile.ts';
import type { Content } from '../content/contentTypes.ts';
import { FILE_PATH_TOOLS } from './toolResultClearing.ts';

export function collectFailedCallIds(history: readonly Content[]): Set<string> {
  const failed = history
    .flatMap(({ parts = [] }) => parts)
    .flatMap(({ functionResponse: it }) => (it?.id && 'error' in it.response ? it.id : []));
  return new Set(failed);
}

/**
 * The files that calls have named, most recent first. One that a call has failed on is left out: the
 * model's idea of it was wrong, and it should look again.
 */
export function extractRecentFilePaths(history: readonly Content[], maxCount: number): string[] {
  if (maxCount <= 0) return [];
  const failedIds = collectFailedCallIds(history);
  const touched = new Set<string>();
  const failed = new Set<string>();
  for (const { role, parts = [] } of history.toReversed()) {
    if (role !== 'model') continue;
    for (const { functionCall } of parts.toReversed()) {
      const path = functionCall?.args?.['file_path'];
      if (!FILE_PATH_TOOLS.has(functionCall?.name ?? '')) continue;
      if (typeof path !== 'string' || !path) continue;
      (functionCall?.id && failedIds.has(functionCall.id) ? failed : touched).add(path);
    }
  }
  return [...touched].filter(path => !failed.has(path)).slice(0, maxCount);
}

/** Without a workspace, every file belongs to it. */
export function isInsideWorkspace(
  filePath: string,
  workspace?: Pick<WorkspaceContext, 'isPathWithinWorkspace'>,
): boolean {
  return workspace?.isPathWithinWorkspace(filePath) ?? true;
}

/**
 * - "missing": gone, unreadable, or no regular file
 * - "reference": too long to be shown
 */
export type FileRestoreDecision =
  | { kind: 'missing' | 'reference' | 'binary' }
  | {
      kind: 'embed';
      content: string;
      /** The file as it was when its text was read. */
      status: FileStatus;
    };

export async function readFileSizeAdaptive(
  filePath: string,
  tokenBudget: number,
  signal?: AbortSignal,
): Promise<FileRestoreDecision> {
  if (signal?.aborted) return { kind: 'missing' };
  const maxChars = tokenBudget * CHARS_PER_TOKEN;
  try {
    const status = await stat(filePath, { bigint: true });
    // A pipe would keep the whole session waiting.
    if (!status.isFile()) return { kind: 'missing' };
    if (Number(status.size) > maxChars * MAX_BYTES_PER_CHAR) return { kind: 'reference' };
    const bytes = readRegularFile(filePath, maxChars * MAX_BYTES_PER_CHAR);
    if (isBinary(bytes)) return { kind: 'binary' };
    const content = hideUsedKeys(bytes.toString('utf8'));
    return content.length > maxChars ? { kind: 'reference' } : { kind: 'embed', content, status };
  } catch {
    // Also when it was aborted: the conversation can do without the file.
    return { kind: 'missing' };
  }
}

const CHARS_PER_TOKEN = 4;
const MAX_BYTES_PER_CHAR = 4;
const BINARY_SAMPLE_BYTES = 8_192;
const MAX_UNPRINTABLE_SHARE = 0.1;

function isBinary(bytes: Buffer): boolean {
  const sample = bytes.subarray(0, BINARY_SAMPLE_BYTES);
  const unprintable = sample.filter(byte => !isPrintable(byte)).length;
  return sample.length > 0 && unprintable / sample.length > MAX_UNPRINTABLE_SHARE;
}

function isPrintable(byte: number): boolean {
  return (byte >= 32 && byte !== 127) || byte === 9 || byte === 10 || byte === 13;
}
