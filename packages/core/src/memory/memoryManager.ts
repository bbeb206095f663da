/**
 * Owns all that a session does about memories by itself, and tells interfaces how it goes. The session
 * has it from the start, so the work itself is loaded when there is some.
 */
import { randomUUID } from 'node:crypto';
import type { Config } from '../config/config.ts';
import type { RelevantMemoryResult } from '../engine/client/memoryPrefetch.ts';
import { getTypedPrompts } from '../engine/conversation/typedPrompts.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import type { ExtractionParams } from './background/extraction.ts';
import type {
  ForgetMatch,
  ForgetOptions,
  ForgetResult,
  ForgetSelection,
} from './background/forgetting.ts';
import type { SkillReviewParams } from './background/skillReview.ts';
import { ExtractionQueue } from './extractionQueue.ts';
import { getPendingSkills, type MemoryTaskRecord, MemoryTasks } from './memoryTasks.ts';
import { deliveredMemories, noteDelivered } from './recall/deliveredMemories.ts';
import type { RecallOptions } from './recall/memoryRecall.ts';

export class MemoryManager {
  private readonly config: Config;
  readonly tasks: MemoryTasks;
  private readonly extractions: ExtractionQueue;
  private readonly dreamAborts = new Map<string, AbortController>();
  private isReviewing = false;
  /** How many tools had been called at the last review of skills. */
  private reviewedCalls = 0;

  constructor(config: Config) {
    this.config = config;
    this.tasks = new MemoryTasks(config);
    this.extractions = new ExtractionQueue(config, this.tasks);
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
    noteDelivered(this.config, documents);
  }

  /** A summary has taken the place of what the model had read. */
  forgetDelivered(): void {
    deliveredMemories(this.config).clear();
  }

  // After a turn

  async scheduleExtract(request: ExtractionParams): Promise<void> {
    if (this.tasks.endSignal.aborted) return;
    const { mayHoldFacts } = await import('./background/spokenWords.ts');
    const typed = getTypedPrompts(request.config);
    if (mayHoldFacts(request.history, typed)) this.extractions.add(request);
  }

  /** Tidies the project's memory when that is due. */
  async scheduleDream({
    config,
    projectRoot,
    sessionId,
  }: Omit<ExtractionParams, 'history'>): Promise<void> {
    if (this.dreamAborts.size > 0 || this.tasks.endSignal.aborted) return;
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
    const record = this.tasks.create('dream', projectRoot, 'running', id);
    this.tasks.track(this.dream(record, config, abort.signal), record);
  }

  /** Looks whether the work is worth a skill, once there is enough of it since the last time. */
  scheduleSkillReview({ config, projectRoot, history }: ExtractionParams): void {
    const client = config.getLlmClient();
    if (!client || this.tasks.endSignal.aborted || this.isReviewing) return;
    const { toolCallCount, skillsModifiedInSession } = client.completedTools;
    // They are counted anew in each session of the window.
    if (toolCallCount < this.reviewedCalls) this.reviewedCalls = 0;
    if (skillsModifiedInSession || toolCallCount - this.reviewedCalls < CALLS_PER_REVIEW) return;
    this.reviewedCalls = toolCallCount;
    this.isReviewing = true;
    const { systemInstruction, tools } = client.getChat().generationConfig;
    const instruction = { systemInstruction, tools };
    const record = this.tasks.create('skill-review', projectRoot, 'running');
    const params = { config, projectRoot, history, instruction };
    this.tasks.track(this.reviewSkills(record, params), record);
  }

  /** Asks again about skills that an earlier session has left. */
  async showPendingSkills(projectRoot: string): Promise<void> {
    const { listPendingSkills } = await import('./background/pendingSkills.ts');
    const pendingSkills = await listPendingSkills(projectRoot);
    if (pendingSkills.length === 0) return;
    const record = this.tasks.create('skill-review', projectRoot, 'pending');
    this.tasks.patch(record, { status: 'completed', metadata: { pendingSkills } });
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
    this.tasks.patch(record, { metadata: { pendingSkills } });
    if (action === 'accept') await this.config.getSkillManager()?.refreshCache();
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
    this.tasks.patch(record, { status: 'cancelled', progressText: 'Cancelled by user.' });
    abort.abort();
    return true;
  }

  /** For the end of the session. Tidying can wait for another day. */
  async close(): Promise<void> {
    for (const abort of this.dreamAborts.values()) abort.abort();
    this.extractions.clear();
    await this.tasks.close();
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

  private async reviewSkills(record: MemoryTaskRecord, params: SkillReviewParams): Promise<void> {
    try {
      const { runSkillReviewByAgent } = await import('./background/skillReview.ts');
      const result = await runSkillReviewByAgent(params, this.tasks.endSignal);
      const { systemMessage: progressText, touchedSkillFiles, pendingSkills } = result;
      this.tasks.finish(record, {
        status: 'completed',
        metadata: { touchedSkillFiles, pendingSkills },
        ...(progressText && { progressText }),
      });
      if (touchedSkillFiles.length > pendingSkills.length) {
        await this.config.getSkillManager()?.refreshCache();
      }
    } catch (error) {
      this.tasks.fail(record, error);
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
      this.tasks.finish(record, { status: 'completed', progressText: result.systemMessage });
    } catch (error) {
      this.tasks.fail(record, error);
    } finally {
      this.dreamAborts.delete(record.id);
    }
  }
}

/** Far more than a question needs. */
const CALLS_PER_REVIEW = 25;

const NO_MEMORIES: RelevantMemoryResult = { strategy: 'none', selectedDocs: [], prompt: '' };

const logger = createDebugLogger('MEMORY');
