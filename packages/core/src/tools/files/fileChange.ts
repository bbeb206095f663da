/** What all tools that change a text file have in common, from the first look to the last byte. */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { FILE_HEADERS_ONLY, formatPatch } from 'diff';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { withChangeLock } from '../../files/changeLock.ts';
import { canBeRewritten, isExactText } from '../../files/content/roundTrip.ts';
import type { TextFileMeta } from '../../files/content/textEncoding.ts';
import {
  type FileSystemService,
  locateFile,
  StandardFileSystemService,
} from '../../files/fileSystemService.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { readExactStatus, readFileStatus } from '../../utils/files/fileStatus.ts';
import { makeFolder } from '../../utils/files/makeFolder.ts';
import { makeRelative, resolvePath, shortenPath } from '../../utils/paths/paths.ts';
import { cutText, formatMemoryUsage } from '../../utils/text/formatters.ts';
import {
  countChangedLines,
  createPatchSmart,
  structuredPatchSmart,
} from '../../utils/text/smartPatch.ts';
import { StructuredToolError } from '../base/toolBase.ts';
import {
  type EditConfirmationDetails,
  type FileDiffDisplay,
  ToolConfirmationOutcome,
  ToolErrorType,
} from '../base/toolTypes.ts';
import { checkPriorRead, type PriorReadPurpose, type PriorReadResult } from './priorRead.ts';

export type FileChangeConfig = Pick<
  Config,
  | 'getTargetDir'
  | 'getFileSystemService'
  | 'getFileReadCache'
  | 'getFileReadCacheDisabled'
  | 'getFileHistoryService'
  | 'getCommitAttributionService'
  | 'setApprovalMode'
  | 'getPermissionManager'
  | 'getWorkspaceContext'
>;

export interface CurrentText {
  content: string;
  /** What writing needs to give the file back its form. */
  meta: TextFileMeta;
}

/** Nothing when there is no file. Fails for what is no text that can be changed without loss. */
export async function readCurrentText(
  config: FileChangeConfig,
  filePath: string,
  signal?: AbortSignal,
): Promise<CurrentText | undefined> {
  const place = await locateFile(config, filePath);
  const status = readFileStatus(place);
  if (!status) return undefined;
  if (!status.isFile()) {
    const kind = status.isDirectory() ? 'a folder' : 'no regular file';
    throw new StructuredToolError(`${filePath} is ${kind}.`, ToolErrorType.INVALID_TOOL_PARAMS);
  }
  if (status.size > MAX_CHANGED_BYTES) {
    throw new StructuredToolError(
      `${filePath} is too large for this tool: ${formatMemoryUsage(status.size)}, and the limit is ${formatMemoryUsage(MAX_CHANGED_BYTES)}. Change it with a shell command.`,
      ToolErrorType.INVALID_TOOL_PARAMS,
    );
  }
  const files = getFiles(config);
  const { content, _meta: meta } = await files.readTextFile({ path: filePath, signal });
  // An editor may have decoded the file in its own way.
  const isExact = !files.holdsUnsavedText && isExactText(content, meta.encoding);
  if (!isExact && !(await canBeRewritten(place))) {
    throw new StructuredToolError(
      `${filePath} has bytes that are no text in its encoding, ${meta.encoding}, and writing it would destroy them. The file was not changed. Repair it first, or change it with a shell command that keeps bytes as they are.`,
      ToolErrorType.EXECUTION_FAILED,
    );
  }
  return { content, meta };
}

/** Texts are compared and changed with LF where the file service puts CR LF back. */
export function toWorkingLines(text: string, meta: TextFileMeta | undefined): string {
  return meta?.lineEnding === 'crlf' ? text.replaceAll('\r\n', '\n') : text;
}

/** Fails when the model has not seen what it is about to change. */
export async function assertPriorRead(
  config: FileChangeConfig,
  filePath: string,
  purpose: PriorReadPurpose,
  signal?: AbortSignal,
): Promise<void> {
  const check = await checkModelKnows(config, filePath, purpose, signal);
  if (!check.ok) throw new StructuredToolError(check.rawMessage, check.type);
}

/** Whether the model has seen the text as it is now, on the disk or in the user's editor. */
export async function checkModelKnows(
  config: FileChangeConfig,
  filePath: string,
  purpose: PriorReadPurpose,
  signal?: AbortSignal,
): Promise<PriorReadResult> {
  if (config.getFileReadCacheDisabled()) return { ok: true };
  const isAsLastSeen = await getFiles(config).isAsLastSeen?.(filePath, signal);
  const place = await locateFile(config, filePath);
  return checkPriorRead(config.getFileReadCache(), filePath, purpose, isAsLastSeen, place);
}

/** The user has approved the change of one text, and must not get that of another. */
export function assertStillShown(
  filePath: string,
  shownText: string | null | undefined,
  currentText: string | null,
): void {
  if (shownText === undefined || shownText === currentText) return;
  throw new StructuredToolError(
    `${filePath} has changed since its diff was approved, so nothing was written. Read the file again, then repeat the change on its current text.`,
    ToolErrorType.INVALID_TOOL_PARAMS,
  );
}

