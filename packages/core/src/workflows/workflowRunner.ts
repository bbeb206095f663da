/** Runs a workflow script: in a process of its own, with agents of the session. */
import { randomBytes } from 'node:crypto';
import type { Config } from '../config/config.ts';
import { deriveStayingConfig } from '../config/derivedConfig.ts';
import { WorkflowRunEvent } from '../telemetry/events/toolEvents.ts';
import { logWorkflowRun } from '../telemetry/loggers.ts';
import { reportSafely } from '../telemetry/reportSafely.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { readProcStartToken } from '../utils/process/processIdentity.ts';
import { getProcessPlace } from '../utils/process/processOwner.ts';
import { formatDuration } from '../utils/text/formatters.ts';
import { dispatchAgent } from './dispatchAgent.ts';
import { DispatchScheduler } from './dispatchScheduler.ts';
import {
  getWorkflowTaskMutationKey,
  markWorkflowRunPersistenceActive,
  tryWithWorkflowTaskMutation,
} from './mutationClaims.ts';
import type { WorkflowRunEntry, WorkflowStartMode } from './runEntry.ts';
import { CallKeys, NO_REPLAY, type ReplayState, RunJournal, readReplay } from './runJournal.ts';
import { announceEnd, getRunName } from './runNotifications.ts';
import type { RunHandle, WorkflowRunRegistry } from './runRegistry.ts';
import { writeWorkflowSnapshot } from './runSnapshots.ts';
import type { AgentAnswer, AgentCall } from './sandboxMessages.ts';
import {
  type CompiledWorkflow,
  compileWorkflowScript,
  describeWorkflowCompileError,
  validateArgs,
  WORKFLOW_SCRIPT_FILENAME,
  WorkflowScriptNotLaunchedError,
} from './scriptCompiler.ts';
import {
  persistInlineWorkflowScript,
  readWorkflowFileSecurely,
  resolveSavedWorkflowNameForPath,
} from './scriptFiles.ts';
import { runInSandbox, type SandboxHost } from './scriptSandbox.ts';
import { WallClockWatchdog } from './wallClockWatchdog.ts';
import { parkApprovals } from './workflowApprovals.ts';
import { WorkflowBudget, WorkflowBudgetExceededError } from './workflowBudget.ts';
import {
  resolveConcurrencyLimit,
  resolveMaxAgentsPerRun,
  resolveMaxWallClockMs,
} from './workflowLimits.ts';

/**
 * With both a path and a script, the path wins. In the same way resumeFromRunId goes before
 * sourceRunId as the source noted in the entry.
 */
export interface WorkflowStart {
  /** One of the two. */
  script?: string | undefined;
  scriptPath?: string | undefined;
  args?: unknown;
  /** Its finished calls need not run again. */
  resumeFromRunId?: string | undefined;
  /** That of a run which is not resumed, but done once more. */
  sourceRunId?: string | undefined;
  /**
   * When missing, it follows from the rest: "resume" with resumeFromRunId, else "saved" for a file
   * that belongs to a saved workflow, else "fresh".
   */
  startMode?: WorkflowStartMode;
  toolUseId?: string | undefined;
  description?: string | undefined;
  isBackgrounded?: boolean;
  /** A file may have changed since the user saw it. */
  approvedScript?: string | undefined;
  /**
   * Missing or not positive, it leaves the limit to the environment or the default.
   */
  maxWallClockMs?: number;
}

export interface WorkflowRunHandle extends RunHandle {
  readonly runId: string;
  readonly entry: WorkflowRunEntry;
}

/** Fails when the script is not launched. What happens later stands in the entry. */
export async function startWorkflow(
  config: Config,
  start: WorkflowStart,
): Promise<WorkflowRunHandle> {
  const { resumeFromRunId } = start;
  // A new run has an id that nobody else knows yet, so there is nothing to claim.
  if (!resumeFromRunId) return await launch(config, start);
  const key = getWorkflowTaskMutationKey(config, resumeFromRunId);
  // The claim lies on the old run and lasts until the new one is launched, not until it ends:
  // launch gives back the handle while the script is still at work.
  const claimed = await tryWithWorkflowTaskMutation(key, () => launch(config, start));
  if (claimed.acquired) return claimed.value;
  throw new Error(`Workflow run ${resumeFromRunId} is already being modified.`);
}

