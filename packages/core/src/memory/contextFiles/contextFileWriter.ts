/** Writes what the user wants to be kept into a context file. */
import { mkdir, stat } from 'node:fs/promises';
import { dirname, isAbsolute } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { changeTextFile } from '../../files/changeTextFile.ts';
import { assertIsInProject } from '../../files/strayLinks.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { FileLockError, withFileLock } from '../../utils/files/fileLock.ts';
import { resolveSymlinkChain } from '../../utils/paths/symlinks.ts';
import { DEFAULT_CONTEXT_FILENAME, resolvePreferredMemoryFile } from './contextFileNames.ts';

export interface ContextFileWrite {
  /** The file of the project, or the one that counts in all projects of the user. */
  scope: 'workspace' | 'global';
  projectRoot: string;
  mode: 'append' | 'replace';
  content: string;
  /** Asked before each step that changes the disk. Throws when the write is not wanted any more. */
  assertCanCommit?: () => void | Promise<void>;
}

export interface ContextFileWriteResult {
  filePath: string;
  /** Of the whole file as it is now. */
  bytesWritten: number;
  changed: boolean;
}

export class WorkspaceMemoryWriteTimeoutError extends Error {
  override name = 'WorkspaceMemoryWriteTimeoutError';
  readonly filePath: string;
  readonly timeoutMs: number;

  constructor(filePath: string, timeoutMs: number) {
    super(
      `Workspace memory write at ${filePath} did not acquire the per-file lock within ${timeoutMs}ms — another write may be stalled (NFS / OneDrive / locked file). Retry or restart the daemon.`,
    );
    this.filePath = filePath;
    this.timeoutMs = timeoutMs;
  }
}

export class WorkspaceMemoryFileTooLargeError extends Error {
  override name = 'WorkspaceMemoryFileTooLargeError';
  readonly filePath: string;
  readonly bytes: number;
  readonly limit: number;

  constructor(filePath: string, bytes: number, limit: number) {
    super(
      `Existing memory file at ${filePath} is ${bytes} bytes, exceeds the ${limit}-byte cap for safe append. Trim the file or use mode=replace to overwrite it.`,
    );
    this.filePath = filePath;
    this.bytes = bytes;
    this.limit = limit;
  }
}

export async function writeWorkspaceContextFile(
  write: ContextFileWrite,
): Promise<ContextFileWriteResult> {
  const { projectRoot, scope } = write;
  if (!isAbsolute(projectRoot)) {
    throw new Error(
      `writeWorkspaceContextFile: projectRoot must be absolute, got "${projectRoot}"`,
    );
  }
  const file = getContextFilePath(scope, projectRoot);
  if (scope === 'workspace') assertIsInProject(projectRoot, file);
  return withLock(file, () => runWrite(file, write));
}

/** The file that exists, else the one that would be made. */
export function getContextFilePath(scope: ContextFileWrite['scope'], projectRoot: string): string {
  const folder = scope === 'global' ? Storage.getGlobalTarnDir() : projectRoot;
  return resolvePreferredMemoryFile(folder, DEFAULT_CONTEXT_FILENAME);
}

export async function runWrite(
  filePath: string,
  { mode, content, assertCanCommit }: ContextFileWrite,
): Promise<ContextFileWriteResult> {
  if (mode === 'append' && !content.trim()) return { filePath, bytesWritten: 0, changed: false };
  await assertCanCommit?.();
  await mkdir(dirname(filePath), { recursive: true });
  return withoutOtherProcesses(filePath, async () => {
    const options = { mode: 0o644, ...(assertCanCommit && { assertCanCommit }) };
    if (mode === 'replace') {
      await atomicWriteFile(filePath, content, options);
      return { filePath, bytesWritten: Buffer.byteLength(content), changed: true };
    }
    await assertShort(filePath);
    const add = (existing: string) => compose(existing, content);
    return { filePath, bytesWritten: await changeTextFile(filePath, add, options), changed: true };
  });
}

