/** The user has sent the prompt on which work was done ahead: its files and its words now count. */
import { stat } from 'node:fs/promises';
import type { Config } from '../../config/config.ts';
import type { FileReadCache } from '../../files/fileReadCache.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { SpeculationEvent } from '../../telemetry/events/conversationEvents.ts';
import { logSpeculation } from '../../telemetry/loggers.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { repairOrphanedToolUseTurns } from '../chat/historyRepair.ts';
import type { LlmClient } from '../client/llmClient.ts';
import { createPromptWork } from '../client/promptWork.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type { TakenOverWork, WorkAhead } from '../conversation/workAhead.ts';
import { hasSeenOtherState } from './earlierLooks.ts';
import type { OverlayFileSystem } from './overlayFileSystem.ts';
import { canRunAhead, type Speculation } from './speculationRunner.ts';

export interface SpeculationBoundary {
  reason: string;
  /** In milliseconds, like the next one. */
  completedAt: number;
}

export interface SpeculationState {
  startTime: number;
  /** The call at which the work had to end. */
  boundary?: SpeculationBoundary | undefined;
  overlayFs?: Pick<OverlayFileSystem, 'applyToReal' | 'restoreReal' | 'cleanup'> | undefined;
  messages: readonly Content[];
  status: 'running' | 'finished' | 'stopped' | 'failed' | 'completed';
  /** The next prompt that the user may want to send. */
  pipelinedSuggestion?: string | undefined;
}

export interface AcceptedSpeculation {
  filesApplied: string[];
  messages: Content[];
  boundary: SpeculationBoundary | undefined;
  timeSavedMs: number;
  nextSuggestion: string | undefined;
}

/** Writes the files and appends the messages. The overlay is gone afterwards, whatever happens. */
export async function acceptSpeculation(
  state: SpeculationState,
  client: Pick<LlmClient, 'addHistory'>,
): Promise<AcceptedSpeculation> {
  const { boundary, overlayFs, startTime } = state;
  const timeSavedMs = Math.max(0, (boundary?.completedAt ?? Date.now()) - startTime);
  try {
    const filesApplied = (await overlayFs?.applyToReal()) ?? [];
    const messages = ensureToolResultPairing(state.messages);
    // What the model has not read yet goes out with the next request.
    const isRead = getResults(messages.at(-1)).length === 0;
    try {
      for (const message of isRead ? messages : messages.slice(0, -1)) {
        await client.addHistory(message);
      }
    } catch (error) {
      // Files must not have changed without a word in the conversation.
      await overlayFs?.restoreReal();
      throw error;
    }
    state.status = 'completed';
    const nextSuggestion = state.pipelinedSuggestion;
    return { filesApplied, messages, boundary, timeSavedMs, nextSuggestion };
  } finally {
    await overlayFs?.cleanup();
  }
}

function getResults(message: Content | undefined): Part[] {
  return message?.parts?.filter(part => part.functionResponse) ?? [];
}

/** No call may stand there without its answer. At the end, nothing was made of them yet. */
export function ensureToolResultPairing(messages: readonly Content[]): Content[] {
  const paired = [...messages];
  const last = paired.at(-1);
  if (last?.role === 'model' && last.parts?.some(part => part.functionCall)) {
    const parts = last.parts.filter(part => !part.functionCall);
    paired.splice(-1, 1, ...(parts.length > 0 ? [{ ...last, parts }] : []));
  }
  repairOrphanedToolUseTurns(paired);
  return paired;
}

/** For the conversation in which the prompt was sent. */
export function offerWork(config: Config, speculation: Speculation): WorkAhead {
  return {
    async takeOver(promptId, signal) {
      speculation.keepGoing();
      await waitFor(speculation.done, signal);
      const work = signal.aborted
        ? undefined
        : await takeOver(config, speculation, promptId, signal);
      if (!work) await dropSpeculation(config, speculation, signal.aborted ? 'dropped' : 'failed');
      return work;
    },
    drop: () => void dropSpeculation(config, speculation),
  };
}

export async function dropSpeculation(
  config: Config,
  speculation: Speculation,
  outcome: 'dropped' | 'failed' = 'dropped',
): Promise<void> {
  report(config, speculation, outcome, 0);
  await speculation.drop();
}

