/** One file for the model, whatever is in it. */
import { constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import path from 'node:path';
import { getMaxInlineMediaBytes } from '../../engine/content/inlineMedia.ts';
import { supportsMimeType } from '../../engine/content/mediaSupport.ts';
import { getCurrentModalities } from '../../models/currentModalities.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { hintAtNeighbours } from '../missingFile.ts';
import { isBinaryFile, readSample } from './binaryDetection.ts';
import { formatByteSize } from './downloadedContent.ts';
import { imagePart, readImageForModel } from './imageForModel.ts';
import { detectImageType, findRecordingType, isPdf } from './mediaTypes.ts';
import { type NotebookReadResult, readNotebookWithMetadata } from './notebook.ts';
import { readPdfForModel } from './pdfForModel.ts';
import {
  type FileReadResult,
  type ReaderConfig,
  type ReadForModelOptions,
  type ReadSource,
  readFailure,
  unsupportedModalityMessage,
} from './readResult.ts';
import { readTextForModel } from './textForModel.ts';
import { readWholeHandle } from './textRange.ts';

/** Opens a path that may be anything, and reads only regular files: a pipe would block for ever. */
export async function readPath<Result>(
  filePath: string,
  config: Pick<ReaderConfig, 'getTargetDir'>,
  { displayPath = filePath, signal }: ReadForModelOptions,
  read: (handle: FileHandle, size: number) => Promise<Result>,
): Promise<Result | FileReadResult> {
  signal?.throwIfAborted();
  const displayName = getDisplayName(displayPath, config);
  let handle: FileHandle | undefined;
  try {
    // Asked before opening, because opening a pipe can already block.
    const fault = describeWrongKind(await stat(filePath), displayName);
    if (fault) return fault;
    // Not every platform has this flag, hence the undefined. It covers a path that becomes a pipe
    // after the check above: open then returns at once instead of waiting for a writer.
    const nonBlocking: number | undefined = constants.O_NONBLOCK;
    handle = await open(filePath, constants.O_RDONLY | (nonBlocking ?? 0));
    const stats = await handle.stat();
    // Checked again on the handle, since the path may lead to something else by now. The await
    // keeps read inside the try: its errors become failures, and the handle is closed only after
    // it is done.
    return describeWrongKind(stats, displayName) ?? (await read(handle, stats.size));
  } catch (error) {
    // A cancelled read throws and is not turned into a failure text.
    signal?.throwIfAborted();
    // ENOTDIR means that a part of the path before its end is a file, so what was asked for can't
    // exist either.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) {
      const hint = hintAtNeighbours(filePath, config.getTargetDir());
      return readFailure(`File not found: ${displayName}.${hint}`, ToolErrorType.FILE_NOT_FOUND);
    }
    // Errors thrown by read arrive here as well, not only those from opening.
    const isRefused = hasErrorCode(error, 'EACCES', 'EPERM');
    return readFailure(
      `Could not read ${displayName}: ${getErrorMessage(error)}`,
      isRefused ? ToolErrorType.PERMISSION_DENIED : ToolErrorType.EXECUTION_FAILED,
    );
  } finally {
    // There is no handle if stat failed or found the wrong kind.
    await handle?.close();
  }
}

