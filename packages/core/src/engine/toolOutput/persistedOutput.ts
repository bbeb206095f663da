import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import { noteOutputFile } from '../../files/sessionFiles.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { extractAnchoredStubDigest } from '../prompts/persistedOutputStub.ts';
import { createOutputFileName } from './outputFileName.ts';
import {
  FULL_OUTPUT_DIGEST_LABEL,
  OUTPUT_TOO_LARGE_PREFIX,
  PERSISTED_OUTPUT_CLOSE,
  PERSISTED_OUTPUT_OPEN,
  PREVIEW_SIZE_CHARS,
  STUB_PREVIEW_MARKER,
  STUB_PRODUCER_PREFIXES,
  TOOL_OUTPUT_TRUNCATED_PREFIX,
} from './stubTexts.ts';

export interface PersistedToolResult {
  /** Stands in for the output. */
  content: string;
  /** Missing when nothing could be written. */
  outputFile?: string;
  bytesWritten: number;
}

/** Saves a whole output and gives the text that stands in for it. */
export async function persistAndTruncateToolResult(
  callId: string,
  toolName: string,
  text: string,
  config: { getStorage(): Storage },
): Promise<PersistedToolResult> {
  const bytes = Buffer.byteLength(text);
  const folder = path.join(config.getStorage().getProjectTempDir(), 'tool-results');
  // Call ids come from the provider: they are no file names.
  const outputFile = path.join(folder, createOutputFileName(toolName));
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(outputFile, text, { flag: 'wx', mode: 0o600 });
    noteOutputFile(config, outputFile);
  } catch (error) {
    log.warn(`Could not save the output of ${toolName} (${callId}):`, error);
    return { content: buildStub(text, bytes, UNSAVED_NOTE), bytesWritten: 0 };
  }
  return { content: buildStub(text, bytes, outputFile), outputFile, bytesWritten: bytes };
}

/** Whether the text stands in for a saved output, or was shortened already. */
export function isAlreadyTruncated(text: string): boolean {
  return (
    STUB_PRODUCER_PREFIXES.some(prefix => text.startsWith(prefix)) &&
    (text.startsWith(TOOL_OUTPUT_TRUNCATED_PREFIX) || extractAnchoredStubDigest(text) !== undefined)
  );
}

/** With an absolute path the stub tells how to read the file, else it carries the note. */
export function buildStub(output: string, sizeBytes: number, fileOrNote: string): string {
  const size = `${OUTPUT_TOO_LARGE_PREFIX}${Math.round(sizeBytes / 1024)} KB).`;
  const digest = `${FULL_OUTPUT_DIGEST_LABEL}${createHash('sha256').update(output).digest('hex')}`;
  const preview = `${STUB_PREVIEW_MARKER}\n${generatePreview(output)}`;
  if (!path.isAbsolute(fileOrNote)) {
    return [`${size} ${fileOrNote}`, digest, '', preview].join('\n');
  }
  return [
    PERSISTED_OUTPUT_OPEN,
    `${size} Full output saved to: ${fileOrNote}`,
    digest,
    'Note: this file may be cleaned up after 24 hours.',
    'To read the complete output, use the read_file tool with the absolute file path above.',
    '',
    preview,
    PERSISTED_OUTPUT_CLOSE,
  ].join('\n');
}

/** The beginning of an output, which can neither close the stub nor pose as a reminder. */
export function generatePreview(output: string): string {
  return shorten(output).replace(
    /<(\/?(?:persisted-output|system-reminder))>/g,
    (_tag, name: string) => `&lt;${name}&gt;`,
  );
}

function shorten(output: string): string {
  if (output.length <= PREVIEW_SIZE_CHARS) return output;
  const start = cutText(output, PREVIEW_SIZE_CHARS);
  const lastLineFeed = start.lastIndexOf('\n');
  return `${lastLineFeed > 0 ? start.slice(0, lastLineFeed) : start}\n...`;
}

const UNSAVED_NOTE = 'It could not be saved; ask for a smaller part of it.';
const log = createDebugLogger('TOOL_OUTPUT');
