import type { BigIntStats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { toParts } from '../../engine/content/parts.ts';
import { readOpenFile, readPath } from './readForModel.ts';
import type { FileReadResult, ReaderConfig, ReadForModelOptions } from './readResult.ts';

/** A file that the caller has opened and checked. It is read through the handle, and stays open. */
export interface OpenedFile {
  path: string;
  handle: FileHandle;
}

export interface FileContentResult extends FileReadResult {
  /** The status of the very file that was read, taken before reading; missing when there is none. */
  stats?: BigIntStats;
}

/**
 * Reads any file for the model, and tells which state of it that was. Failures are part of the answer;
 * only a cancelled read throws.
 */
export async function readFileContent(
  file: string | OpenedFile,
  config: ReaderConfig,
  options: ReadForModelOptions = {},
): Promise<FileContentResult> {
  const isOpen = typeof file !== 'string';
  const filePath = isOpen ? file.path : file;
  const read = async (handle: FileHandle): Promise<FileContentResult> => {
    const stats = await handle.stat({ bigint: true });
    const source = { path: filePath, handle, size: Number(stats.size) };
    return { ...(await readOpenFile(source, config, options, isOpen)), stats };
  };
  return isOpen ? read(file.handle) : readPath(filePath, config, options, read);
}

/** Whether a later read may be answered with "unchanged": the history holds the whole text. */
export function isCacheableReadResult(result: FileReadResult): boolean {
  if (result.error !== undefined || result.isTruncated) return false;
  return toParts(result.llmContent).every(part => part.text !== undefined);
}