/**
 * Checks everything that can stop a start, then builds the entry and hands it to a WorkflowRun.
 * The script is read once, and this same text is compared, compiled and stored, so a later change
 * of the file has no effect on the run.
 */
async function launch(config: Config, start: WorkflowStart): Promise<WorkflowRunHandle> {
  // The registry is started with the first workflow of a session.
  if (!config.getWorkflowRunRegistry()) await config.startService('workflowRunRegistry');
  const registry = config.getWorkflowRunRegistry();
  if (!registry) throw new Error('This session runs no workflows.');
  const { resumeFromRunId: sourceRunId = start.sourceRunId, args } = start;
  const runId = `wf_${randomBytes(8).toString('hex')}`;
  // The id is reserved before the first slow step. From here on, each failure has to go through
  // the catch below, which gives the reservation back.
  const abortController = registry.reserveStart(runId);
  try {
    const script = start.scriptPath
      ? await readWorkflowFileSecurely(start.scriptPath, config)
      : (start.script ?? '');
    // Without an approved text the script is compared with itself and passes.
    if (script !== (start.approvedScript ?? script)) {
      throw new Error('The script has changed since it was approved. Call the tool once more.');
    }
    // Script and arguments are checked before a copy of the script is written, so a refused inline
    // start leaves none behind.
    const compiled = compile(script);
    validateArgs(args);
    // Just a resumed run takes over old answers. One that is done once more, with sourceRunId,
    // starts from nothing.
    const replay = start.resumeFromRunId
      ? await readReplay(config.getStorage().getWorkflowRunJournalPath(start.resumeFromRunId))
      : NO_REPLAY;
    // An inline script is stored under the id of the run, so that it has a path too. If none comes
    // back, the run goes on without one.
    const scriptPath =
      start.scriptPath ?? (await persistInlineWorkflowScript(config, runId, script)) ?? undefined;
    const workflowName =
      start.scriptPath && (await resolveSavedWorkflowNameForPath(start.scriptPath, config));
    // Several slow steps lie behind this point; a start that was aborted meanwhile must not become
    // a run.
    abortController.signal.throwIfAborted();
    const { meta } = compiled;
    const entry: WorkflowRunEntry = {
      runId,
      toolUseId: start.toolUseId,
      sourceRunId,
      meta,
      script,
      scriptPath,
      args,
      description: start.description ?? meta?.description ?? '',
      ...(workflowName && { workflowName }),
      startMode:
        start.startMode ?? (start.resumeFromRunId ? 'resume' : workflowName ? 'saved' : 'fresh'),
      status: 'running',
      currentPhase: null,
      currentPhaseVisitId: null,
      phases: [],
      phaseVisits: [],
      dispatches: [],
      agentsDispatched: 0,
      agentsCompleted: 0,
      agentsRespawned: 0,
      recentLogs: [],
      events: [],
      tokensSpent: 0,
      tokenBudgetTotal: null,
      perPhaseTokens: new Map(),
      pendingApprovals: [],
      notified: false,
      abortController,
      journalPath: config.getStorage().getWorkflowRunJournalPath(runId),
      resumeInBackground: start.isBackgrounded === true,
      startTime: Date.now(),
    };
    // Within the try, so that the reservation is also given back when the constructor or start
    // fails.
    return new WorkflowRun(config, registry, entry, replay).start(compiled, start.maxWallClockMs);
  } catch (error) {
    registry.releaseStart(runId);
    throw error;
  }
}

/**
 * Gives each compile error the one type that tells callers the script was not launched. The number
 * of lines goes along for the description.
 */
function compile(script: string): CompiledWorkflow {
  try {
    return compileWorkflowScript(script);
  } catch (error) {
    const lines = script.split('\n').length;
    throw new WorkflowScriptNotLaunchedError(describeWorkflowCompileError(error, lines));
  }
}

/**
 * Ties the parts of one run together. The sandbox sends the wishes of the script to callAgent,
 * startPhase and log; agents go through the scheduler to dispatchAgent; registry and journal learn
 * of each step. The constructor only prepares, start registers the run and sets it going, and run
 * sees it through to the end.
 */
