import { createDebugLogger } from '../log/debugLogger.ts';
import { ToolConfirmationOutcome, type ToolConfirmationPayload } from '../tools/base/toolTypes.ts';
import { cutText } from '../utils/text/formatters.ts';
import { stripAnsiAndControl } from '../utils/text/sanitizeText.ts';
import type { DispatchState } from './dispatchScheduler.ts';
import {
  type ApprovalResponder,
  isActiveWorkflowStatus,
  isTerminalWorkflowStatus,
  type WorkflowApproval,
  type WorkflowDispatch,
  type WorkflowEvent,
  type WorkflowRunEntry,
} from './runEntry.ts';

/** What the registry needs of a run while it goes on. */
export interface RunHandle {
  abort(): void;
  pause(): boolean;
  resume(): boolean;
  /** Ends when everything of the run is written down. Never fails. */
  readonly completion: Promise<unknown>;
}

/** `settled` comes once for each run that completes or fails. */
export type RegistryChange = 'status' | 'approvals' | 'settled';
type Listener = (change: RegistryChange, entry?: WorkflowRunEntry) => void;

export interface QueuedDispatch {
  id: string;
  label: string;
  prompt: string;
  cached: boolean;
  dependsOn: readonly string[];
  queuedAt: number;
}

/** Knows the runs of a session. Reports that come too late change nothing. */
export class WorkflowRunRegistry {
  private readonly entries = new Map<string, WorkflowRunEntry>();
  private readonly handles = new Map<string, RunHandle>();
  private readonly starting = new Map<string, AbortController>();
  private readonly responders = new Map<string, ApprovalResponder>();
  private readonly listeners = new Set<Listener>();

  // Starting and ending

  /** Until `register`, the id counts as taken. */
  reserveStart(runId: string, createController = () => new AbortController()): AbortController {
    const { status } = this.entries.get(runId) ?? {};
    const isLive = status && isActiveWorkflowStatus(status);
    if (isLive || this.handles.has(runId) || this.starting.has(runId)) {
      throw new Error(`Workflow run ${runId} is already active.`);
    }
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
    this.entries.set(entry.runId, entry);
    this.handles.set(entry.runId, handle);
    this.tell('status', entry);
  }

