/** How runs of workflows are told in text: one row each, or one run with all that it has done. */

import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ListedRun } from '@tarn-code/core/workflows/runActions';
import type { WorkflowDispatch } from '@tarn-code/core/workflows/runEntry';
import { t } from '../../i18n/translate.ts';
import { formatTokenCount } from '../../text/tokenCount.ts';

/**
 * The columns line up as long as the id has at most 20 characters, the status 10 and the time 8.
 * Padding never cuts, so a longer value pushes the rest of its row to the right.
 */
export function rowLine(run: ListedRun, now: number): string {
  const { runId, status, error } = run;
  const tail = status === 'failed' && error ? ` — ${sanitizeLine(error).slice(0, 80)}` : '';
  const time = getRunTime(run, now).padStart(8);
  const chips = describeProgress(run).map(chip => ` · ${chip}`);
  return `  ${runId.padEnd(20)} ${status.padEnd(10)} ${time}  ${getRunLabel(run)}${chips.join('')}${tail}`;
}

export function getRunLabel({ meta, runId }: ListedRun): string {
  return sanitizeLine(meta?.name || runId);
}

export function getRunTime({ startTime, endTime }: ListedRun, now: number): string {
  // A run without an end is measured up to `now`. The caller passes the time in, so that all rows
  // of one list are measured against the same moment.
  return formatDuration((endTime ?? now) - startTime, { hideTrailingZeros: true });
}

export function describeProgress(run: ListedRun): string[] {
  const { currentPhase, agentsDispatched, agentsCompleted, phases } = run;
  const { tokensSpent, tokenBudgetTotal } = run;
  // Null means that there is no budget. A budget of 0 still gives a text that begins with a slash,
  // and that keeps the token chip below visible even before any token is spent.
  const total = tokenBudgetTotal === null ? '' : `/${formatTokenCount(tokenBudgetTotal)}`;
  // Each part is left out when it has nothing to tell. With 5 agents dispatched, 3 of them
  // completed, and one phase, the chips are "3/5 agents" and "1 phase".
  return [
    ...(currentPhase ? [sanitizeLine(currentPhase)] : []),
    ...(agentsDispatched > 0 ? [`${agentsCompleted}/${agentsDispatched} agents`] : []),
    ...(phases.length > 0 ? [`${phases.length} ${phases.length === 1 ? 'phase' : 'phases'}`] : []),
    ...(tokensSpent > 0 || total ? [`${formatTokenCount(tokensSpent)}${total}t`] : []),
  ];
}

/** The agents below their phases, then what the script has said. */
export function describeRunTree(run: ListedRun, now: number): string {
  // Uses the same time and progress texts as the rows, so that a run reads alike in both.
  const { phaseVisits, dispatches, recentLogs, error, result, scriptPath } = run;
  // Called with null it gives the agents that belong to no phase visit; these come before the
  // phases.
  const inPhase = (id: string | null) =>
    dispatches
      .filter(({ phaseVisitId }) => phaseVisitId === id)
      .map(dispatch => `  ${describeDispatch(dispatch, now)}`);
  // A block is a list of lines, or false where its condition fails. A phase without agents still
  // shows its title.
  const blocks = [
    [[run.status, getRunTime(run, now), ...describeProgress(run)].join(' · '), error],
    inPhase(null),
    ...phaseVisits.map(({ id, title }) => [title, ...inPhase(id)]),
    recentLogs.length > 0 && [t('Log'), ...recentLogs.slice(-SHOWN_LINES).map(line => `  ${line}`)],
    result !== undefined &&
      result !== null && [
        t('Result'),
        typeof result === 'string' ? result : JSON.stringify(result, null, 2),
      ],
    [scriptPath],
  ];
  // The inner filter drops missing lines, such as an undefined error. The outer one drops blocks
  // left empty, so that no gap of several blank lines appears between the others.
  return blocks
    .map(block => (block || []).filter(Boolean).join('\n'))
    .filter(Boolean)
    .join('\n\n');
}

const SHOWN_LINES = 20;

function describeDispatch(dispatch: WorkflowDispatch, now: number): string {
  const { status, label, startedAt, endedAt, error } = dispatch;
  // An agent that has not started has no time, and one still at work is measured up to `now`.
  const time = startedAt === undefined ? '' : ` · ${formatDuration((endedAt ?? now) - startedAt)}`;
  const reason = error ? ` — ${sanitizeLine(error)}` : '';
  return `${MARKS[status]} ${sanitizeLine(label)}${time}${reason}`;
}

/**
 * The record type asks for a mark for each status, so a status added to the type does not compile
 * until it has one here.
 */
const MARKS: Readonly<Record<WorkflowDispatch['status'], string>> = {
  queued: '·',
  running: '▸',
  cached: '↺',
  completed: '✔',
  failed: '✖',
  cancelled: '⊘',
};
