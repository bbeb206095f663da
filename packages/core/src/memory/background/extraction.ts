/** After a turn, an agent files what a later session should know of it. */

import { runForkedAgent } from '../../agents/fork/runForkedAgent.ts';
import type { Config } from '../../config/config.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { getTypedPrompts } from '../../engine/conversation/typedPrompts.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { MemoryExtractEvent } from '../../telemetry/events/memoryEvents.ts';
import { logMemoryExtract } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { createMemoryScopedConfig } from '../scope/memoryScopedConfig.ts';
import { EMPTY_BODY } from '../store/memoryEntries.ts';
import {
  type AutoMemoryExtractCursor,
  ensureAutoMemoryScaffold,
  ensureUserAutoMemoryScaffold,
  readExtractCursor,
  updateMetadata,
  writeExtractCursor,
} from '../store/memoryFiles.ts';
import { rebuildManagedAutoMemoryIndex, rebuildUserAutoMemoryIndex } from '../store/memoryIndex.ts';
import { getAutoMemoryRoot, getUserAutoMemoryRoot } from '../store/memoryPaths.ts';
import {
  type AutoMemoryTopicDocument,
  type AutoMemoryType,
  scanAutoMemoryTopicDocuments,
  scanUserAutoMemoryTopicDocuments,
} from '../store/topicDocuments.ts';
import { buildExtractionTask, EXTRACTION_SYSTEM_PROMPT } from './memoryAgentPrompts.ts';
import { describeSpokenWords } from './spokenWords.ts';
import { touchedTopicsFromFilePaths } from './touchedTopics.ts';

export interface ExtractionParams {
  config: Config;
  projectRoot: string;
  sessionId: string;
  history: readonly Content[];
}

export interface ExtractionResult {
  touchedTopics: AutoMemoryType[];
  skippedReason?: 'session_mismatch';
  cursor: AutoMemoryExtractCursor;
  /** The files that were written. */
  filesTouched: string[];
}

export async function runAutoMemoryExtract(
  { config, projectRoot, sessionId, history }: ExtractionParams,
  signal: AbortSignal,
  onWrite?: () => void,
): Promise<ExtractionResult> {
  const now = new Date();
  const mismatch = getSessionMismatchResult(config.getSessionId(), sessionId, now);
  if (mismatch) {
    report(config, 'skipped', mismatch, now);
    return mismatch;
  }
  await ensureAutoMemoryScaffold(projectRoot, now);
  await ensureUserAutoMemoryScaffold();
  const cursor = await readExtractCursor(projectRoot);
  // What is said in a folder of strangers must not follow the user into his other projects.
  const includeUserMemory = config.isTrustedFolder() === true;
  const run = await runForkedAgent({
    name: 'managed-auto-memory-extractor',
    config: createMemoryScopedConfig(config, {
      includeUserMemory,
      restrictReadsToMemoryPaths: true,
      protectPinnedMemory: true,
      bypassBaseAskForScopedPaths: true,
    }),
    taskPrompt: buildExtractionTask({
      conversation: describeSpokenWords(history, getTypedPrompts(config)),
      projectMemory: getAutoMemoryRoot(projectRoot),
      ...(includeUserMemory && { userMemory: getUserAutoMemoryRoot() }),
      topicSummary: await buildTopicSummaryBlock(projectRoot),
      hasBegun: cursor.sessionId === sessionId,
    }),
    systemPrompt: EXTRACTION_SYSTEM_PROMPT,
    tools: EXTRACTION_TOOLS,
    abortSignal: signal,
    onWrite,
    maxTurns: config.getMemoryAgentMaxTurns() ?? EXTRACTION_MAX_TURNS,
    maxTimeMinutes: config.getMemoryAgentTimeoutMinutes() ?? EXTRACTION_TIMEOUT_MINUTES,
  });
  // Also of a run that did not get to its end, what it has written is there.
  const touched = touchedTopicsFromFilePaths(run.filesTouched, projectRoot);
  await Promise.all([
    touched.touchedProjectScope && rebuildManagedAutoMemoryIndex(projectRoot),
    touched.touchedUserScope && rebuildUserAutoMemoryIndex(),
  ]);
  if (run.status !== 'completed') {
    throw new Error(run.terminateReason ?? 'The extraction did not complete.');
  }
  const result: ExtractionResult = {
    touchedTopics: touched.topics,
    cursor: { updatedAt: now.toISOString(), sessionId },
    filesTouched: run.filesTouched,
  };
  await writeExtractCursor(projectRoot, result.cursor);
  await bumpMetadata(projectRoot, now, sessionId, result.touchedTopics);
  report(config, run.filesTouched.length > 0 ? 'updated' : 'noop', result, now);
  return result;
}