  /** Everything of the run has been written: it may be forgotten. */
  releaseHandle(runId: string): void {
    this.handles.delete(runId);
    this.evictTerminal();
  }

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
    const error = clean(message, MAX_TEXT);
    entry.error = error;
    entry.events.push({ type: 'workflow-failed', error, at: endTime });
    this.finish(entry);
  }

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

  onPhaseStarted(runId: string, rawTitle: string, at = Date.now()): void {
    const entry = this.getActive(runId);
    if (!entry) return;
    const title = clean(rawTitle, MAX_LABEL) || 'phase';
    entry.currentPhase = title;
    if (entry.phases.at(-1) !== title) {
      entry.phases.push(title);
      closePhase(entry, at);
      const index = entry.phaseVisits.length;
      const id = `phase-${index + 1}`;
      entry.phaseVisits.push({ id, index, title, startedAt: at });
      entry.currentPhaseVisitId = id;
      entry.events.push({ type: 'phase-started', phaseVisitId: id, title, at });
    }
    this.tell('status', entry);
  }

  onDispatchQueued(runId: string, event: QueuedDispatch): void {
    const entry = this.getActive(runId);
    const { id, cached, queuedAt, dependsOn } = event;
    if (!entry || findDispatch(entry, id)) return;
    const known = new Set(entry.dispatches.map(dispatch => dispatch.id));
    entry.dispatches.push({
      id,
      queuedAt,
      phaseVisitId: entry.currentPhaseVisitId,
      label: clean(event.label, MAX_LABEL) || `Agent ${entry.dispatches.length + 1}`,
      prompt: clean(event.prompt, MAX_TEXT),
      status: cached ? 'cached' : 'queued',
      dependsOn: [...new Set(dependsOn)].filter(other => known.has(other)),
      ...(cached && { endedAt: queuedAt }),
    });
    entry.agentsDispatched++;
    entry.events.push({ type: 'dispatch-queued', dispatchId: id, at: queuedAt });
    if (cached) {
      entry.agentsCompleted++;
      entry.events.push({ type: 'dispatch-cached', dispatchId: id, at: queuedAt });
    }
    this.tell('status', entry);
  }

  onDispatchStarted(runId: string, dispatchId: string, at = Date.now()): void {
    const entry = this.entries.get(runId);
    const dispatch = entry && findDispatch(entry, dispatchId);
    if (dispatch?.status !== 'queued') return;
    Object.assign(dispatch, { status: 'running', startedAt: at });
    entry?.events.push({ type: 'dispatch-started', dispatchId, at });
    this.tell('status', entry);
  }

  /** The agent that works for it. */
  onDispatchAgent(runId: string, dispatchId: string, subagentId: string): void {
    const entry = this.entries.get(runId);
    const dispatch = entry && findDispatch(entry, dispatchId);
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
    const dispatch = entry && findDispatch(entry, dispatchId);
    if (!entry || !dispatch || !isOpen(dispatch)) return;
    dispatch.endedAt = at;
    if (cancelRequested) {
      dispatch.status = 'cancelled';
      entry.events.push({ type: 'dispatch-cancelled', dispatchId, at });
    } else if (error !== undefined) {
      const message = clean(error, MAX_TEXT);
      Object.assign(dispatch, { status: 'failed', error: message });
      const shown = message || 'Dispatch failed.';
      entry.events.push({ type: 'dispatch-failed', dispatchId, error: shown, at });
    } else {
      dispatch.status = 'completed';
      entry.events.push({ type: 'dispatch-completed', dispatchId, at });
    }
    entry.agentsCompleted++;
    this.tell('status', entry);
  }

  /** Nobody is told: a script may write many lines in a moment. */
  onLogAppended(runId: string, line: string, at = Date.now()): void {
    const entry = this.getForLogs(runId);
    if (!entry) return;
    const message = clean(line, MAX_TEXT);
    if (entry.recentLogs.length >= MAX_LOGS) {
      entry.recentLogs.shift();
      const oldest = entry.events.findIndex(({ type }) => type === 'log');
      if (oldest >= 0) entry.events.splice(oldest, 1);
    }
    entry.recentLogs.push(message);
    entry.events.push({ type: 'log', message, at });
  }

  onBudgetUpdated(runId: string, spent: number, total: number | null): void {
    const entry = this.entries.get(runId);
    if (!entry) return;
    const delta = spent - entry.tokensSpent;
    if (delta <= 0 && total === entry.tokenBudgetTotal) return;
    if (delta > 0) {
      const phase = entry.currentPhase;
      entry.perPhaseTokens.set(phase, (entry.perPhaseTokens.get(phase) ?? 0) + delta);
    }
    entry.tokensSpent = spent;
    entry.tokenBudgetTotal = total;
    this.tell('status', entry);
  }

  onDispatchStateChange(runId: string, state: DispatchState): void {
    const entry = this.entries.get(runId);
    if (entry?.status !== STATE_BEFORE[state]) return;
    entry.status = state;
    this.tell('status', entry);
  }

  // What is asked of the user

  /** False for a run that has ended: whoever asks then refuses at once. */
  parkPendingApproval(
    runId: string,
    approval: WorkflowApproval,
    responder: ApprovalResponder,
  ): 'parked' | 'duplicate' | 'unavailable' {
    const entry = this.getActive(runId);
    if (!entry) return 'unavailable';
    const { subagentId, callId, approvalId } = approval;
    if (entry.pendingApprovals.some(other => isSameCall(other, subagentId, callId))) {
      return 'duplicate';
    }
    entry.pendingApprovals.push(approval);
    this.responders.set(approvalId, responder);
    this.tell('approvals', entry);
    return 'parked';
  }

  /** True once the call goes on. */
  resolvePendingApproval(
    runId: string,
    approvalId: string,
    outcome: ToolConfirmationOutcome,
    payload?: ToolConfirmationPayload,
  ): boolean {
    const entry = this.entries.get(runId);
    const approval = entry?.pendingApprovals.find(other => other.approvalId === approvalId);
    if (!entry || !approval) return false;
    const [responder] = this.takeApprovals(entry, other => other === approval, Date.now());
    if (!responder) return false;
    const accepted = normalizeWorkflowApprovalOutcome(outcome);
    const onError = (error: unknown) => {
      logger.error('A workflow approval could not be answered:', error);
      this.fail(runId, `Failed to resolve workflow approval: ${approvalId}`);
      this.abort(entry);
    };
    try {
      const answered = responder(accepted, accepted === outcome ? payload : undefined);
      void Promise.resolve(answered).catch(onError);
      return true;
    } catch (error) {
      onError(error);
      return false;
    }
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
    return this.takeApprovals(entry, it => isSameCall(it, subagentId, callId), at).length > 0;
  }

  rejectPendingApprovals(
    runId: string,
    predicate: (approval: WorkflowApproval) => boolean = () => true,
    at = Date.now(),
  ): void {
    const entry = this.entries.get(runId);
    if (entry) for (const responder of this.takeApprovals(entry, predicate, at)) reject(responder);
  }

  // Reading

  list(): WorkflowRunEntry[] {
    return [...this.entries.values()];
  }

  get(runId: string): WorkflowRunEntry | undefined {
    return this.entries.get(runId);
  }

  getHandle(runId: string): RunHandle | undefined {
    return this.handles.get(runId);
  }

  isStarting(runId: string): boolean {
    return this.starting.has(runId);
  }

  /** Also one that is about to start. */
  hasRunningEntries(): boolean {
    return (
      this.starting.size > 0 || this.list().some(({ status }) => isActiveWorkflowStatus(status))
    );
  }

  /** Told of every change. Gives a function that unsubscribes. */
  subscribe(listener: Listener): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  // Forgetting

  removeTerminal(runId: string): boolean {
    const entry = this.entries.get(runId);
    if (!entry || !isTerminalWorkflowStatus(entry.status) || this.handles.has(runId)) return false;
    this.entries.delete(runId);
    this.tell('status', entry);
    return true;
  }

  /** For the end of the session. What the runs have found stays, so that they can be resumed. */
  async abortAll(): Promise<void> {
    for (const controller of this.starting.values()) controller.abort();
    for (const { runId } of this.list()) this.cancel(runId);
    await Promise.all([...this.handles.values()].map(({ completion }) => completion));
  }

  private evictTerminal(): void {
    const ended = this.list()
      .filter(({ runId, status }) => isTerminalWorkflowStatus(status) && !this.handles.has(runId))
      .sort((a, b) => (b.endTime ?? 0) - (a.endTime ?? 0));
    const surplus = ended.slice(MAX_RETAINED_TERMINAL_WORKFLOWS);
    for (const { runId } of surplus) this.entries.delete(runId);
    if (surplus.length > 0) this.tell('status');
  }

  private getActive(runId: string): WorkflowRunEntry | undefined {
    const entry = this.entries.get(runId);
    return entry && isActiveWorkflowStatus(entry.status) ? entry : undefined;
  }

  /** A run that was cancelled still tells its last lines. */
  private getForLogs(runId: string): WorkflowRunEntry | undefined {
    const entry = this.entries.get(runId);
    return this.getActive(runId) ?? (entry?.status === 'cancelled' ? entry : undefined);
  }

  /** Nothing when the run has ended already. */
  private settle(
    runId: string,
    status: WorkflowRunEntry['status'],
    at: number,
  ): WorkflowRunEntry | undefined {
    const entry = this.getActive(runId);
    if (!entry) return undefined;
    this.rejectPendingApprovals(runId, undefined, at);
    entry.status = status;
    entry.endTime = at;
    closePhase(entry, at);
    for (const dispatch of entry.dispatches.filter(isOpen)) {
      Object.assign(dispatch, { status: 'cancelled', endedAt: at });
      entry.events.push({ type: 'dispatch-cancelled', dispatchId: dispatch.id, at });
    }
    entry.notified = true;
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
    entry.pendingApprovals = entry.pendingApprovals.filter(approval => !taken.includes(approval));
    const responders = taken.flatMap(({ approvalId, subagentId, callId }) => {
      entry.events.push({ type: 'approval-settled', approvalId, subagentId, callId, at });
      const responder = this.responders.get(approvalId);
      this.responders.delete(approvalId);
      return responder ?? [];
    });
    this.tell('approvals', entry);
    return responders;
  }

  private abort(entry: WorkflowRunEntry): void {
    try {
      const handle = this.handles.get(entry.runId);
      if (handle) handle.abort();
      else entry.abortController.abort();
    } catch (error) {
      logger.warn('Failed to abort workflow controller:', error);
    }
  }

  private tell(change: RegistryChange, entry?: WorkflowRunEntry): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(change, entry);
      } catch (error) {
        logger.error('A listener of the workflows failed:', error);
      }
    }
  }
}