/**
 * How far it is from the start to the end of the line before the next heading of the second level;
 * -1 when there is none. The line at the start does not count, nor do those in fenced blocks.
 */
export function findNextTopLevelHeading(text: string, start: number): number {
  let isFenced = false;
  let lineStart = start;
  for (;;) {
    const lineEnd = text.indexOf('\n', lineStart);
    if (lineEnd < 0) return -1;
    if (/^(?:```|~~~)/.test(text.slice(lineStart, lineStart + 3))) isFenced = !isFenced;
    if (!isFenced && text.startsWith('## ', lineEnd + 1)) return lineEnd - start;
    lineStart = lineEnd + 1;
  }
}

function compose(existing: string, addition: string): string {
  const eol = existing.includes('\r\n') ? '\r\n' : '\n';
  const text = existing.replaceAll('\r\n', '\n');
  const section = findSection(text);
  const added = `${addition.trim().replaceAll('\r\n', '\n')}\n`;
  if (!section) {
    const before = text.trimEnd();
    return toLineEnds(`${before ? `${before}\n\n` : ''}${SECTION}\n\n${added}`, eol);
  }
  const before = text.slice(0, section.end).trimEnd();
  const gap = before.endsWith(SECTION) ? '\n\n' : '\n';
  const after = text.slice(section.end).trimStart();
  return toLineEnds(`${before}${gap}${added}${after ? `\n${after}` : ''}`, eol);
}

async function assertShort(filePath: string): Promise<void> {
  const size = (await stat(filePath).catch(() => undefined))?.size ?? 0;
  if (size <= MAX_APPEND_BYTES) return;
  throw new WorkspaceMemoryFileTooLargeError(filePath, size, MAX_APPEND_BYTES);
}

/** From its heading to the next one. */
function findSection(text: string): { end: number } | undefined {
  for (let start = 0; ; ) {
    const distance = findNextTopLevelHeading(text, start);
    const end = distance < 0 ? text.length : start + distance;
    const [heading = ''] = text.slice(start, end).split('\n', 1);
    if (heading.trimEnd() === SECTION) return { end };
    if (distance < 0) return undefined;
    start = end + 1;
  }
}

function toLineEnds(text: string, eol: string): string {
  return eol === '\n' ? text : text.replaceAll('\n', eol);
}

const SECTION = '## Remembered';
const MAX_APPEND_BYTES = 1024 * 1024;

/** A daemon and a session that add to the file at once would each write it without the other's words. */
async function withoutOtherProcesses<Result>(
  file: string,
  run: () => Promise<Result>,
): Promise<Result> {
  try {
    // Several projects may have links to one file.
    const target = await resolveSymlinkChain(file);
    return await withFileLock(target, run, { waitMs: FILE_LOCK_TIMEOUT_MS });
  } catch (error) {
    if (!(error instanceof FileLockError)) throw error;
    throw new WorkspaceMemoryWriteTimeoutError(file, FILE_LOCK_TIMEOUT_MS);
  }
}

// One write at a time for each file of this process, in the order in which they came

const lastWrites = new Map<string, Promise<unknown>>();
export const FILE_LOCK_TIMEOUT_MS = 10_000;

async function withLock<Result>(file: string, run: () => Promise<Result>): Promise<Result> {
  const previous = lastWrites.get(file) ?? Promise.resolve();
  let hasGivenUp = false;
  const turn = previous.then(() => (hasGivenUp ? undefined : run()));
  const settled = turn.catch(() => {});
  lastWrites.set(file, settled);
  void settled.then(() => {
    if (lastWrites.get(file) === settled) lastWrites.delete(file);
  });

  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => {
      hasGivenUp = true;
      reject(new WorkspaceMemoryWriteTimeoutError(file, FILE_LOCK_TIMEOUT_MS));
    }, FILE_LOCK_TIMEOUT_MS);
  });
  try {
    await Promise.race([previous, late]);
  } finally {
    clearTimeout(timer);
  }
  return turn as Promise<Result>;
}
