/** Lets several models compete for one task, and takes over the result that the user has chosen. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { noteTypedPrompt } from '../../engine/conversation/typedPrompts.ts';
import {
  GitWorktreeService,
  type WorktreeOutcome,
} from '../../git/worktrees/gitWorktreeService.ts';
import { hideUserPromptSubmitContext } from '../../hooks/promptContext.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  ArenaSessionStartedEvent,
  makeArenaAgentCompletedEvent,
  makeArenaSessionEndedEvent,
} from '../../telemetry/events/arenaEvents.ts';
import {
  logArenaAgentCompleted,
  logArenaSessionEnded,
  logArenaSessionStarted,
} from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { isSettled } from '../runtime/agentStatus.ts';
import { detectBackend } from '../runtime/inProcessBackend.ts';
import { summarizeDiff } from './agentDiff.ts';
import { ArenaEventEmitter } from './arenaEvents.ts';
import {
  type ArenaModel,
  type ControlSignalType,
  deriveWorktreeDirName,
  toSafeId,
  writeControlSignal,
} from './arenaFiles.ts';
import { type ArenaAgentResult, type ArenaAgentState, isSuccess } from './arenaResult.ts';
import { ArenaSession } from './arenaSession.ts';

/**
 * Checked in `validateStartOptions` before any worktree is made.
 */
export const MAX_ARENA_MODELS = 5;

export type ArenaOutcome = WorktreeOutcome & {
  /** Git can't take these files and folders over. Their worktree stays. */
  left?: { folder: string; files: readonly string[] };
};

export interface ArenaStartOptions {
  models: readonly ArenaModel[];
  /** Each agent gets it as it is. */
  task: string;
  /**
   * Handed to `detectBackend`, which may answer with a warning for the user.
   */
  displayMode?: string;
}

/**
 * Holds at most one arena at a time. `start` opens it, `cancel` stops the work but leaves it open,
 * `applyAgentResult` takes one result over, and `cleanup` or `cleanupRuntime` closes it. Taking a
 * result over does not close the arena: that remains a call of its own.
 */
export class ArenaManager {
  /**
   * One emitter for all arenas of this manager, so listeners stay attached from one to the next.
   */
  readonly emitter = new ArenaEventEmitter();
  private readonly config: Config;
  private readonly arenaBaseDir: string;
  private session: ArenaSession | undefined;
  /**
   * Covers the time in which `start` already runs but `session` is not set yet.
   */
  private isStarting = false;
  private isCancelled = false;
  /**
   * Guards `reportEnd`, which several ways of ending call one after another.
   */
  private isEndReported = false;
  /** Holds what could not be taken over. */
  private keptWorktree: string | undefined;

  constructor(config: Config) {
    this.config = config;
    const { worktreeBaseDir } = config.getAgentsSettings().arena ?? {};
    // Without a configured folder, arenas go below the global one, outside the project.
    this.arenaBaseDir = worktreeBaseDir
      ? Storage.resolvePath(worktreeBaseDir, config.getTargetDir())
      : join(Storage.getGlobalTarnDir(), 'arena');
  }