class WorkflowRun implements WorkflowRunHandle, SandboxHost {
  readonly runId: string;
  readonly entry: WorkflowRunEntry;
  /**
   * Replaced in start by the promise of the whole run, which includes the clearing up after the
   * script.
   */
  completion: Promise<unknown> = Promise.resolve();
  private readonly config: Config;
  /** All agents of a run work in the same folders, also when the session has left them. */
  private readonly workplace: Config;
  private readonly registry: WorkflowRunRegistry;
  /**
   * What the journal of the resumed run holds. It is only read here; new records go to the journal
   * of this run.
   */
  private readonly replay: ReplayState;
  private readonly journal: RunJournal;
  private readonly keys = new CallKeys();
  /** Calls that an agent answers in this run. */
  private readonly live = new Set<string>();
  /**
   * Kept so that run can wait for the last agents before it closes the journal.
   */
  private readonly answers: Array<Promise<unknown>> = [];
  private readonly budget = WorkflowBudget.fromEnv();
  private readonly scheduler: DispatchScheduler;

  constructor(
    config: Config,
    registry: WorkflowRunRegistry,
    entry: WorkflowRunEntry,
    replay: ReplayState,
  ) {
    this.config = config;
    this.workplace = deriveStayingConfig(config, config.getFileFilteringOptions());
    this.registry = registry;
    this.entry = entry;
    this.runId = entry.runId;
    this.replay = replay;
    this.scheduler = new DispatchScheduler(resolveConcurrencyLimit(), state =>
      registry.onDispatchStateChange(this.runId, state),
    );
    // When writing fails, the run itself goes on. The path is taken out of the entry so that
    // nobody offers to resume from a journal with gaps.
    this.journal = new RunJournal(entry.journalPath ?? '', error => {
      delete entry.journalPath;
      const reason = getErrorMessage(error);
      this.log([`The results can't be kept, so this run can't be resumed: ${reason}`]);
    });
  }

  /**
   * The run is registered first, because the reports that follow refer to it by its id. Then the
   * journal gets its opening record, before any record of an agent.
   */
  start(compiled: CompiledWorkflow, maxWallClockMs: number | undefined): this {
    this.registry.register(this.entry, this);
    this.registry.onBudgetUpdated(this.runId, 0, this.budget.total);
    const { runId, scriptPath, args, startTime: at } = this.entry;
    const { pid } = process;
    // A process id can be given out again after its process has ended. With the start token a
    // later reader can tell whether this very process is meant.
    this.journal.add({
      type: 'begin',
      at,
      runId,
      name: getRunName(this.entry),
      scriptPath,
      args,
      pid,
      processToken: readProcStartToken(pid),
      place: getProcessPlace(),
    });
    // Not awaited: the caller gets the handle while the script runs.
    this.completion = this.run(compiled, resolveMaxWallClockMs({ maxWallClockMs }));
    return this;
  }

  /**
   * Only sets the signal. The sandbox then fails with it, and run settles the status.
   */
  abort(): void {
    this.entry.abortController.abort();
  }

  /**
   * Agents already at work go on to their end; those in the queue wait for resume.
   */
  pause(): boolean {
    return this.scheduler.pause();
  }

  resume(): boolean {
    return this.scheduler.resume();
  }

  startPhase(title: string): void {
    this.registry.onPhaseStarted(this.runId, title);
  }

  log(lines: readonly string[]): void {
    for (const line of lines) this.registry.onLogAppended(this.runId, line);
  }

  /**
   * A failed agent does not reject this promise: its error comes back as part of the answer, and
   * the script learns of it that way.
   */
  callAgent(call: AgentCall): Promise<Omit<AgentAnswer, 'id'>> {
    const answer = this.answer(call);
    this.answers.push(answer);
    return answer;
  }

