/*
 * Gathers a snapshot of a project's memory from two sources: the files in its folder, which are
 * read in parallel, and the list of background tasks, which is asked once those reads are done.
 * Nothing is rebuilt or written here, so the index is shown as it lies on disk and may differ from
 * the topics, which come from the documents themselves.
 */
import type { MemoryTaskRecord, MemoryTasks } from '../memoryTasks.ts';
import {
  type AutoMemoryExtractCursor,
  type AutoMemoryMetadata,
  readAutoMemoryIndex,
  readExtractCursor,
  readMetadata,
} from './memoryFiles.ts';
import { getAutoMemoryIndexPath, getAutoMemoryRoot } from './memoryPaths.ts';
import {
  AUTO_MEMORY_TYPES,
  type AutoMemoryType,
  scanAutoMemoryTopicDocuments,
} from './topicDocuments.ts';

/** What interfaces show of a project's memory. */
export interface ManagedAutoMemoryStatus {
  root: string;
  indexPath: string;
  indexContent: string;
  cursor: AutoMemoryExtractCursor;
  metadata: Partial<AutoMemoryMetadata> | undefined;
  extractionRunning: boolean;
  /**
   * One entry for each type, also for those without files. The scan is capped, so the counts cover
   * at most the 500 newest documents, and the paths run from new to old.
   */
  topics: Array<{ topic: AutoMemoryType; entryCount: number; filePaths: string[] }>;
  extractionTasks: MemoryTaskRecord[];
  dreamTasks: MemoryTaskRecord[];
}

export async function getManagedAutoMemoryStatus(
  projectRoot: string,
  tasks: Pick<MemoryTasks, 'listTasksByType'>,
): Promise<ManagedAutoMemoryStatus> {
  // Only a failed read of the index is turned into an empty text. A rejection from one of the
  // other three rejects the whole status.
  const [indexContent, cursor, metadata, documents] = await Promise.all([
    readAutoMemoryIndex(projectRoot).catch(() => undefined),
    readExtractCursor(projectRoot),
    readMetadata(projectRoot),
    scanAutoMemoryTopicDocuments(projectRoot),
  ]);
  // The whole list is kept for the question whether one is running, so a running task beyond the
  // eight that are returned still counts.
  const extractionTasks = tasks.listTasksByType('extract', projectRoot);
  return {
    root: getAutoMemoryRoot(projectRoot),
    indexPath: getAutoMemoryIndexPath(projectRoot),
    indexContent: indexContent ?? '',
    cursor,
    metadata,
    extractionRunning: extractionTasks.some(({ status }) => status === 'running'),
    topics: AUTO_MEMORY_TYPES.map(topic => {
      const filePaths = documents.filter(it => it.type === topic).map(it => it.filePath);
      return { topic, entryCount: filePaths.length, filePaths };
    }),
    extractionTasks: extractionTasks.slice(0, 8),
    dreamTasks: tasks.listTasksByType('dream', projectRoot).slice(0, 5),
  };
}
