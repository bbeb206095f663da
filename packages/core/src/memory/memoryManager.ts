/**
 * Owns all that a session does about memories by itself, and tells interfaces how it goes. The session
 * has it from the start, so the work itself is loaded when there is some.
 */
import { randomUUID } from 'node:crypto';
import type { Config } from '../config/config.ts';
import type { RelevantMemoryResult } from '../engine/client/memoryPrefetch.ts';
import type { Content } from '../engine/content/contentTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import type { ExtractionParams, ExtractionResult } from './background/extraction.ts';
import type {
  ForgetMatch,
  ForgetOptions,
  ForgetResult,
  ForgetSelection,
} from './background/forgetting.ts';
import type { SkillReviewParams } from './background/skillReview.ts';
import {
  getPendingSkills,
  type MemoryTaskPatch,
  type MemoryTaskRecord,
  type MemoryTaskType,
  updateRecord,
} from './memoryTasks.ts';
import { deliveredMemories } from './recall/deliveredMemories.ts';
import type { RecallOptions } from './recall/memoryRecall.ts';

export interface ExtractRequest {
  config: Config;
  projectRoot: string;
  sessionId: string;
  history: readonly Content[];
}

export type MemoryTaskListener = (record: MemoryTaskRecord) => void;

export class MemoryManager {
  private readonly config: Config;
  /** Oldest first. */
  private readonly tasks = new Map<string, MemoryTaskRecord>();
  private readonly listeners = new Set<MemoryTaskListener>();
  private readonly listenersOfType = new Map<MemoryTaskType, Set<MemoryTaskListener>>();
  private readonly inFlight = new Map<string, Promise<unknown>>();
  private readonly extractingProjects = new Set<string>();
  private readonly queuedExtracts = new Map<string, QueuedExtract>();
  private readonly dreamAborts = new Map<string, AbortController>();
  /** Ends the extractions when the session does. */
  private readonly end = new AbortController();
  private hasWarned = false;
  private isReviewing = false;
  /** How many tools had been called at the last review of skills. */
  private reviewedCalls = 0;

  constructor(config: Config) {
    this.config = config;
  }

  // Before a turn

  async recallRelevantMemories(
    query: string,
    options: RecallOptions,
  ): Promise<RelevantMemoryResult> {
    if (!this.config.isManagedMemoryAvailable()) return NO_MEMORIES;
    const { recallMemories } = await import('./recall/memoryRecall.ts');
    return recallMemories(this.config, query, options);
  }

  /** The model has read them. */
  noteDelivered(documents: RelevantMemoryResult['selectedDocs']): void {
    const known = deliveredMemories(this.config);
    for (const { filePath, mtimeMs } of documents) known.set(filePath, mtimeMs);
  }

  /** A summary has taken the place of what the model had read. */
  forgetDelivered(): void {
    deliveredMemories(this.config).clear();
  }

  // After a turn

  /** One extraction of a project runs at a time; of those that wait, the last one knows everything. */
  async scheduleExtract({ projectRoot, ...request }: ExtractRequest): Promise<void> {
    if (this.end.signal.aborted) return;
    const params = { ...request, projectRoot };
    const waiting = this.queuedExtracts.get(projectRoot);
    if (waiting) {
      waiting.params = params;
      return;
    }
    const record = this.createTask('extract', projectRoot, 'pending');
    this.queuedExtracts.set(projectRoot, { record, params });
    await this.startQueuedExtract(projectRoot);
  }

  /** Gives back once it runs, or when there is nothing to start. */
  async startQueuedExtract(projectRoot: string): Promise<void> {
    const queued = this.queuedExtracts.get(projectRoot);
    if (!queued || this.extractingProjects.has(projectRoot)) return;
    this.queuedExtracts.delete(projectRoot);
    this.extractingProjects.add(projectRoot);
    this.patch(queued.record, { status: 'running' });
    const run = this.extract(queued).finally(() => {
      this.extractingProjects.delete(projectRoot);
      return this.startQueuedExtract(projectRoot);
    });
    this.track(queued.record, run);
  }