  /** Done when all agents are at work. Fails before anything is created, or leaves nothing. */
  async start(options: ArenaStartOptions): Promise<void> {
    const { models, task, displayMode } = options;
    validateStartOptions(options);
    // Looking at `session` alone would not do: it is set after an `await`, so two calls in quick
    // succession would both get through.
    if (this.session || this.isStarting) {
      throw new Error('An arena is open already. Choose a result, or end it with /arena stop.');
    }
    this.isStarting = true;
    try {
      const { config, arenaBaseDir } = this;
      const sourceRepoPath = await findRepository(config);
      const sessionId = randomUUID();
      const dirName = deriveWorktreeDirName(arenaBaseDir, sessionId);
      const { backend, warning } = detectBackend(displayMode, config);
      const session = new ArenaSession({
        config,
        emitter: this.emitter,
        backend,
        sessionId,
        dirName,
        sourceRepoPath,
        service: new GitWorktreeService(sourceRepoPath, arenaBaseDir),
        folder: join(arenaBaseDir, dirName),
        models,
        task,
      });
      // Set before any worktree exists, because `tell` and `getTask` read it and the catch below
      // needs it to clean up what was half made.
      this.session = session;
      // These three belong to the previous arena. A kept worktree left in place would be passed to
      // the wrong cleanup.
      this.isCancelled = false;
      this.isEndReported = false;
      this.keptWorktree = undefined;
      const hint = backend.getAttachHint();
      if (warning) this.tell('warning', warning);
      if (hint) this.tell('info', `To view agent panes, run: ${hint}`);
      // The judge of the automatic mode has to know what the user wants.
      noteTypedPrompt(config, this.getTask());
      // The agents work in these folders, so all of this comes before `startAgents`.
      await session.createWorktrees();
      reportSafely(() =>
        logArenaSessionStarted(
          config,
          new ArenaSessionStartedEvent({
            arena_session_id: sessionId,
            task_length: task.length,
            model_ids: models.map(({ modelId }) => modelId),
          }),
        ),
      );
      await session.startAgents();
    } catch (error) {
      // When the repository check has failed, there is no session, hence nothing to report or
      // remove.
      if (this.session) {
        // Comes before `cleanup`, which would otherwise report a failed start as `discarded`: only
        // the first report counts.
        this.reportEnd(this.isCancelled ? 'cancelled' : 'failed');
        await this.cleanup();
      }
      throw error;
    } finally {
      this.isStarting = false;
    }
  }

  isOpen(): boolean {
    return this.session !== undefined;
  }

  isRunning(): boolean {
    // False without an arena, since there are no states to look at.
    return this.getAgentStates().some(({ status }) => !isSettled(status));
  }

  getAgentState(agentId: string): ArenaAgentState | undefined {
    return this.session?.agents.get(agentId)?.get();
  }

  getAgentStates(): ArenaAgentState[] {
    return this.session?.getStates() ?? [];
  }

  getArenaSessionDir(): string | undefined {
    return this.session?.setup.folder;
  }

  /** As the user has typed it. */
  getTask(): string {
    return hideUserPromptSubmitContext(this.session?.setup.task ?? '');
  }

  async waitForAllAgentsSettled(timeoutMs?: number): Promise<boolean> {
    // With no arena there is nothing to wait for, which counts as settled.
    return (await this.session?.waitForAllAgentsSettled(timeoutMs)) ?? true;
  }

  /** What each has changed, and how it went about it. */
  async getResults(): Promise<ArenaAgentResult[]> {
    return (await this.session?.collectResults()) ?? [];
  }

  /** It is read with the next look at the folder. */
  async sendControlSignal(agentId: string, type: ControlSignalType, reason: string): Promise<void> {
    const { session } = this;
    // An unknown agent is logged and not thrown, so the caller can't tell it from a signal that
    // was sent.
    if (!session?.agents.has(agentId)) {
      logger.warn(`Cannot send control signal: agent ${agentId} not found`);
      return;
    }
    await writeControlSignal(session.setup.folder, agentId, type, reason);
  }

  /** Stops all that still work. The results of the others can still be chosen. */
  async cancel(): Promise<void> {
    const { session } = this;
    if (!session) return;
    // Set first, so the report at the end says `cancelled`.
    this.isCancelled = true;
    session.cancel();
    // Waits 3 seconds at most, so an agent that does not settle can't block the user.
    await session.waitForAllAgentsSettled(CANCEL_WAIT_MS);
    // One more look after the agents had time to settle. Its failure is ignored, because polling
    // has to stop in any case.
    await session.poll().catch(() => {});
    session.stopPolling();
  }