const EXTRACTION_TOOLS = [
  ToolNames.READ_FILE,
  ToolNames.GREP_SEARCH,
  ToolNames.WRITE_FILE,
  ToolNames.EDIT,
];
const EXTRACTION_MAX_TURNS = 8;
const EXTRACTION_TIMEOUT_MINUTES = 3;

/** The window has gone on with another session, and the agent would work for that one. */
export function getSessionMismatchResult(
  sessionId: string,
  expectedSessionId: string,
  now: Date,
): ExtractionResult | undefined {
  if (sessionId === expectedSessionId) return undefined;
  logger.debug('Skipping auto-memory extract: session_mismatch.');
  return {
    touchedTopics: [],
    filesTouched: [],
    skippedReason: 'session_mismatch',
    cursor: { sessionId, updatedAt: now.toISOString() },
  };
}

/** What is stored, so that the agent neither repeats nor contradicts it. */
export async function buildTopicSummaryBlock(projectRoot: string): Promise<string> {
  const [project, user] = await Promise.all([
    scanAutoMemoryTopicDocuments(projectRoot),
    scanUserAutoMemoryTopicDocuments().catch(error => {
      logger.warn(
        `User-level auto-memory scan failed; extraction agent will see project-level summaries only: ${getErrorMessage(error)}`,
      );
      return [];
    }),
  ]);
  const topics = [
    ...user.map(document => describeTopic('user', document)),
    ...project.map(document => describeTopic('project', document)),
  ];
  let room = MAX_SUMMARY_BLOCK_CHARS;
  const shown = topics.filter(topic => {
    room -= topic.length;
    return room >= 0;
  });
  const left = topics.length - shown.length;
  if (left > 0) shown.push(`${left} more are not shown: search the folders before you add a file.`);
  return shown.join('\n\n');
}

async function bumpMetadata(
  projectRoot: string,
  now: Date,
  sessionId: string,
  topics: AutoMemoryType[],
): Promise<void> {
  await updateMetadata(projectRoot, now, {
    lastExtractionAt: now.toISOString(),
    lastExtractionSessionId: sessionId,
    lastExtractionTouchedTopics: topics,
    lastExtractionStatus: topics.length > 0 ? 'updated' : 'noop',
  });
}

const MAX_TOPIC_SUMMARY_CHARS = 1_200;
/** It goes with a request after every turn. */
const MAX_SUMMARY_BLOCK_CHARS = 40_000;

function describeTopic(scope: string, document: AutoMemoryTopicDocument): string {
  const { title, relativePath, description, type, filePath, body } = document;
  const text = body === EMPTY_BODY ? '' : body;
  const isCut = text.length > MAX_TOPIC_SUMMARY_CHARS;
  const current = isCut ? `${cutText(text, MAX_TOPIC_SUMMARY_CHARS - 1)}…` : text;
  return [
    `- [${title}](${relativePath}) — ${description || '(no description)'}`,
    `  scope=${scope}`,
    `  topic=${type}`,
    `  path=${filePath}`,
    `  current=${current || '(empty)'}`,
  ].join('\n');
}

function report(
  config: Config,
  status: string,
  { filesTouched, touchedTopics, skippedReason }: ExtractionResult,
  start: Date,
): void {
  const event = new MemoryExtractEvent({
    trigger: 'auto',
    status,
    skipped_reason: skippedReason,
    patches_count: filesTouched.length,
    touched_topics: touchedTopics,
    duration_ms: Date.now() - start.getTime(),
  });
  reportSafely(() => logMemoryExtract(config, event));
}

const logger = createDebugLogger('MEMORY');