/** Decides by name for notebooks, else by the first bytes. */
export async function readOpenFile(
  file: Pick<ReadSource, 'path' | 'handle' | 'size'>,
  config: ReaderConfig,
  options: ReadForModelOptions,
  isHandleBinding: boolean,
): Promise<FileReadResult> {
  // displayPath changes only the name in texts; the extension below comes from the real path.
  const displayName = getDisplayName(options.displayPath ?? file.path, config);
  const source: ReadSource = { ...file, displayName, isHandleBinding };
  const extension = path.extname(file.path).toLowerCase();
  // A larger notebook is not parsed and goes through the checks below like any other file.
  if (extension === '.ipynb' && file.size <= MAX_NOTEBOOK_BYTES) {
    const notebook = await readNotebook(source, options.signal);
    if (notebook) return notebook;
  }
  const sample = await readSample(file.handle);
  // The order matters. A PDF is recognised before the binary test, so it gets its own reader
  // whatever that test would say, and image types are looked for only in what is not text.
  if (isPdf(sample, extension)) return readPdfForModel(source, config, options);
  if (!(await isBinaryFile(file.handle))) return readTextForModel(source, config, options);
  const imageType = detectImageType(sample);
  if (imageType) return readImageForModel(source, imageType, config, options);
  // Recordings are told by extension alone, so this comes after the checks of the content.
  const recordingType = findRecordingType(extension);
  if (recordingType) return readRecording(source, recordingType, config, options);
  // Marked as truncated, because the history holds a sentence about the file and not its content.
  return {
    llmContent: `[${displayName} is a binary file (${extension || 'no extension'}, ${formatByteSize(file.size)}). Its content can't be shown as text.]`,
    returnDisplay: `Skipped binary file: ${displayName}`,
    isTruncated: true,
  };
}

/** How texts name a file: from the session's folder, with slashes on every platform. */
export function getDisplayName(
  displayPath: string,
  config: Pick<ReaderConfig, 'getTargetDir'>,
): string {
  // A file outside the session's folder gets a name that begins with "..", and the folder itself
  // gets an empty one.
  const shown = path.isAbsolute(displayPath)
    ? path.relative(config.getTargetDir(), displayPath)
    : displayPath;
  return shown.replaceAll('\\', '/');
}

function describeWrongKind(
  stats: { isFile(): boolean; isDirectory(): boolean },
  displayName: string,
): FileReadResult | undefined {
  if (stats.isFile()) return undefined;
  // The name is empty for the session's folder itself, so "." is shown for it.
  const message = stats.isDirectory()
    ? `${displayName || '.'} is a folder. Use list_directory to see what is in it.`
    : `${displayName} is no regular file, so it can't be read.`;
  return readFailure(message, ToolErrorType.INVALID_TOOL_PARAMS);
}

/** A notebook that can't be parsed is shown as the text it is, so that it can be mended. */
async function readNotebook(
  { handle, displayName }: ReadSource,
  signal: AbortSignal | undefined,
): Promise<FileReadResult | undefined> {
  let notebook: NotebookReadResult;
  try {
    notebook = await readNotebookWithMetadata(handle, signal);
  } catch {
    // Without this, a cancelled read would look like a broken notebook and go on as text.
    signal?.throwIfAborted();
    return undefined;
  }
  const { content: text, isTruncated } = notebook;
  return {
    llmContent: text,
    returnDisplay: `Read notebook: ${displayName}`,
    ...(isTruncated && { isTruncated }),
  };
}

async function readRecording(
  { handle, size, displayName }: ReadSource,
  mimeType: string,
  config: ReaderConfig,
  { signal }: ReadForModelOptions,
): Promise<FileReadResult> {
  // 'audio/mpeg' gives 'audio', which is used in the texts and as refusedModality.
  const [modality = ''] = mimeType.split('/');
  const returnDisplay = `Skipped ${modality} file: ${displayName}`;
  // The modality and the size are checked before reading, so a file that won't be sent is never
  // loaded into memory.
  if (!supportsMimeType(mimeType, getCurrentModalities(config))) {
    const llmContent = unsupportedModalityMessage(modality, displayName);
    return { llmContent, returnDisplay, isTruncated: true, refusedModality: modality };
  }
  const limit = getMaxInlineMediaBytes();
  if (size > limit) {
    const note = `[${displayName} is too large to be sent: ${formatByteSize(size)}, the limit is ${formatByteSize(limit)}.]`;
    return { llmContent: note, returnDisplay, isTruncated: true };
  }
  const bytes = await readWholeHandle(handle, signal);
  return {
    llmContent: imagePart(displayName, mimeType, bytes),
    returnDisplay: `Read ${modality} file: ${displayName}`,
  };
}

/**
 * In bytes, 100 MiB. A file of exactly this size is still parsed.
 */
const MAX_NOTEBOOK_BYTES = 100 * 1024 * 1024;