  /** Tidies the project's memory when that is due. */
  async scheduleDream({
    config,
    projectRoot,
    sessionId,
  }: Omit<ExtractRequest, 'history'>): Promise<void> {
    if (this.dreamAborts.size > 0 || this.end.signal.aborted) return;
    const abort = new AbortController();
    const id = randomUUID();
    // Before the first wait, so that a second call finds it.
    this.dreamAborts.set(id, abort);
    try {
      const { isDreamDue } = await import('./background/consolidation.ts');
      const isDue = await isDreamDue(projectRoot, config.getStorage(), sessionId);
      if (!isDue || abort.signal.aborted) {
        this.dreamAborts.delete(id);
        return;
      }
    } catch (error) {
      this.dreamAborts.delete(id);
      throw error;
    }
    const record = this.createTask('dream', projectRoot, 'running', id);
    this.track(record, this.dream(record, config, abort.signal));
  }

  /** Looks whether the work is worth a skill, once there is enough of it since the last time. */
  scheduleSkillReview({ config, projectRoot, history }: ExtractRequest): void {
    const client = config.getLlmClient();
    if (!client || this.end.signal.aborted || this.isReviewing) return;
    const { toolCallCount, skillsModifiedInSession } = client.completedTools;
    // They are counted anew in each session of the window.
    if (toolCallCount < this.reviewedCalls) this.reviewedCalls = 0;
    if (skillsModifiedInSession || toolCallCount - this.reviewedCalls < CALLS_PER_REVIEW) return;
    this.reviewedCalls = toolCallCount;
    this.isReviewing = true;
    const { systemInstruction, tools } = client.getChat().generationConfig;
    const instruction = { systemInstruction, tools };
    const record = this.createTask('skill-review', projectRoot, 'running');
    this.track(record, this.reviewSkills(record, { config, projectRoot, history, instruction }));
  }

  /** Asks again about skills that an earlier session has left. */
  async showPendingSkills(projectRoot: string): Promise<void> {
    const { listPendingSkills } = await import('./background/pendingSkills.ts');
    const pendingSkills = await listPendingSkills(projectRoot);
    if (pendingSkills.length === 0) return;
    const record = this.createTask('skill-review', projectRoot, 'pending');
    this.patch(record, { status: 'completed', metadata: { pendingSkills } });
  }

  /** A skill for which this fails can be resolved later. */
  async resolvePendingSkill(
    taskId: string,
    name: string,
    action: 'accept' | 'reject',
  ): Promise<void> {
    const record = this.tasks.get(taskId);
    if (!record) {
      logger.warn(`Cannot resolve pending skill: no task ${taskId}.`);
      return;
    }
    const pending = getPendingSkills(record);
    const skill = pending.find(each => each.name === name);
    if (!skill) {
      logger.warn(`Cannot resolve pending skill "${name}": not pending on task ${taskId}.`);
      return;
    }
    const { acceptPendingSkill, rejectPendingSkill } = await import(
      './background/pendingSkills.ts'
    );
    try {
      if (action === 'accept') await acceptPendingSkill(skill, record.projectRoot);
      else await rejectPendingSkill(skill);
    } catch (error) {
      logger.warn(`Failed to ${action} pending skill "${name}": ${getErrorMessage(error)}`);
      throw error;
    }
    const pendingSkills = getPendingSkills(record).filter(each => each.name !== name);
    this.patch(record, { metadata: { pendingSkills } });
    if (action === 'accept') await this.config.getSkillManager()?.refreshCache();
  }

  /** Something else that should have ended before the session does. Nobody waits for it before. */
  addWork(run: Promise<unknown>): void {
    this.track({ id: randomUUID() }, run);
  }

  // Whoever shows the work

  /** The newest first. */
  listTasksByType(taskType: MemoryTaskType, projectRoot: string): MemoryTaskRecord[] {
    return [...this.tasks.values()]
      .filter(task => task.taskType === taskType && task.projectRoot === projectRoot)
      .reverse();
  }

  /** Gives a function that unsubscribes. */
  subscribe(listener: MemoryTaskListener, filter?: { taskType?: MemoryTaskType }): () => void {
    const taskType = filter?.taskType;
    if (!taskType) {
      this.listeners.add(listener);
      return () => void this.listeners.delete(listener);
    }
    const ofType = this.listenersOfType.get(taskType) ?? new Set();
    this.listenersOfType.set(taskType, ofType.add(listener));
    return () => {
      ofType.delete(listener);
      if (ofType.size === 0 && this.listenersOfType.get(taskType) === ofType) {
        this.listenersOfType.delete(taskType);
      }
    };
  }

