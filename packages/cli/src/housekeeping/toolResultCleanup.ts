/*
 * Walks the folders directly under one temporary directory, collects candidates from each, and
 * deletes those last written before a cutoff, adding up files, bytes and failures in one result.
 * Candidates are the entries of a folder's `tool-results` and the loose `.output` files beside it.
 * `removeOldFile` judges age and type by a fresh look just before it deletes. Failures of the file
 * system are counted or logged, not thrown, so one bad entry does not end the walk.
 */
import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { removeOldFile } from './oldFiles.ts';

export interface ToolResultCleanup {
  filesDeleted: number;
  bytesFreed: number;
  errors: number;
}

/**
 * Deletes old outputs of tools from the temporary folders of all projects. `isKept` saves some, such
 * as those of commands that still run: one that has been silent for a week may yet write.
 */
export async function cleanupOldToolResults(
  globalTempDir: string,
  maxAgeMs: number,
  isKept: (file: string) => boolean = () => false,
): Promise<ToolResultCleanup> {
  const result: ToolResultCleanup = { filesDeleted: 0, bytesFreed: 0, errors: 0 };
  // Taken once, so that a long walk measures all projects by the same moment.
  const cutoffDate = new Date(Date.now() - maxAgeMs);
  for (const project of await list(globalTempDir)) {
    const folder = join(globalTempDir, project.name);
    try {
      // `lstat` does not follow links, so a link among the projects is passed over like a stray
      // file, and neither counts as an error.
      if (!(await lstat(folder)).isDirectory()) continue;
    } catch {
      result.errors += 1;
      continue;
    }
    for (const file of await findCandidates(folder)) {
      if (isKept(file)) continue;
      try {
        const size = await removeOldFile(file, cutoffDate);
        // Undefined means nothing was deleted. An empty file that was deleted gives 0, so a plain
        // test for falsiness would leave it uncounted.
        if (size === undefined) continue;
        result.filesDeleted += 1;
        result.bytesFreed += size;
      } catch {
        result.errors += 1;
      }
    }
  }
  report(result);
  return result;
}

async function findCandidates(projectFolder: string): Promise<string[]> {
  const results = join(projectFolder, 'tool-results');
  // A link in place of the folder would lead to other files of the user.
  const isFolder = await lstat(results).then(
    status => status.isDirectory(),
    () => false,
  );
  const entries = isFolder ? await list(results) : [];
  const loose = (await list(projectFolder)).filter(({ name }) => name.endsWith('.output'));
  return [
    ...entries.map(({ name }) => join(results, name)),
    ...loose.map(({ name }) => join(projectFolder, name)),
  ];
}

/**
 * A folder that can't be listed counts as empty and does not raise `errors`.
 */
async function list(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    logger.debug(`${folder} can't be listed: ${getErrorMessage(error)}`);
    return [];
  }
}

function report({ filesDeleted, bytesFreed, errors }: ToolResultCleanup): void {
  if (filesDeleted > 0) {
    // Rounded to the nearest: 1536 bytes show as 2 KB, 500 bytes as 0 KB.
    const kilobytes = Math.round(bytesFreed / 1024);
    logger.debug(`Cleaned up ${filesDeleted} tool result files, freed ${kilobytes} KB`);
  }
  if (errors > 0) logger.warn(`${errors} errors during tool result cleanup`);
}

const logger = createDebugLogger('HOUSEKEEPING');
