/*
 * Keeps the state of a session's workflow runs and tells listeners when it changes. A start first
 * reserves its id, then `register` stores the live entry with its handle; reports from the runner
 * change that entry in place, mostly through the helpers of `runProgress.ts`. Every end passes
 * through `settle`, which lets only the first one through. The handle outlives the end until
 * `releaseHandle`, and while it is there the id cannot be reused nor the entry dropped.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import { ToolConfirmationOutcome } from '../tools/base/toolTypes.ts';
import { Listeners } from '../utils/async/listeners.ts';
import type { DispatchState } from './dispatchScheduler.ts';
import {
  type ApprovalResponder,
  isActiveWorkflowStatus,
  isTerminalWorkflowStatus,
  type TerminalWorkflowStatus,
  type WorkflowApproval,
  type WorkflowRunEntry,
} from './runEntry.ts';
import {
  addDispatch,
  addLine,
  beginDispatch,
  beginPhase,
  cleanText,
  countTokens,
  endDispatch,
  endRun,
  findDispatch,
  type QueuedDispatch,
} from './runProgress.ts';

/** What the registry needs of a run while it goes on. */
export interface RunHandle {
  /**
   * Called by `cancel` when the run is already marked as ended; an error thrown here is logged and
   * goes no further.
   */
  abort(): void;
  pause(): boolean;
  resume(): boolean;
  /** Ends when everything of the run is written down. Never fails. */
  readonly completion: Promise<unknown>;
}

/** `settled` comes once for each run that completes or fails. */
export type RegistryChange = 'status' | 'approvals' | 'settled';
/**
 * The entry is missing when an eviction has dropped runs, so a listener must not rely on it.
 */
type Change = [change: RegistryChange, entry?: WorkflowRunEntry];

/** Knows the runs of a session. Reports that come too late change nothing. */
export class WorkflowRunRegistry {
  private readonly entries = new Map<string, WorkflowRunEntry>();
  /**
   * A handle means that something of the run may still be written, even after its status has
   * become terminal.
   */
  private readonly handles = new Map<string, RunHandle>();
  private readonly starting = new Map<string, AbortController>();
  /**
   * Keyed by `approvalId` alone, for all runs together: a second approval with the same id would
   * replace the first one's responder.
   */
  private readonly responders = new Map<string, ApprovalResponder>();
  private readonly listeners = new Listeners<Change>(error =>
    logger.error('A listener of the workflows failed:', error),
  );

  // Starting and ending

  /** Until `register`, the id counts as taken. */
  reserveStart(runId: string, createController = () => new AbortController()): AbortController {
    const { status } = this.entries.get(runId) ?? {};
    const isLive = status && isActiveWorkflowStatus(status);
    // An id is taken while its run is active, while an ended run still has its handle, and while
    // another start is under way. An ended run without a handle leaves its id free, so it can be
    // started again under it.
    if (isLive || this.handles.has(runId) || this.starting.has(runId)) {
      throw new Error(`Workflow run ${runId} is already active.`);
    }
    // Made before the id is noted: if `createController` throws, nothing stays reserved.
    const controller = createController();
    this.starting.set(runId, controller);
    return controller;
  }

  /** For a start that came to nothing. */
  releaseStart(runId: string): void {
    this.starting.delete(runId);
  }

  register(entry: WorkflowRunEntry, handle: RunHandle): void {
    this.starting.delete(entry.runId);
    // An entry under a known id is replaced but keeps its old place in `list`, since a `Map` does
    // not move an existing key.
    this.entries.set(entry.runId, entry);
    // Stored before listeners are told, so that they already find the handle through `getHandle`.
    this.handles.set(entry.runId, handle);
    this.tell('status', entry);
  }

  /** Everything of the run has been written: it may be forgotten. */
  releaseHandle(runId: string): void {
    this.handles.delete(runId);
    // While the handle was there the run was passed over, so the limit has to be applied again
    // now.
    this.evictTerminal();
  }

  /**
   * The result is set before `finish`, so listeners of `settled` can read it. A second end, or an
   * unknown id, gets no entry from `settle` and leaves the first result alone.
   */
  complete(runId: string, result: unknown, endTime = Date.now()): void {
    const entry = this.settle(runId, 'completed', endTime);
    if (!entry) return;
    entry.result = result;
    entry.events.push({ type: 'workflow-completed', at: endTime });
    this.finish(entry);
  }

  fail(runId: string, message: string, endTime = Date.now()): void {
    const entry = this.settle(runId, 'failed', endTime);
    if (!entry) return;
    const error = cleanText(message);
    entry.error = error;
    entry.events.push({ type: 'workflow-failed', error, at: endTime });
    this.finish(entry);
  }