  /** Only a running consolidation: extractions are short, and belong to the user's own turn. */
  cancelTask(id: string): boolean {
    const record = this.tasks.get(id);
    if (record?.taskType !== 'dream' || record.status !== 'running') return false;
    const abort = this.dreamAborts.get(id);
    if (!abort) {
      logger.warn(`Cannot cancel the consolidation ${id}: its abort handle is missing.`);
      return false;
    }
    this.patch(record, { status: 'cancelled', progressText: 'Cancelled by user.' });
    abort.abort();
    return true;
  }

  // The end

  /** True once everything that runs now has ended; false when the time is over before that. */
  async drain({ timeoutMs = 0 }: { timeoutMs?: number } = {}): Promise<boolean> {
    if (this.inFlight.size === 0) return true;
    const all = Promise.allSettled(this.inFlight.values()).then(() => true);
    if (timeoutMs <= 0) return all;
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<boolean>(resolve => {
      timer = setTimeout(() => resolve(false), timeoutMs);
    });
    return Promise.race([all, late]).finally(() => clearTimeout(timer));
  }

  /** What was just learned may still be written down; tidying can wait for another day. */
  async close(): Promise<void> {
    for (const abort of this.dreamAborts.values()) abort.abort();
    this.queuedExtracts.clear();
    await this.drain({ timeoutMs: CLOSE_LIMIT_MS });
    this.end.abort();
    await this.drain({ timeoutMs: ABORT_LIMIT_MS });
  }

  // What the user asks for

  async selectForgetCandidates(
    projectRoot: string,
    request: string,
    options?: ForgetOptions,
  ): Promise<ForgetSelection> {
    const { selectManagedAutoMemoryForgetCandidates } = await import('./background/forgetting.ts');
    return selectManagedAutoMemoryForgetCandidates(projectRoot, request, options);
  }

  async forgetMatches(
    projectRoot: string,
    matches: readonly ForgetMatch[],
    options: Pick<ForgetOptions, 'abortSignal'> = {},
  ): Promise<Omit<ForgetResult, 'query'>> {
    const { removeMatches } = await import('./background/forgetting.ts');
    const result = await removeMatches(projectRoot, matches, options.abortSignal);
    // The running conversation must not go on as if nothing had been said.
    if (result.removedEntries.length > 0) {
      const { refreshMemoryInstruction } = await import('./store/memoryRefresh.ts');
      await refreshMemoryInstruction(this.config);
    }
    return result;
  }

  async buildConsolidationPrompt(memoryRoot: string, transcriptDirectory: string): Promise<string> {
    const { buildConsolidationTask } = await import('./background/memoryAgentPrompts.ts');
    return buildConsolidationTask(memoryRoot, transcriptDirectory);
  }

  /** The main conversation has tidied the memory. */
  async writeDreamManualRun(projectRoot: string, sessionId: string): Promise<void> {
    const { finishTidying, updateDreamMetadataResult } = await import(
      './background/consolidation.ts'
    );
    await finishTidying(projectRoot);
    await updateDreamMetadataResult(projectRoot, new Date(), [], sessionId);
  }

  // Inside

  private async extract({ record, params }: QueuedExtract): Promise<void> {
    try {
      const { runAutoMemoryExtract } = await import('./background/extraction.ts');
      const result = await runAutoMemoryExtract(params, this.end.signal);
      await this.noteExtracted(record, result, params.sessionId);
    } catch (error) {
      this.fail(record, error);
    }
  }

  private async noteExtracted(
    record: MemoryTaskRecord,
    { skippedReason, filesTouched, touchedTopics }: ExtractionResult,
    sessionId: string,
  ): Promise<void> {
    const { readWrittenMemories } = await import('./background/writtenMemories.ts');
    const written = await readWrittenMemories(filesTouched);
    // The conversation from which they come knows what they say, if it is still the same.
    if (sessionId === this.config.getSessionId()) this.noteDelivered(written);
    const titles = written.map(({ title }) => title);
    this.patch(record, {
      status: skippedReason ? 'skipped' : 'completed',
      ...(titles.length > 0 && { progressText: titles.join(', ') }),
      metadata: { touchedTopics, ...(skippedReason && { skippedReason }) },
    });
  }