const MAX_RETAINED_TERMINAL_WORKFLOWS = 20;
const MAX_LOGS = 100;
const MAX_LABEL = 200;
const MAX_TEXT = 4_096;

const STATE_BEFORE = { pausing: 'running', paused: 'pausing', running: 'paused' } as const;

/** What is allowed in a run counts for the call alone. */
function normalizeWorkflowApprovalOutcome(
  outcome: ToolConfirmationOutcome,
): ToolConfirmationOutcome {
  return outcome === ToolConfirmationOutcome.ProceedOnce ? outcome : ToolConfirmationOutcome.Cancel;
}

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

function findDispatch({ dispatches }: WorkflowRunEntry, id: string): WorkflowDispatch | undefined {
  return dispatches.find(dispatch => dispatch.id === id);
}

function isOpen({ status }: WorkflowDispatch): boolean {
  return status === 'queued' || status === 'running';
}

function closePhase(entry: WorkflowRunEntry, at: number): void {
  const visit = entry.phaseVisits.at(-1);
  if (!visit || visit.endedAt !== undefined) return;
  visit.endedAt = at;
  const event: WorkflowEvent = { type: 'phase-completed', phaseVisitId: visit.id, at };
  entry.events.push(event);
}

/** It comes from a script or from agents. */
function clean(text: string, length: number): string {
  return cutText(stripAnsiAndControl(text), length);
}

const logger = createDebugLogger('WORKFLOW_RUNS');