  /**
   * The status is already `cancelled` when the abort goes out, so a `complete` or `fail` that the
   * abort sets off finds an ended run. Gives false for a run that is unknown or has ended.
   */
  cancel(runId: string, endTime = Date.now()): boolean {
    const entry = this.settle(runId, 'cancelled', endTime);
    if (!entry) return false;
    entry.events.push({ type: 'workflow-cancelled', at: endTime });
    this.abort(entry);
    this.tell('status', entry);
    this.evictTerminal();
    return true;
  }

  // What the runner reports

  onPhaseStarted(runId: string, title: string, at = Date.now()): void {
    const entry = this.getActive(runId);
    if (!entry) return;
    beginPhase(entry, title, at);
    this.tell('status', entry);
  }

  onDispatchQueued(runId: string, dispatch: QueuedDispatch): void {
    const entry = this.getActive(runId);
    if (entry && addDispatch(entry, dispatch)) this.tell('status', entry);
  }

  onDispatchStarted(runId: string, dispatchId: string, at = Date.now()): void {
    const entry = this.entries.get(runId);
    if (entry && beginDispatch(entry, dispatchId, at)) this.tell('status', entry);
  }

  /** The agent that works for it. */
  onDispatchAgent(runId: string, dispatchId: string, subagentId: string): void {
    const entry = this.entries.get(runId);
    const dispatch = entry && findDispatch(entry, dispatchId);
    // Listeners are not told of this; they see the id with the next change.
    if (dispatch) dispatch.subagentId = subagentId;
  }

  onDispatchSettled(
    runId: string,
    dispatchId: string,
    error: string | undefined,
    at = Date.now(),
    cancelRequested = false,
  ): void {
    const entry = this.entries.get(runId);
    if (!entry) return;
    if (endDispatch(entry, dispatchId, error, at, cancelRequested)) this.tell('status', entry);
  }

  /**
   * Listeners are not told: a script may write many lines in a moment. A run that was cancelled still has its
   * last ones.
   */
  onLogAppended(runId: string, line: string, at = Date.now()): void {
    const entry = this.entries.get(runId);
    const isRead = entry && (isActiveWorkflowStatus(entry.status) || entry.status === 'cancelled');
    if (isRead) addLine(entry, line, at);
  }

  onBudgetUpdated(runId: string, spent: number, total: number | null): void {
    const entry = this.entries.get(runId);
    if (entry && countTokens(entry, spent, total)) this.tell('status', entry);
  }

  onDispatchStateChange(runId: string, state: DispatchState): void {
    const entry = this.entries.get(runId);
    // Lets through only the steps running, pausing, paused, running. A report for an ended or
    // unknown run matches no step and is dropped.
    if (entry?.status !== STATE_BEFORE[state]) return;
    entry.status = state;
    this.tell('status', entry);
  }

  // What is asked of the user

  /** False for a run that has ended: the caller then refuses at once. */
  parkPendingApproval(
    runId: string,
    approval: WorkflowApproval,
    responder: ApprovalResponder,
  ): 'parked' | 'duplicate' | 'unavailable' {
    const entry = this.getActive(runId);
    if (!entry) return 'unavailable';
    const { subagentId, callId, approvalId } = approval;
    // The same call of the same agent is asked only once, even under another `approvalId`. The new
    // responder is then not kept, so the caller has to deal with it.
    if (entry.pendingApprovals.some(other => isSameCall(other, subagentId, callId))) {
      return 'duplicate';
    }
    entry.pendingApprovals.push(approval);
    this.responders.set(approvalId, responder);
    this.tell('approvals', entry);
    return 'parked';
  }

  /** It was answered somewhere else. */
  clearPendingApproval(
    runId: string,
    subagentId: string,
    callId: string,
    at = Date.now(),
  ): boolean {
    const entry = this.entries.get(runId);
    if (!entry) return false;
    // The responders taken out are dropped uncalled, because the question has its answer. After
    // the end of a run its list is empty, and this gives false.
    return this.takeApprovals(entry, it => isSameCall(it, subagentId, callId), at).length > 0;
  }

  // Reading

  list(): WorkflowRunEntry[] {
    // The array is new but the entries are the live ones, so changing one changes the registry's
    // state.
    return [...this.entries.values()];
  }

  get(runId: string): WorkflowRunEntry | undefined {
    return this.entries.get(runId);
  }

  getHandle(runId: string): RunHandle | undefined {
    return this.handles.get(runId);
  }

  /** Told of every change. Gives a function that unsubscribes. */
  subscribe(listener: (...change: Change) => void): () => void {
    return this.listeners.add(listener);
  }

  // Forgetting

