/** Clears old results of a conversation, and keeps what is known of its files in step with that. */

import { stat } from 'node:fs/promises';
import type { SessionValues } from '../../config/values.ts';
import type { FileReadCache, FileStatus } from '../../files/fileReadCache.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import type { LlmChat } from '../chat/llmChat.ts';
import {
  buildCallIdToFilePath,
  clearOldResults,
  evaluateTimeBasedTrigger,
  resolveKeepRecent,
} from './toolResultClearing.ts';

/** Called before a new prompt. Reads of files that have not changed since are worth their place. */
export async function clearResultsAfterPause(chat: LlmChat): Promise<void> {
  const { config } = chat;
  const settings = { toolResultsThresholdMinutes: config.getToolResultsThresholdMinutes() };
  if (!evaluateTimeBasedTrigger(chat.getLastCompletionTime(), settings)) return;
  const paths = [...buildCallIdToFilePath(chat.getHistoryShallow()).values()].flat();
  const current = await findCurrentReads(config, paths);

  const tokens = chat.estimatePromptTokens();
  const cleared = clearOldResults(chat.getHistoryShallow(), {
    keepRecent: getKeepRecent(config),
    isReadPreserved: path => current.has(path),
  });
  if (!cleared) return;
  const { history, record } = cleared;
  logger.debug('Old results were cleared after a pause:', record);
  chat.setHistory(history);
  chat.setLastPromptTokenCount(Math.max(0, tokens - record.tokensSaved), { isEstimated: true });
  await forgetEvictedReads(config, record.evictedReadPaths);
}

/** The next read gives the whole text again. Edits stay allowed: the model has seen the file. */
export async function forgetEvictedReads(
  config: FileKnowledge,
  paths: readonly string[],
): Promise<void> {
  const cache = config.getFileReadCache();
  for (const path of paths) {
    const status = await readStatus(config, path);
    if (status) cache.markReadEvictedFromHistory(status);
  }
}

export function getKeepRecent(config: Pick<SessionValues, 'getToolResultsKeepRecent'>): number {
  return resolveKeepRecent(
    process.env['TARN_TOOL_RESULTS_KEEP_RECENT'],
    config.getToolResultsKeepRecent(),
  );
}

export interface FileKnowledge extends Pick<SessionValues, 'getTargetDir'> {
  getFileReadCache(): FileReadCache;
}

async function findCurrentReads(
  config: FileKnowledge,
  paths: readonly string[],
): Promise<Set<string>> {
  const cache = config.getFileReadCache();
  const current = new Set<string>();
  for (const path of new Set(paths)) {
    const status = await readStatus(config, path);
    const check = status && cache.check(status);
    if (check?.state === 'fresh' && check.entry.isCacheable) current.add(path);
  }
  return current;
}

/** A file that is gone has none. */
function readStatus(config: FileKnowledge, path: string): Promise<FileStatus | undefined> {
  return stat(resolvePath(config.getTargetDir(), path), { bigint: true }).catch(() => undefined);
}

const logger = createDebugLogger('COMPRESSION');