  /** Removes worktrees, branches and files as well. */
  async cleanup(): Promise<void> {
    // Kept in a local variable, since `cleanupRuntime` clears the field and the setup is still
    // needed afterwards.
    const { session } = this;
    await this.cleanupRuntime();
    if (!session || !existsSync(session.setup.folder)) return;
    const { service, dirName } = session.setup;
    // A worktree that `applyAgentResult` has marked is passed along, as it holds files that git
    // could not take over.
    const { errors } = await service.cleanupSession(dirName, this.keptWorktree);
    // By now the arena is closed, so a new one can be started even if something could not be
    // removed.
    if (errors.length > 0) throw new Error(errors.join('\n'));
  }

  async cleanupRuntime(): Promise<void> {
    const { session } = this;
    if (!session) return;
    // Does nothing if an end was reported before, for example `selected`.
    this.reportEnd(this.isCancelled ? 'cancelled' : 'discarded');
    // The field is cleared after closing, so `start` refuses a new arena until the old one has let
    // go.
    await session.close();
    this.session = undefined;
  }

  /** No result was chosen or given up yet: the window may have been closed by mistake, so all of them stay. */
  endWithSession(): Promise<void> {
    return this.cleanupRuntime();
  }

  /** All of it or nothing: what the user has changed meanwhile stays as it is. */
  async applyAgentResult(agentId: string): Promise<ArenaOutcome> {
    const { session, config } = this;
    const state = this.getAgentState(agentId);
    if (!session || !state) return { success: false, error: `Agent ${agentId} not found` };
    const { status, worktree, model } = state;
    // An agent that is still at work, has failed or was cancelled has nothing to take over.
    if (!isSuccess(status)) {
      const error = `Agent ${agentId} has not completed (current status: ${status})`;
      return { success: false, error };
    }
    // Collected anew, and then held against what the user has compared. A worktree that has
    // changed since is refused, so nobody gets files that he has not seen.
    const results = await session.collectResults();
    const result = results.find(it => it.agentId === agentId);
    if (result && !(await session.isAsCompared(result))) {
      const error = 'its files have changed since you compared them. Look at them again';
      return { success: false, error };
    }
    // The summary is preferred, and the lines of the diff serve when git gave none.
    const { files } = result?.diffSummary ?? summarizeDiff(result?.diff ?? '');
    // A rewind takes them back.
    for (const file of files) {
      // Has to happen before the changes are applied: afterwards the former content of these files
      // would be gone. The paths start at the top of the repository and are joined to it.
      await config.getFileHistoryService()?.trackEdit(join(session.setup.sourceRepoPath, file));
    }
    const outcome = await session.setup.service.applyWorktreeChanges(worktree.path);
    if (!outcome.success) return outcome;
    // Reported after success only, so the user can choose again after a failed attempt. The later
    // `discarded` of the cleanup is then ignored.
    this.reportEnd('selected', model.modelId);
    // Without an answer of git, there may be some.
    const left = await session.setup.service
      .findUnappliedWork(worktree.path)
      .catch(() => undefined);
    // An empty list means that all was taken over. If git could not answer, `left` is undefined:
    // the worktree is kept too, and the outcome names its folder with no files.
    if (left?.length === 0) return outcome;
    this.keptWorktree = worktree.path;
    return { ...outcome, left: { folder: worktree.path, files: left ?? [] } };
  }

  private tell(type: 'warning' | 'info', message: string): void {
    const sessionId = this.session?.setup.sessionId ?? '';
    this.emitter.emit('session_update', { sessionId, type, message, timestamp: Date.now() });
  }