  private async answer(call: AgentCall): Promise<Omit<AgentAnswer, 'id'>> {
    // Taken before anything is awaited, so that the keys follow the order in which the calls
    // arrive. Equal calls get different keys by that order, and a resumed run must count in the
    // same way.
    const key = this.keys.next(call);
    const { id, prompt, options, dependsOn } = call;
    // Whatever follows an agent that has worked anew may rest on something else than last time.
    const isKnown = this.replay.results.has(key) && !dependsOn.some(other => this.live.has(other));
    // Replayed calls are reported as well, so that the run shows them all. For these no start or
    // settling follows.
    this.registry.onDispatchQueued(this.runId, {
      id,
      prompt,
      dependsOn,
      cached: isKnown,
      queuedAt: Date.now(),
      label: typeof options['label'] === 'string' ? options['label'] : '',
    });
    if (isKnown) {
      const value = this.replay.results.get(key);
      // Written once more into the new journal, so that this run can be resumed without that of
      // its predecessor.
      this.journal.add({ type: 'result', key, value, at: Date.now() });
      return { value, spent: this.budget.spent() };
    }
    // Marked before the first await, so that later calls see it. If b depends on a, and c on b, an
    // a that works anew makes b run again and, through b, also c, even when old results for both
    // exist.
    this.live.add(id);
    const { started, results, failed } = this.replay;
    // Counts agents that had begun in the resumed run but brought no result or failed at last. A
    // call that is new, or runs again just because of its dependencies, does not count.
    if (started.has(key) && (!results.has(key) || failed.has(key))) this.entry.agentsRespawned++;
    const { signal } = this.entry.abortController;
    try {
      // Waits for a free slot; an abort also ends the waiting.
      const value = await this.scheduler.run(signal, () => this.dispatch(call, key));
      this.journal.add({ type: 'result', key, value, at: Date.now() });
      // What is shown as done must not be lost in a crash.
      await this.journal.flush();
      this.registry.onDispatchSettled(this.runId, id, undefined);
      return { value, spent: this.budget.spent() };
    } catch (reason) {
      const error = getErrorMessage(reason);
      // An agent that was stopped with the run did not fail by itself, so no failure is recorded.
      // Its "started" record without a result is enough for a resumed run to call it again.
      if (!signal.aborted) this.journal.add({ type: 'failed', key, error, at: Date.now() });
      // The last argument tells a cancelled dispatch from a failed one.
      this.registry.onDispatchSettled(this.runId, id, error, Date.now(), signal.aborted);
      return { error, spent: this.budget.spent() };
    } finally {
      // Runs for failed agents too, since they may have used tokens, and before the answer goes
      // back to the script.
      this.checkBudget();
    }
  }

  private async dispatch({ id, prompt, options }: AgentCall, key: string): Promise<unknown> {
    const { runId, registry, entry } = this;
    // While this call waited for its slot, other agents may have used up the budget.
    this.checkBudget();
    registry.onDispatchStarted(runId, id);
    // The phase is that at the start of the agent, not at the time of the call. Its model is
    // merely the default that dispatchAgent gets beside the options of the call.
    const phase = entry.meta?.phases?.find(({ title }) => title === entry.currentPhase);
    return await dispatchAgent(this.workplace, {
      prompt,
      options,
      defaultModel: phase?.model,
      signal: entry.abortController.signal,
      // Here the agent really begins, so the "started" record is written now and not when the call
      // is queued. Without it a resumed run could not count the agent as respawned.
      onStart: (subagentId, emitter) => {
        registry.onDispatchAgent(runId, id, subagentId);
        this.journal.add({ type: 'started', key, subagentId, at: Date.now() });
        parkApprovals(emitter, registry, runId);
      },
      // Adds to one sum for all agents of the run. The registry gets the new sum, not the
      // difference.
      onSpent: tokens => {
        this.budget.recordSpent(tokens);
        registry.onBudgetUpdated(runId, this.budget.spent(), this.budget.total);
      },
    });
  }

  /** Ends the whole run: a script that catches the error would go on and spend more. */
  private checkBudget(): void {
    // Using exactly the total is allowed: with a cap of 1000 tokens, 1000 pass and 1001 end the
    // run.
    const { total } = this.budget;
    if (total === null || !this.budget.isExceeded()) return;
    this.failWith(new WorkflowBudgetExceededError(this.runId, total, this.budget.spent()));
  }