async function takeOver(
  config: Config,
  speculation: Speculation,
  promptId: string,
  signal: AbortSignal,
): Promise<TakenOverWork | undefined> {
  const client = config.getLlmClient();
  const { status, overlayFs } = speculation;
  const isUsable = status === 'finished' || status === 'stopped';
  if (!client || !isUsable || !canRunAhead(config)) return undefined;
  if (!isUnchanged(config, client, speculation)) return undefined;
  try {
    const changes = await overlayFs.readChanges();
    if (changes.some(({ path }) => isRestricted(config, path))) return undefined;
    if (await hasSeenOtherState(speculation, signal)) return undefined;
    const files = config.getFileHistoryService();
    await files?.makeSnapshot(promptId);
    for (const { path } of changes) await files?.trackEdit(path);
    const known = await readKnownFiles(speculation, changes);
    const { messages } = await acceptSpeculation(speculation, client);
    record(config, speculation, messages, promptId);
    const attribution = config.getCommitAttributionService();
    for (const { path, original, content } of changes) {
      attribution.recordEdit(path, original?.toString() ?? null, content.toString());
    }
    await updateReadCache(config.getFileReadCache(), speculation, known);
    // What goes on from here belongs to this prompt.
    client.work = createPromptWork();
    client.loopDetector.reset(promptId);
    report(config, speculation, 'accepted', changes.length);
    return { messages, openResults: getResults(messages.at(-1)), calls: speculation.calls };
  } catch (error) {
    logger.warn('Work that was done ahead could not be taken over:', error);
    return undefined;
  }
}

/** Another model would answer otherwise, and another mode may ask before a file changes. */
function isUnchanged(
  config: Config,
  client: LlmClient,
  { base, approvalMode, model }: Speculation,
): boolean {
  const history = client.getHistoryShallow();
  return (
    config.getApprovalMode() === approvalMode &&
    config.getModel() === model &&
    history.length === base.length &&
    history.every((entry, index) => entry === base[index])
  );
}

/** The rules may be others than when the work was done. */
function isRestricted(config: Config, filePath: string): boolean {
  const call = { toolName: ToolNames.EDIT, filePath, cwd: config.getTargetDir() };
  const rules = config.getPermissionManager();
  return (
    rules?.findMatchingDenyRule(call) !== undefined || rules?.hasMatchingAskRule(call) === true
  );
}

/** As in any other turn, so that the session can be resumed, exported and taken back. */
function record(
  config: Config,
  { calls }: Speculation,
  messages: readonly Content[],
  promptId: string,
): void {
  const recorder = config.getChatRecordingService();
  const model = config.getModel();
  for (const [index, { role, parts = [] }] of messages.entries()) {
    if (index === 0) recorder?.recordUserMessage(parts, undefined, undefined, undefined, promptId);
    else if (role === 'model') recorder?.recordAssistantTurn({ model, message: parts });
    else {
      for (const part of parts) {
        const call = calls.get(part.functionResponse?.id ?? '');
        if (!call) continue;
        const { status, response } = call;
        const { callId, executionStatus, resultDisplay, error, errorType } = response;
        recorder?.recordToolResult([part], {
          callId,
          status,
          executionStatus,
          resultDisplay,
          error,
          errorType,
          persistedOutputFiles: response.persistedOutputFiles,
          artifacts: response.artifacts,
        });
      }
    }
  }
  if (getResults(messages.at(-1)).length === 0) recorder?.recordBranchCheckpoint();
}

type Change = Awaited<ReturnType<OverlayFileSystem['readChanges']>>[number];

/** Whether the model knows all of a file that it has changed. Asked while the overlay is there. */
async function readKnownFiles(
  { own }: Speculation,
  changes: readonly Change[],
): Promise<ReadonlyMap<string, boolean>> {
  const cache = own?.getFileReadCache();
  const known = new Map<string, boolean>();
  for (const { path, place } of changes) {
    const check = cache?.check(await stat(place, { bigint: true }));
    known.set(path, check !== undefined && 'entry' in check && check.entry.wasReadWhole);
  }
  return known;
}

async function updateReadCache(
  cache: FileReadCache,
  { own }: Speculation,
  known: ReadonlyMap<string, boolean>,
): Promise<void> {
  if (own) cache.takeOver(own.getFileReadCache());
  for (const [path, full] of known) {
    // Another program may have taken it away at once.
    const status = await stat(path, { bigint: true }).catch(() => undefined);
    if (status) cache.recordRead(path, status, { full, cacheable: false });
  }
}

function report(
  config: Config,
  { startTime, boundary, requestCount, calls, pipelinedSuggestion }: Speculation,
  outcome: 'accepted' | 'dropped' | 'failed',
  filesWritten: number,
): void {
  const event = new SpeculationEvent({
    outcome,
    turns_used: requestCount,
    files_written: filesWritten,
    tool_use_count: calls.size,
    duration_ms: (boundary?.completedAt ?? Date.now()) - startTime,
    // The kind alone: what follows can hold a command.
    ...(boundary && { boundary_type: boundary.reason.split(':', 1)[0] ?? '' }),
    had_pipelined_suggestion: pipelinedSuggestion !== undefined,
  });
  logSpeculation(config, event);
}

async function waitFor(work: Promise<void>, signal: AbortSignal): Promise<void> {
  const aborted = new Promise<void>(resolve => {
    signal.addEventListener('abort', () => resolve(), { once: true });
  });
  if (!signal.aborted) await Promise.race([work, aborted]);
}

const logger = createDebugLogger('SPECULATION');