  private async reviewSkills(record: MemoryTaskRecord, params: SkillReviewParams): Promise<void> {
    try {
      const { runSkillReviewByAgent } = await import('./background/skillReview.ts');
      const result = await runSkillReviewByAgent(params, this.end.signal);
      const { systemMessage: progressText, touchedSkillFiles, pendingSkills } = result;
      this.finish(record, {
        status: 'completed',
        metadata: { touchedSkillFiles, pendingSkills },
        ...(progressText && { progressText }),
      });
      if (touchedSkillFiles.length > pendingSkills.length) {
        await this.config.getSkillManager()?.refreshCache();
      }
    } catch (error) {
      this.fail(record, error);
    } finally {
      this.isReviewing = false;
    }
  }

  private async dream(
    record: MemoryTaskRecord,
    config: Config,
    signal: AbortSignal,
  ): Promise<void> {
    try {
      const { runManagedAutoMemoryDream } = await import('./background/consolidation.ts');
      const { projectRoot } = record;
      const result = await runManagedAutoMemoryDream(projectRoot, new Date(), config, signal, {
        recordMetadata: true,
      });
      this.finish(record, { status: 'completed', progressText: result.systemMessage });
    } catch (error) {
      this.fail(record, error);
    } finally {
      this.dreamAborts.delete(record.id);
    }
  }

  private fail(record: MemoryTaskRecord, error: unknown): void {
    const message = getErrorMessage(error);
    const isEnding = this.end.signal.aborted;
    this.finish(record, { status: isEnding ? 'cancelled' : 'failed', error: message });
    if (isEnding || record.status === 'cancelled') return;
    logger.warn(`The task "${record.taskType}" failed:`, error);
    // Once: it will be the same after every turn.
    if (this.hasWarned || !hasErrorCode(error, ...DISK_PROBLEMS)) return;
    this.hasWarned = true;
    this.config.warnings.push(`Nothing new can be remembered: ${message}`);
  }

  /** What the user has cancelled stays so, however the run behind it ends. */
  private finish(record: MemoryTaskRecord, patch: MemoryTaskPatch): void {
    if (record.status !== 'cancelled') this.patch(record, patch);
  }

  private createTask(
    taskType: MemoryTaskType,
    projectRoot: string,
    status: MemoryTaskRecord['status'],
    id: string = randomUUID(),
  ): MemoryTaskRecord {
    const record = { id, taskType, projectRoot, status, updatedAt: '' };
    this.tasks.set(id, record);
    for (const old of this.tasks.values()) {
      if (this.tasks.size <= MAX_TASKS) break;
      if (!this.inFlight.has(old.id) && old !== record) this.tasks.delete(old.id);
    }
    this.patch(record, {});
    return record;
  }

  private patch(record: MemoryTaskRecord, patch: MemoryTaskPatch): void {
    updateRecord(record, patch);
    for (const listener of [
      ...this.listeners,
      ...(this.listenersOfType.get(record.taskType) ?? []),
    ]) {
      listener(record);
    }
  }

  private track({ id }: Pick<MemoryTaskRecord, 'id'>, run: Promise<unknown>): void {
    const settled = run
      .catch(error => logger.warn('Background work on the memory failed:', error))
      .finally(() => this.inFlight.delete(id));
    this.inFlight.set(id, settled);
  }
}

/** Far more than a question needs. */
const CALLS_PER_REVIEW = 25;

interface QueuedExtract {
  record: MemoryTaskRecord;
  params: ExtractionParams;
}

const NO_MEMORIES: RelevantMemoryResult = { strategy: 'none', selectedDocs: [], prompt: '' };

const DISK_PROBLEMS = ['EACCES', 'EPERM', 'EROFS', 'ENOSPC', 'EDQUOT', 'ENOTDIR', 'EEXIST'];

/** Whoever leaves is back at the shell within five seconds. */
const CLOSE_LIMIT_MS = 3_500;
const ABORT_LIMIT_MS = 500;
/** Interfaces show the last few. */
const MAX_TASKS = 100;

const logger = createDebugLogger('MEMORY');
