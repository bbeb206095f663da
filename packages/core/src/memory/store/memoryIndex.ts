/** The index of a root is what every session reads of its memories, so it is short and harmless. */
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { assembleIndex, encodeIndexPathTarget, sanitizeIndexField } from './indexText.ts';
import { readMemoryIndexWithStats } from './memoryFiles.ts';
import {
  getAutoMemoryIndexPath,
  getTeamAutoMemoryIndexPath,
  getTeamAutoMemoryRoot,
  getUserAutoMemoryIndexPath,
} from './memoryPaths.ts';
import {
  type AutoMemoryTopicDocument,
  scanAutoMemoryDocumentsFromRoot,
  scanAutoMemoryTopicDocuments,
  scanUserAutoMemoryTopicDocuments,
} from './topicDocuments.ts';

export function rebuildManagedAutoMemoryIndex(projectRoot: string): Promise<string> {
  return writeIndex(getAutoMemoryIndexPath(projectRoot), async () => {
    const documents = await scanAutoMemoryTopicDocuments(projectRoot, ALL_IN_ORDER);
    return documents.map(describeDocument);
  });
}

export function rebuildUserAutoMemoryIndex(): Promise<string> {
  return writeIndex(getUserAutoMemoryIndexPath(), async () => {
    const documents = await scanUserAutoMemoryTopicDocuments(ALL_IN_ORDER);
    return documents.map(describeDocument);
  });
}

/** Colleagues write the same thing down independently; the index says it once. */
export async function rebuildTeamMemoryIndex(projectRoot: string): Promise<void> {
  await writeIndex(getTeamAutoMemoryIndexPath(projectRoot), async () => {
    const root = getTeamAutoMemoryRoot(projectRoot);
    const documents = await scanAutoMemoryDocumentsFromRoot(root, ALL_IN_ORDER);
    return groupTeamDocsByDescription(documents).map(({ primary, others }) => {
      const more = others.map(describeLink).join(', ');
      return more ? `${describeDocument(primary)} (see also ${more})` : describeDocument(primary);
    });
  });
}

/** Only the newest files would make it change by itself: whenever one of the others is touched. */
const ALL_IN_ORDER = { deterministic: true, uncapped: true };

export interface TeamGroup {
  primary: AutoMemoryTopicDocument;
  others: AutoMemoryTopicDocument[];
}

export function groupTeamDocsByDescription(
  documents: readonly AutoMemoryTopicDocument[],
): TeamGroup[] {
  const groups = new Map<string, TeamGroup>();
  for (const document of documents) {
    const description = sanitizeIndexField(document.description).toLowerCase();
    const key = description ? `description ${description}` : `path ${document.relativePath}`;
    const group = groups.get(key);
    if (group) group.others.push(document);
    else groups.set(key, { primary: document, others: [] });
  }
  return [...groups.values()];
}

function describeDocument(document: AutoMemoryTopicDocument): string {
  const description = sanitizeIndexField(document.description);
  return `- ${describeLink(document)}${description ? ` — ${description}` : ''}`;
}

function describeLink({ title, relativePath }: AutoMemoryTopicDocument): string {
  const target = encodeIndexPathTarget(relativePath);
  const text = sanitizeIndexField(title);
  return target ? `[${text}](${target})` : text;
}

/** One at a time: the last scan must also be written last, or the note of another session is missing. */
async function writeIndex(path: string, describe: () => Promise<string[]>): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  return withFileLock(
    path,
    async () => {
      const text = assembleIndex(await describe());
      const content = text && `${text}\n`;
      const known = await readMemoryIndexWithStats(path).catch(() => undefined);
      if (known?.content !== content) await atomicWriteFile(path, content);
      return text;
    },
    LOCK,
  );
}

/** Each holds it for a moment, and the start of a session must not wait for one that is stuck. */
const LOCK = { waitMs: 2_000 };