  /**
   * Carries the script from start to end and then clears up in a fixed order: stop the clock, end
   * the agents, close the journal, write the snapshot, announce, release. Failures of the script
   * become the status of the entry and do not reject the promise.
   */
  private async run({ script }: CompiledWorkflow, maxMs: number): Promise<void> {
    const { config, registry, runId, entry } = this;
    const release = markWorkflowRunPersistenceActive(config, runId);
    const watchdog = new WallClockWatchdog(maxMs, () => {
      this.failWith(new Error(`The workflow took longer than ${formatDuration(maxMs)}.`));
    });
    // Called on changes in the registry, also when the answer stays the same. That does no harm,
    // as pausing twice or resuming twice has no effect on the watchdog.
    const unsubscribe = registry.subscribe(() => {
      if (isStandingStill(entry)) watchdog.pause();
      else watchdog.resume();
    });
    try {
      // The settings travel to the sandbox as JSON, which would drop an undefined args; null
      // arrives.
      const settings = {
        script,
        args: entry.args ?? null,
        budgetTotal: this.budget.total,
        maxAgents: resolveMaxAgentsPerRun(),
        fileName: WORKFLOW_SCRIPT_FILENAME,
      };
      // The run itself is the host, so requests of the script end up in the methods above.
      const result = await runInSandbox(settings, this, entry.abortController.signal);
      registry.complete(runId, result);
    } catch (error) {
      // The signal decides, not the error: after an abort the sandbox fails with the reason of the
      // signal, which says nothing about the script.
      if (entry.abortController.signal.aborted) registry.cancel(runId);
      else registry.fail(runId, getErrorMessage(error));
    }
    // The clock stops before the wait for the last agents. Otherwise it could run out and fail a
    // run whose script has already ended.
    unsubscribe();
    watchdog.stop();
    // Agents for which the script did not wait have lost their purpose.
    entry.abortController.abort();
    // The records of these agents must be in the journal before its "end" record.
    await Promise.all(this.answers);
    this.journal.add({ type: 'end', status: entry.status, value: entry.result, at: Date.now() });
    // The journal is complete on disk before the snapshot is written, and the announcement comes
    // after both, so whoever reacts to it finds the files.
    await this.journal.flush();
    await writeWorkflowSnapshot(config, entry);
    if (entry.resumeInBackground && entry.status !== 'cancelled') announceEnd(config, entry);
    // Held until here, because journal and snapshot were still being written.
    release();
    registry.releaseHandle(runId);
    reportRun(config, entry);
  }

  /**
   * The failure is recorded before the abort, since run takes an aborted signal for a cancelled
   * run. The abort then ends script and agents.
   */
  private failWith(error: Error): void {
    this.registry.fail(this.runId, error.message);
    this.abort();
  }
}

/** Time that passes because of the user is not that of the run. */
function isStandingStill({ status, dispatches, pendingApprovals }: WorkflowRunEntry): boolean {
  // A paused run stands still even while its last agents finish their work.
  if (status === 'paused') return true;
  const running = dispatches.filter(dispatch => dispatch.status === 'running');
  const asking = new Set(pendingApprovals.map(({ subagentId }) => subagentId));
  // With two agents running and one of them asking, the clock goes on; when both ask, it stops.
  // The test of the length is needed because every is true for an empty list, and a script that
  // works without agents must use up its time.
  return running.length > 0 && running.every(({ subagentId = '' }) => asking.has(subagentId));
}

function reportRun(config: Config, entry: WorkflowRunEntry): void {
  // Failed and cached calls have no counter in the entry, so they are counted from the dispatches.
  const count = (status: string) =>
    entry.dispatches.filter(dispatch => dispatch.status === status).length;
  reportSafely(() =>
    logWorkflowRun(
      config,
      new WorkflowRunEvent({
        status: entry.status,
        agents_dispatched: entry.agentsDispatched,
        agents_completed: entry.agentsCompleted,
        agents_failed: count('failed'),
        agents_cached: count('cached'),
        agents_respawned: entry.agentsRespawned,
        phase_count: entry.phaseVisits.length,
        tokens_spent: entry.tokensSpent,
        duration_ms: (entry.endTime ?? Date.now()) - entry.startTime,
      }),
    ),
  );
}
