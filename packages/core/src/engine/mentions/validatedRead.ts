/**
 * Reads what a mention names. Between the check of a path and its reading another program may put another
 * file there, so what counts is the file that was checked.
 */
import type { BigIntStats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import type { Config } from '../../config/config.ts';
import {
  type FileContentResult,
  isCacheableReadResult,
  readFileContent,
} from '../../files/content/readFileContent.ts';
import { getFolderStructure } from '../../files/folderStructure.ts';
import {
  fileStatsMatchValidatedIdentity,
  openNoFollow,
  statsMatchValidatedIdentity,
  type ValidatedFileIdentity,
} from '../../utils/files/fileIdentity.ts';
import type { Part } from '../content/contentTypes.ts';

export interface FileReadInfo {
  /** As it is shown. */
  filePath: string;
  content: string;
  isDirectory: boolean;
  /**
   * In this module only createFileReadErrorResult sets it; content then holds the same message
   * within a sentence.
   */
  error?: string;
}

export interface MentionReadResult {
  /** What goes into the prompt. */
  contentParts: Part[];
  info: FileReadInfo;
  /** What the user has to know. */
  notice?: string;
}

/** Nothing when the path leads to another file by now. */
export async function readValidatedTextFileContent(
  config: Config,
  filePath: string,
  expected: ValidatedFileIdentity,
  preserveUnsupportedImage = false,
  signal?: AbortSignal,
  displayPath: string = filePath,
): Promise<FileContentResult | undefined> {
  // The check and the read share this one handle, so replacing the file at the path after the open
  // doesn't change which file is read. A failure to open is thrown to the caller, as it happens
  // before the try.
  const handle = await openNoFollow(filePath);
  try {
    const stats = await handle.stat({ bigint: true });
    if (!stats.isFile() || !fileStatsMatchValidatedIdentity(stats, expected)) return undefined;
    // The await is needed: without it, finally would close the handle while the read is still
    // going on. An empty file has the size 0n, for which maxScanBytes becomes 1.
    return await readFileContent({ path: filePath, handle }, config, {
      displayPath,
      preserveUnsupportedImage,
      maxScanBytes: Math.max(1, Number(stats.size)),
      largePdfBehavior: 'first-pages',
      ...(signal && { signal }),
    });
  } finally {
    await handle.close();
  }
}

/**
 * True only when the path is its own real path, without a link in any part of it, and what stands
 * there matches the expected device and inode.
 */
export async function matchesValidatedPathIdentity(
  filePath: string,
  expected: Pick<BigIntStats, 'dev' | 'ino'>,
): Promise<boolean> {
  try {
    if ((await realpath(filePath)) !== filePath) return false;
    return statsMatchValidatedIdentity(await lstat(filePath, { bigint: true }), expected);
  } catch {
    // A path that has vanished or can't be looked at counts as no match, so the caller gets no
    // exception.
    return false;
  }
}

export async function readDirectory(
  config: Pick<Config, 'getFileService' | 'getFileFilteringOptions'>,
  directoryPath: string,
  displayPath: string = directoryPath,
  signal?: AbortSignal,
): Promise<MentionReadResult> {
  signal?.throwIfAborted();
  const fileFilteringOptions = config.getFileFilteringOptions();
  const content = await getFolderStructure(directoryPath, {
    fileService: config.getFileService(),
    ...(fileFilteringOptions && { fileFilteringOptions }),
  });
  // getFolderStructure isn't given the signal, so an abort during the listing is noticed only
  // here, and the finished listing is thrown away.
  signal?.throwIfAborted();
  return {
    contentParts: [createHeader(displayPath), { text: content }],
    info: { filePath: displayPath, content, isDirectory: true },
  };
}

export function createFileReadErrorResult(
  displayPath: string,
  errorMessage: string,
): MentionReadResult {
  // The prompt gets the failure as text in the place of the content, while info.error keeps the
  // bare message.
  const content = `Error reading ${displayPath}: ${errorMessage}`;
  return {
    contentParts: [createHeader(displayPath), { text: content }],
    info: { filePath: displayPath, content, isDirectory: false, error: errorMessage },
  };
}

export function createHeader(displayPath: string): Part {
  return { text: `\nContent from ${displayPath}:\n` };
}

/** From now on the model may edit the file without reading it again. */
export function recordAttachedFileRead(
  config: Pick<Config, 'getFileReadCacheDisabled' | 'getFileReadCache'>,
  filePath: string,
  result: FileContentResult,
): void {
  if (config.getFileReadCacheDisabled() || !result.stats || result.error !== undefined) return;
  // A truncated result is recorded as not full, with the lines that were seen, so that a partial
  // read doesn't pass for a whole one.
  config.getFileReadCache()?.recordRead(filePath, result.stats, {
    full: !result.isTruncated,
    cacheable: isCacheableReadResult(result),
    seenLines: result.seenLines,
  });
}
