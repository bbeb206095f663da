/** Now and then an agent goes over the memory of a project and tidies it. */

import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type ForkedAgentResult, runForkedAgent } from '../../agents/fork/runForkedAgent.ts';
import type { Config } from '../../config/config.ts';
import type { Storage } from '../../config/storage/storage.ts';
import { WorkspaceContext } from '../../files/workspaceContext.ts';
import {
  getChatsDirForState,
  getSessionIdOfFile,
  isSessionFileName,
} from '../../sessions/store/sessionPaths.ts';
import { MemoryDreamEvent, type MemoryTrigger } from '../../telemetry/events/memoryEvents.ts';
import { logMemoryDream } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { createMemoryScopedConfig } from '../scope/memoryScopedConfig.ts';
import { EMPTY_BODY } from '../store/memoryEntries.ts';
import { ensureAutoMemoryScaffold, readMetadata, updateMetadata } from '../store/memoryFiles.ts';
import { rebuildManagedAutoMemoryIndex } from '../store/memoryIndex.ts';
import { getAutoMemoryRoot } from '../store/memoryPaths.ts';
import { type AutoMemoryType, scanAutoMemoryTopicDocuments } from '../store/topicDocuments.ts';
import { takeDreamLock } from './consolidationLock.ts';
import { buildConsolidationTask, CONSOLIDATION_SYSTEM_PROMPT } from './memoryAgentPrompts.ts';
import { touchedTopicsFromFilePaths } from './touchedTopics.ts';

export interface DreamResult {
  touchedTopics: AutoMemoryType[];
  dedupedEntries: number;
  /** For the user. */
  systemMessage: string;
}

/** Another session has this one tidied already. */
export class DreamRunningError extends Error {
  override name = 'DreamRunningError';

  constructor() {
    super('The memory of this project is being tidied already.');
  }
}

export interface DreamOptions {
  recordMetadata?: boolean;
  trigger?: MemoryTrigger;
}

export async function runManagedAutoMemoryDream(
  projectRoot: string,
  now: Date,
  config: Config | undefined,
  signal: AbortSignal,
  { recordMetadata = false, trigger = 'auto' }: DreamOptions = {},
): Promise<DreamResult> {
  await ensureAutoMemoryScaffold(projectRoot, now);
  if (!config) {
    throw new Error('Managed auto-memory dream requires config for forked-agent execution.');
  }
  const release = await takeDreamLock(projectRoot);
  if (!release) throw new DreamRunningError();
  const start = Date.now();
  try {
    const run = await planManagedAutoMemoryDreamByAgent(config, projectRoot, signal);
    const result = describeRun(run, projectRoot);
    if (signal.aborted) return result;
    if (run.filesTouched.length > 0) await finishTidying(projectRoot);
    if (recordMetadata) await updateDreamMetadataResult(projectRoot, now, result.touchedTopics);
    const event = new MemoryDreamEvent({
      trigger,
      status: result.touchedTopics.length > 0 ? 'updated' : 'noop',
      deduped_entries: result.dedupedEntries,
      touched_topics: result.touchedTopics,
      duration_ms: Date.now() - start,
    });
    reportSafely(() => logMemoryDream(config, event));
    return result;
  } finally {
    await release();
  }
}

/** Removes the memories that were emptied, and makes the index tell what is there now. */
export async function finishTidying(projectRoot: string): Promise<void> {
  const documents = await scanAutoMemoryTopicDocuments(projectRoot, { uncapped: true });
  const emptied = documents.filter(({ body }) => body === EMPTY_BODY);
  await Promise.all(emptied.map(({ filePath }) => rm(filePath, { force: true })));
  await rebuildManagedAutoMemoryIndex(projectRoot);
}

