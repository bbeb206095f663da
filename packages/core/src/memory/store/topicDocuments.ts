/** A memory is a Markdown file with a header that says what it is about. */

import { stat } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { listFolderTree } from '../../utils/files/folderTree.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { isResolvedPathWithinDirectory } from '../../utils/paths/paths.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { normalizeContent } from '../../utils/text/sanitizeText.ts';
import { toOneLine } from './memoryEntries.ts';
import { getAutoMemoryRoot, getUserAutoMemoryRoot, MEMORY_INDEX_FILENAME } from './memoryPaths.ts';
import { realpathOrResolved } from './trustedRoots.ts';

/** Also the names of the folders in which they are filed. */
export const AUTO_MEMORY_TYPES = ['user', 'feedback', 'project', 'reference'] as const;
export type AutoMemoryType = (typeof AUTO_MEMORY_TYPES)[number];

export interface AutoMemoryTopicDocument {
  type: AutoMemoryType;
  filePath: string;
  /** Below the root, with `/` on every platform. */
  relativePath: string;
  filename: string;
  title: string;
  description: string;
  body: string;
  /** 0 when it isn't known. */
  mtimeMs: number;
}

/** Nothing for a file that is no memory. */
export function parseAutoMemoryTopicDocument(
  filePath: string,
  content: string,
  mtimeMs = 0,
  relativePath = basename(filePath),
): AutoMemoryTopicDocument | undefined {
  const { frontMatter, body } = splitFrontMatter(normalizeContent(content));
  if (frontMatter === undefined) return undefined;
  const header = parseFrontMatter(frontMatter);
  const type = AUTO_MEMORY_TYPES.find(it => it === readField(header['type']));
  if (!type) return undefined;
  return {
    type,
    filePath,
    relativePath,
    filename: basename(filePath),
    title: readField(header['name']) || readField(header['title']) || type,
    description: readField(header['description']),
    body: body.trim(),
    mtimeMs,
  };
}

/** Sorted paths below the root; none when there is no root. */
export async function listMarkdownFiles(root: string): Promise<string[]> {
  const entries = await listFolderTree(root).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  const realRoot = realpathOrResolved(root);
  const isInside = (path: string) => {
    const target = canonicalizePath(path);
    return target !== undefined && isResolvedPathWithinDirectory(target, realRoot);
  };
  return (
    entries
      .filter(entry => entry.name.endsWith('.md') && entry.name !== MEMORY_INDEX_FILENAME)
      .filter(entry => entry.isFile() || entry.isSymbolicLink())
      .map(entry => ({ entry, path: join(entry.parentPath, entry.name) }))
      // What lies in a repository may be a link to any file of its reader.
      .filter(({ entry, path }) => !entry.isSymbolicLink() || isInside(path))
      .map(({ path }) => relative(root, path).replaceAll(sep, '/').replaceAll('\\', '/'))
      .sort()
  );
}

export interface ScanOptions {
  /** By path instead of by time: the same files give the same order. */
  deterministic?: boolean;
  /** All of them, not only the newest. */
  uncapped?: boolean;
}

export async function scanAutoMemoryDocumentsFromRoot(
  root: string,
  { deterministic = false, uncapped = false }: ScanOptions = {},
): Promise<AutoMemoryTopicDocument[]> {
  const paths = await listMarkdownFiles(root);
  const documents: AutoMemoryTopicDocument[] = [];
  for (let start = 0; start < paths.length; start += FILES_AT_ONCE) {
    const batch = paths.slice(start, start + FILES_AT_ONCE);
    const found = await Promise.all(batch.map(path => readDocument(root, path)));
    documents.push(...found.filter(it => it !== undefined));
  }
  if (!deterministic) {
    documents.sort(
      (one, other) =>
        other.mtimeMs - one.mtimeMs || one.filename.localeCompare(other.filename, 'en'),
    );
  }
  return uncapped ? documents : documents.slice(0, MAX_SCANNED_MEMORY_FILES);
}

export function scanAutoMemoryTopicDocuments(
  projectRoot: string,
  options?: ScanOptions,
): Promise<AutoMemoryTopicDocument[]> {
  return scanAutoMemoryDocumentsFromRoot(getAutoMemoryRoot(projectRoot), options);
}

export function scanUserAutoMemoryTopicDocuments(
  options?: ScanOptions,
): Promise<AutoMemoryTopicDocument[]> {
  return scanAutoMemoryDocumentsFromRoot(getUserAutoMemoryRoot(), options);
}

export const MAX_SCANNED_MEMORY_FILES = 500;
const FILES_AT_ONCE = 64;
/** A memory is a few sentences; whatever is much larger is something else. */
const MAX_DOCUMENT_BYTES = 256 * 1024;

interface ReadDocument {
  state: string;
  document: AutoMemoryTopicDocument | undefined;
}

/** Every prompt looks at all documents, and hardly any has changed since the last one. */
const readDocuments = new Map<string, ReadDocument>();
const MAX_READ_DOCUMENTS = 5_000;

async function readDocument(
  root: string,
  relativePath: string,
): Promise<AutoMemoryTopicDocument | undefined> {
  const path = join(root, relativePath);
  try {
    const { mtimeMs, size, ino } = await stat(path);
    const state = `${mtimeMs}:${size}:${ino}`;
    const known = readDocuments.get(path);
    if (known?.state === state) return known.document;
    const document = parseAutoMemoryTopicDocument(
      path,
      await readTopicText(path, size),
      mtimeMs,
      relativePath,
    );
    if (readDocuments.size >= MAX_READ_DOCUMENTS) readDocuments.clear();
    readDocuments.set(path, { state, document });
    return document;
  } catch (error) {
    logger.debug(`skipping unreadable memory file ${relativePath}`, error);
    return undefined;
  }
}

async function readTopicText(path: string, size: number): Promise<string> {
  if (size > MAX_DOCUMENT_BYTES) throw new Error(`larger than ${MAX_DOCUMENT_BYTES} bytes`);
  const file = await openRegularFile(path);
  try {
    return await file.readFile('utf8');
  } finally {
    await file.close();
  }
}

function readField(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? toOneLine(String(value)) : '';
}

const logger = createDebugLogger('MEMORY');
