/*
 * Reads and parses all paths at once, keeps their order, and leaves out a file that is gone or
 * can't be read instead of failing for the others.
 */
import { readFile, stat } from 'node:fs/promises';
import {
  type AutoMemoryTopicDocument,
  parseAutoMemoryTopicDocument,
} from '../store/topicDocuments.ts';

/** The memories among files that an agent has written. */
export async function readWrittenMemories(
  paths: readonly string[],
): Promise<AutoMemoryTopicDocument[]> {
  const documents = await Promise.all(
    paths.map(async path => {
      try {
        const { mtimeMs } = await stat(path);
        return parseAutoMemoryTopicDocument(path, await readFile(path, 'utf8'), mtimeMs);
      } catch {
        return undefined;
      }
    }),
  );
  return documents.filter(it => it !== undefined);
}