  /** Once for each arena. */
  private reportEnd(status: string, winner?: string): void {
    const { session, config } = this;
    if (this.isEndReported || !session) return;
    // Set before anything is logged, so a second call finds it.
    this.isEndReported = true;
    const { sessionId, backend } = session.setup;
    // Read once, so that the events of the agents and the counts of the arena rest on the same
    // states.
    const states = session.getStates();
    for (const { agentId, model, status: agentStatus, stats } of states) {
      const event = makeArenaAgentCompletedEvent({
        arena_session_id: sessionId,
        agent_session_id: agentId,
        status: agentStatus,
        agent_model_id: model.modelId,
        duration_ms: stats.totalDurationMs,
        rounds: stats.rounds,
        total_tokens: stats.totalTokens,
        input_tokens: stats.inputTokens,
        output_tokens: stats.outputTokens,
        tool_calls: stats.totalToolCalls,
        successful_tool_calls: stats.successfulToolCalls,
        failed_tool_calls: stats.failedToolCalls,
      });
      reportSafely(() => logArenaAgentCompleted(config, event));
    }
    // The three counts need not add up to `agent_count`: an agent in none of these states appears
    // in the total alone.
    const count = (isMeant: (state: ArenaAgentState) => boolean) => states.filter(isMeant).length;
    const event = makeArenaSessionEndedEvent({
      arena_session_id: sessionId,
      status,
      display_backend: backend.type,
      duration_ms: Date.now() - session.startedAt,
      agent_count: states.length,
      completed_agents: count(state => isSuccess(state.status)),
      failed_agents: count(state => state.status === 'failed'),
      cancelled_agents: count(state => state.status === 'cancelled'),
      ...(winner && { winner_model_id: winner }),
    });
    // Comes after the events of the agents, as the closing one of the arena.
    reportSafely(() => logArenaSessionEnded(config, event));
  }
}

/**
 * Stands below the class, which works because it is read when `cancel` runs, not when the class is
 * defined.
 */
const CANCEL_WAIT_MS = 3_000;

/** Each failure is a sentence for the user. */
/** Fails with what the user has to know. To be asked before he is. */
export async function assertArenaCanStart(
  config: Config,
  options: ArenaStartOptions,
): Promise<void> {
  // Takes the same two steps as `start`, which repeats them because trust, mode or folder can
  // change in between. The path found is of no use here.
  validateStartOptions(options);
  await findRepository(config);
}

export function validateStartOptions({ models, task }: ArenaStartOptions): void {
  if (models.length < 2) throw new Error('Arena requires at least 2 models to compare');
  if (models.length > MAX_ARENA_MODELS) {
    throw new Error(`Arena supports a maximum of ${MAX_ARENA_MODELS} models`);
  }
  // A task of blanks counts as none.
  if (!task.trim()) throw new Error('Arena requires a task/prompt');
  const ids = models.map(({ modelId }) => modelId);
  // Checked before the collisions: the same id twice would also collide, and the user would get
  // the less fitting advice.
  if (new Set(ids).size < ids.length) throw new Error('Arena models must have unique identifiers');
  const safeIds = ids.map(toSafeId);
  // Finds each id whose safe form came up earlier. `a/b`, `c`, `a:b` become `a_b`, `c`, `a_b`: the
  // third is first found at 0, which is below 2, so `a:b` is reported and `a/b` is not.
  const colliding = ids.filter((_, index) => safeIds.indexOf(safeIds[index] ?? '') < index);
  if (colliding.length > 0) {
    throw new Error(
      `Arena model IDs collide after path normalization: ${colliding.join(', ')}. Choose model IDs that remain unique when special characters (/ \\ : etc.) are replaced.`,
    );
  }
}

/**
 * Trust is asked first, before git is run in the folder at all.
 */
async function findRepository(config: Config): Promise<string> {
  if (!mayRunProjectCode(config.isTrustedFolder())) {
    throw new Error('An arena needs worktrees, which are made only in a folder that you trust.');
  }
  // Agents below a parent in plan mode stay in it, so they would have nothing to compare.
  if (config.getApprovalMode() === ApprovalMode.PLAN) {
    throw new Error('Plan mode is on, so no model could change anything. Leave it first.');
  }
  // The top is used, not the current folder, so an arena can also be started from a subfolder.
  const top = await new GitWorktreeService(config.getTargetDir()).getRepoTopLevel();
  if (top) return top;
  throw new Error('An arena needs a git repository, and this folder is not in one.');
}

const logger = createDebugLogger('ARENA');
