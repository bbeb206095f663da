/** How the entry of a run changes while its script works. */
import { cutText } from '../utils/text/formatters.ts';
import { stripAnsiAndControl } from '../utils/text/sanitizeText.ts';
import type {
  TerminalWorkflowStatus,
  WorkflowDispatch,
  WorkflowEvent,
  WorkflowRunEntry,
} from './runEntry.ts';

export interface QueuedDispatch {
  id: string;
  label: string;
  prompt: string;
  cached: boolean;
  dependsOn: readonly string[];
  queuedAt: number;
}

export function beginPhase(entry: WorkflowRunEntry, rawTitle: string, at: number): void {
  const title = cleanText(rawTitle, MAX_LABEL) || 'phase';
  entry.currentPhase = title;
  // A title equal to the last one keeps the open visit going. The titles A, A, B, A give three
  // visits, `phase-1` to `phase-3`, and A stands twice in `phases`.
  if (entry.phases.at(-1) === title) return;
  entry.phases.push(title);
  // Has to come before the push below, because `closePhase` works on the last visit in the list.
  closePhase(entry, at);
  const index = entry.phaseVisits.length;
  const id = `phase-${index + 1}`;
  entry.phaseVisits.push({ id, index, title, startedAt: at });
  entry.currentPhaseVisitId = id;
  entry.events.push({ type: 'phase-started', phaseVisitId: id, title, at });
}

/** False for one that is known already, as in all functions below: then nothing has changed. */
export function addDispatch(entry: WorkflowRunEntry, dispatch: QueuedDispatch): boolean {
  const { id, cached, queuedAt, dependsOn, label, prompt } = dispatch;
  if (findDispatch(entry, id)) return false;
  // Collected before the new dispatch is added, so it can't depend on itself. Unknown ids and
  // repeats are dropped: with only `a` known, `a, a, x` becomes `a`.
  const known = new Set(entry.dispatches.map(other => other.id));
  entry.dispatches.push({
    id,
    queuedAt,
    phaseVisitId: entry.currentPhaseVisitId,
    label: cleanText(label, MAX_LABEL) || `Agent ${entry.dispatches.length + 1}`,
    prompt: cleanText(prompt),
    status: cached ? 'cached' : 'queued',
    dependsOn: [...new Set(dependsOn)].filter(other => known.has(other)),
    ...(cached && { endedAt: queuedAt }),
  });
  entry.agentsDispatched++;
  entry.events.push({ type: 'dispatch-queued', dispatchId: id, at: queuedAt });
  // A cached dispatch is over the moment it is added. Its status is not an open one, so a later
  // `endDispatch` returns false and does not count it twice.
  if (cached) {
    entry.agentsCompleted++;
    entry.events.push({ type: 'dispatch-cached', dispatchId: id, at: queuedAt });
  }
  return true;
}

export function beginDispatch(entry: WorkflowRunEntry, dispatchId: string, at: number): boolean {
  const dispatch = findDispatch(entry, dispatchId);
  if (dispatch?.status !== 'queued') return false;
  Object.assign(dispatch, { status: 'running', startedAt: at });
  entry.events.push({ type: 'dispatch-started', dispatchId, at });
  return true;
}

export function endDispatch(
  entry: WorkflowRunEntry,
  dispatchId: string,
  error: string | undefined,
  at: number,
  isCancelled: boolean,
): boolean {
  const dispatch = findDispatch(entry, dispatchId);
  // A dispatch may end straight from the queue, without ever having run.
  if (!dispatch || !isOpen(dispatch)) return false;
  dispatch.endedAt = at;
  // Cancellation goes before an error, whose text is then not kept.
  if (isCancelled) {
    dispatch.status = 'cancelled';
    entry.events.push({ type: 'dispatch-cancelled', dispatchId, at });
  } else if (error !== undefined) {
    const message = cleanText(error);
    Object.assign(dispatch, { status: 'failed', error: message });
    // An empty error text is still a failure, since only undefined means success. The dispatch
    // keeps the empty text, the event gets the substitute.
    const shown = message || 'Dispatch failed.';
    entry.events.push({ type: 'dispatch-failed', dispatchId, error: shown, at });
  } else {
    dispatch.status = 'completed';
    entry.events.push({ type: 'dispatch-completed', dispatchId, at });
  }
  // Counts whatever has ended here, failed and cancelled dispatches included.
  entry.agentsCompleted++;
  return true;
}

/** Only the last lines are kept. */
export function addLine(entry: WorkflowRunEntry, line: string, at: number): void {
  const message = cleanText(line);
  if (entry.recentLogs.length >= MAX_LOGS) {
    entry.recentLogs.shift();
    // The oldest log event goes together with the oldest line, so both lists hold the same lines,
    // 100 at most. Events of other types stay.
    const oldest = entry.events.findIndex(({ type }) => type === 'log');
    if (oldest >= 0) entry.events.splice(oldest, 1);
  }
  entry.recentLogs.push(message);
  entry.events.push({ type: 'log', message, at });
}

export function countTokens(entry: WorkflowRunEntry, spent: number, total: number | null): boolean {
  // `spent` is the running total and not an increment. Going from 300 to 500 adds 200 to the
  // current phase, or to the key null before the first phase. A changed budget alone also counts
  // as a change.
  const delta = spent - entry.tokensSpent;
  if (delta <= 0 && total === entry.tokenBudgetTotal) return false;
  if (delta > 0) {
    const phase = entry.currentPhase;
    entry.perPhaseTokens.set(phase, (entry.perPhaseTokens.get(phase) ?? 0) + delta);
  }
  entry.tokensSpent = spent;
  entry.tokenBudgetTotal = total;
  return true;
}

/** What had not ended by then never will. */
export function endRun(entry: WorkflowRunEntry, status: TerminalWorkflowStatus, at: number): void {
  entry.status = status;
  entry.endTime = at;
  closePhase(entry, at);
  for (const dispatch of entry.dispatches.filter(isOpen)) {
    Object.assign(dispatch, { status: 'cancelled', endedAt: at });
    entry.events.push({ type: 'dispatch-cancelled', dispatchId: dispatch.id, at });
  }
  entry.notified = true;
}

export function findDispatch(
  { dispatches }: WorkflowRunEntry,
  id: string,
): WorkflowDispatch | undefined {
  return dispatches.find(dispatch => dispatch.id === id);
}

function isOpen({ status }: WorkflowDispatch): boolean {
  return status === 'queued' || status === 'running';
}

function closePhase(entry: WorkflowRunEntry, at: number): void {
  const visit = entry.phaseVisits.at(-1);
  // Does nothing without a visit or when the last one is closed, so a phase gets no second end
  // time or event.
  if (!visit || visit.endedAt !== undefined) return;
  visit.endedAt = at;
  const event: WorkflowEvent = { type: 'phase-completed', phaseVisitId: visit.id, at };
  entry.events.push(event);
}

/** It comes from a script or from agents. */
export function cleanText(text: string, length = MAX_TEXT): string {
  // Control sequences go first, so that they don't use up the length and the cut can't split one.
  return cutText(stripAnsiAndControl(text), length);
}

const MAX_LOGS = 100;
const MAX_LABEL = 200;
const MAX_TEXT = 4_096;