/** Keeps the old file for a rewind, writes the new one, and remembers that the model knows it. */
export async function writeChangedText(
  config: FileChangeConfig,
  filePath: string,
  { currentContent, newContent: content }: { currentContent: string | null; newContent: string },
  meta: TextFileMeta | undefined,
  /** The model gave the whole text, and not just a part of it. */
  isWholeText: boolean,
  signal?: AbortSignal,
): Promise<void> {
  const cache = config.getFileReadCache();
  const readStatus = async () => readExactStatus(await locateFile(config, filePath));
  const before = await readStatus();
  const known = before && cache.check(before);
  const knewWhole = known !== undefined && 'entry' in known && known.entry.wasReadWhole;

  await config.getFileHistoryService()?.trackEdit(filePath);
  if (!getFiles(config).locate) await ensureParentDirectoriesExist(filePath);
  // The file keeps its byte order mark, so one that the model has written would be a second.
  const text = isWholeText && meta?.bom ? content.replace(/^\ufeff/, '') : content;
  // What was not there must not be there by now.
  const _meta = meta ?? (currentContent === null ? { state: '' } : undefined);
  const after = await withChangeLock(filePath, async () => {
    await getFiles(config).writeTextFile({ path: filePath, content: text, _meta, signal });
    return await readStatus();
  });
  config.getCommitAttributionService().recordEdit(filePath, currentContent, text);

  if (!after) return;
  if (isWholeText || !before) cache.recordWrite(filePath, after);
  else {
    cache.recordRead(filePath, after, { full: knewWhole, cacheable: false, changedFrom: before });
  }
}

/** The next change of the file needs another look at it. */
export async function forgetRead(config: FileChangeConfig, filePath: string): Promise<void> {
  const place = await locateFile(config, filePath);
  const status = readExactStatus(place);
  if (status) config.getFileReadCache().invalidate(status);
}

export async function ensureParentDirectoriesExist(filePath: string): Promise<void> {
  // Of a path that is too long, the system would make hundreds of folders before it refuses the next.
  await stat(filePath).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENAMETOOLONG')) throw error;
  });
  await makeFolder(path.dirname(filePath));
}

/** The path as people read it: relative inside the session's folder, and never long. */
export function describePath(config: Pick<Config, 'getTargetDir'>, filePath: string): string {
  const folder = config.getTargetDir();
  return shortenPath(makeRelative(resolvePath(folder, filePath), folder));
}

export function createEditConfirmation(
  config: FileChangeConfig,
  title: string,
  filePath: string,
  originalContent: string | null,
  newContent: string,
): EditConfirmationDetails {
  const fileName = path.basename(filePath);
  return {
    type: 'edit',
    title: `${title}: ${describePath(config, filePath)}`,
    fileName,
    filePath,
    fileDiff: createPatchSmart(fileName, originalContent ?? '', newContent, 'Current', 'Proposed'),
    originalContent,
    newContent,
    onConfirm: async outcome => {
      if (outcome === ToolConfirmationOutcome.ProceedAlways) {
        config.setApprovalMode(ApprovalMode.AUTO_EDIT);
      }
    },
  };
}

export interface DescribedChange {
  display: FileDiffDisplay;
  /** Where something has changed: numbers of lines. */
  changedLines: number[];
  /** The changed places as they are now, with the lines around them. */
  excerpt: string;
}

export function describeChange(
  filePath: string,
  originalContent: string | null,
  newContent: string,
): DescribedChange {
  const fileName = path.basename(filePath);
  const before = originalContent ?? '';
  const patch = structuredPatchSmart(fileName, before, newContent, 'Current', 'Proposed');
  const places = patch.hunks.map(({ lines, newStart }) => ({
    start: newStart,
    lines: lines.filter(line => /^[ +]/.test(line)).map(line => line.slice(1)),
  }));
  return {
    display: {
      fileDiff: formatPatch(patch, FILE_HEADERS_ONLY),
      fileName,
      filePath,
      originalContent,
      newContent,
      diffStat: countChangedLines(patch),
    },
    changedLines: patch.hunks.flatMap(findChangedLines),
    excerpt: joinPlaces(places),
  };
}

/** Where each run of changed lines begins in the new text. */
function findChangedLines({ lines, newStart }: { lines: string[]; newStart: number }): number[] {
  const found: number[] = [];
  let number = newStart;
  let isInRun = false;
  for (const line of lines) {
    // "No newline at end of file" is no line.
    if (line.startsWith('\\')) continue;
    const isChanged = /^[-+]/.test(line);
    if (isChanged && !isInRun) found.push(number);
    isInRun = isChanged;
    if (!line.startsWith('-')) number++;
  }
  return found;
}

function joinPlaces(places: ReadonlyArray<{ start: number; lines: string[] }>): string {
  const lines = places.flatMap(({ start, lines: own }, index) =>
    index > 0 ? [`[... line ${start}:]`, ...own] : own,
  );
  const shown = lines
    .slice(0, MAX_EXCERPT_LINES)
    .map(line =>
      line.length > MAX_LINE_LENGTH ? `${cutText(hideUsedKeys(line), MAX_LINE_LENGTH)}[...]` : line,
    );
  const left = lines.length - shown.length;
  return [...shown, ...(left > 0 ? [`[${left} more lines]`] : [])].join('\n');
}

/** An editor or the daemon may have put its own service there. */
function getFiles(config: FileChangeConfig): FileSystemService {
  return config.getFileSystemService() ?? new StandardFileSystemService();
}

/** Beyond it, a diff that a person has to read is of no use, and takes very long. */
const MAX_CHANGED_BYTES = 50 * 1024 * 1024;
const MAX_EXCERPT_LINES = 40;
const MAX_LINE_LENGTH = 500;