async function planManagedAutoMemoryDreamByAgent(
  config: Config,
  projectRoot: string,
  signal: AbortSignal,
): Promise<ForkedAgentResult> {
  const transcripts = getChatsDirForState(config.getStorage(), 'active');
  const run = await runForkedAgent({
    name: 'managed-auto-memory-dreamer',
    config: createTidyingConfig(config, transcripts),
    taskPrompt: buildConsolidationTask(getAutoMemoryRoot(projectRoot), transcripts),
    systemPrompt: CONSOLIDATION_SYSTEM_PROMPT,
    tools: CONSOLIDATION_TOOLS,
    maxTurns: config.getMemoryAgentMaxTurns() ?? CONSOLIDATION_MAX_TURNS,
    maxTimeMinutes: config.getMemoryAgentTimeoutMinutes() ?? CONSOLIDATION_TIMEOUT_MINUTES,
    abortSignal: signal,
  });
  if (run.status === 'failed') throw new Error(run.terminateReason ?? 'Dream agent failed');
  if (run.status === 'cancelled') {
    throw new Error(run.terminateReason ?? 'Dream agent cancelled before completion');
  }
  return run;
}

/** What the user has said before lies in the transcripts, which no other agent may read unasked. */
function createTidyingConfig(config: Config, transcripts: string): Config {
  const workspace = new WorkspaceContext(config.getTargetDir());
  workspace.addDirectory(transcripts);
  const scoped = createMemoryScopedConfig(config, {
    allowShell: true,
    includeUserMemory: false,
    protectPinnedMemory: true,
  });
  return Object.assign(scoped, { getWorkspaceContext: () => workspace });
}

function describeRun(
  { filesTouched, finalText }: ForkedAgentResult,
  projectRoot: string,
): DreamResult {
  const summary = finalText?.trim()
    ? cutText(finalText.trim(), MAX_SUMMARY_CHARS)
    : `updated ${filesTouched.length} file(s)`;
  return {
    touchedTopics: touchedTopicsFromFilePaths(filesTouched, projectRoot).topics,
    dedupedEntries: 0,
    systemMessage: `Managed auto-memory dream (agent): ${summary}`,
  };
}

const CONSOLIDATION_TOOLS = [
  ToolNames.READ_FILE,
  ToolNames.GREP_SEARCH,
  ToolNames.GLOB,
  ToolNames.SHELL,
  ToolNames.WRITE_FILE,
  ToolNames.EDIT,
];
const CONSOLIDATION_MAX_TURNS = 30;
const CONSOLIDATION_TIMEOUT_MINUTES = 15;
const MAX_SUMMARY_CHARS = 300;

export async function updateDreamMetadataResult(
  projectRoot: string,
  now: Date,
  touchedTopics: AutoMemoryType[],
  sessionId?: string,
): Promise<void> {
  await updateMetadata(projectRoot, now, {
    lastDreamAt: now.toISOString(),
    lastDreamTouchedTopics: touchedTopics,
    lastDreamStatus: touchedTopics.length > 0 ? 'updated' : 'noop',
    ...(sessionId && { lastDreamSessionId: sessionId, recentSessionIdsSinceDream: [] }),
  });
}

// When it is due

/** Once there is something to tidy, and enough has happened since the last time. */
export async function isDreamDue(
  projectRoot: string,
  storage: Storage,
  sessionId: string,
): Promise<boolean> {
  const lastDreamAt = Date.parse((await readMetadata(projectRoot))?.lastDreamAt ?? '') || 0;
  if (Date.now() - lastDreamAt < DREAM_INTERVAL_MS) return false;
  const sessions = await defaultSessionScanner(storage, lastDreamAt, sessionId);
  if (sessions.length < SESSIONS_BETWEEN_DREAMS) return false;
  return (await scanAutoMemoryTopicDocuments(projectRoot)).length > 0;
}

const DREAM_INTERVAL_MS = 20 * 60 * 60_000;
const SESSIONS_BETWEEN_DREAMS = 4;

/** The sessions of the project in which something was said since then. */
export async function defaultSessionScanner(
  storage: Storage,
  since: number,
  excludedSessionId: string,
): Promise<string[]> {
  const folder = getChatsDirForState(storage, 'active');
  const names = await readdir(folder).catch(() => []);
  const found = await Promise.all(
    names.filter(isSessionFileName).map(async name => {
      const id = getSessionIdOfFile(name);
      if (id === excludedSessionId) return [];
      const isNew = await stat(join(folder, name)).then(
        ({ mtimeMs }) => mtimeMs > since,
        () => false,
      );
      return isNew ? [id] : [];
    }),
  );
  return found.flat();
}