  removeTerminal(runId: string): boolean {
    const entry = this.entries.get(runId);
    // A run with a handle is refused even when it has ended, since its files may still be in the
    // making.
    if (!entry || !isTerminalWorkflowStatus(entry.status) || this.handles.has(runId)) return false;
    this.entries.delete(runId);
    this.tell('status', entry);
    return true;
  }

  /** For the end of the session. What the runs have found stays, so that they can be resumed. */
  async abortAll(): Promise<void> {
    // Starts that have not registered have no entry to cancel, so their controllers are aborted
    // directly.
    for (const controller of this.starting.values()) controller.abort();
    for (const { runId } of this.list()) this.cancel(runId);
    // Ended runs with a handle are waited for as well. `Promise.all` would give up at the first
    // failure, so this relies on `completion` never failing.
    await Promise.all([...this.handles.values()].map(({ completion }) => completion));
  }

  /**
   * Runs with a handle neither count towards the limit nor are dropped. With 23 ended runs of
   * which one has its handle, 22 are sorted by end, newest first, and the last 2 go.
   */
  private evictTerminal(): void {
    const ended = this.list()
      .filter(({ runId, status }) => isTerminalWorkflowStatus(status) && !this.handles.has(runId))
      .sort((a, b) => (b.endTime ?? 0) - (a.endTime ?? 0));
    const surplus = ended.slice(MAX_RETAINED_TERMINAL_WORKFLOWS);
    for (const { runId } of surplus) this.entries.delete(runId);
    // One message covers the whole batch, and therefore names no entry.
    if (surplus.length > 0) this.tell('status');
  }

  private getActive(runId: string): WorkflowRunEntry | undefined {
    const entry = this.entries.get(runId);
    return entry && isActiveWorkflowStatus(entry.status) ? entry : undefined;
  }

  /** Nothing when the run has ended already. */
  private settle(
    runId: string,
    status: TerminalWorkflowStatus,
    at: number,
  ): WorkflowRunEntry | undefined {
    const entry = this.getActive(runId);
    if (!entry) return undefined;
    // Questions are refused before the status changes: their `approval-settled` events stand ahead
    // of the event for the end, and listeners of `approvals` still see the run as active.
    for (const responder of this.takeApprovals(entry, () => true, at)) reject(responder);
    endRun(entry, status, at);
    return entry;
  }

  private finish(entry: WorkflowRunEntry): void {
    this.tell('status', entry);
    this.tell('settled', entry);
    this.evictTerminal();
  }

  private takeApprovals(
    entry: WorkflowRunEntry,
    isMeant: (approval: WorkflowApproval) => boolean,
    at: number,
  ): ApprovalResponder[] {
    const taken = entry.pendingApprovals.filter(isMeant);
    if (taken.length === 0) return [];
    // A new array takes the place of the old one, so a list that someone read earlier does not
    // change under them.
    entry.pendingApprovals = entry.pendingApprovals.filter(approval => !taken.includes(approval));
    const responders = taken.flatMap(({ approvalId, subagentId, callId }) => {
      entry.events.push({ type: 'approval-settled', approvalId, subagentId, callId, at });
      const responder = this.responders.get(approvalId);
      this.responders.delete(approvalId);
      // `flatMap` flattens the empty array away, so an approval without a responder still gets its
      // event but adds nothing to the result.
      return responder ?? [];
    });
    this.tell('approvals', entry);
    return responders;
  }

  private abort(entry: WorkflowRunEntry): void {
    // An abort that throws must not keep `cancel` from telling listeners and evicting old runs.
    try {
      const handle = this.handles.get(entry.runId);
      if (handle) handle.abort();
      else entry.abortController.abort();
    } catch (error) {
      logger.warn('Failed to abort workflow controller:', error);
    }
  }

  private tell(...change: Change): void {
    this.listeners.tell(...change);
  }
}

const MAX_RETAINED_TERMINAL_WORKFLOWS = 20;

/**
 * For each new state, the one that must come directly before it.
 */
const STATE_BEFORE = { pausing: 'running', paused: 'pausing', running: 'paused' } as const;

/**
 * Catches both a throw and a rejected promise, and waits for neither, so one failing responder
 * does not stop the others from being refused or the run from ending.
 */
function reject(responder: ApprovalResponder): void {
  const onError = (error: unknown) => logger.warn('A workflow approval was not refused:', error);
  try {
    void Promise.resolve(responder(ToolConfirmationOutcome.Cancel)).catch(onError);
  } catch (error) {
    onError(error);
  }
}

function isSameCall(approval: WorkflowApproval, subagentId: string, callId: string): boolean {
  return approval.subagentId === subagentId && approval.callId === callId;
}

const logger = createDebugLogger('WORKFLOW_RUNS');
