/*
 * Turns the entry of an ended run into text. `announceEnd` puts a notification into the inbox: a
 * summary of one line, which is also what gets displayed, and for the model the longer report of
 * `describeRun`. That report opens with the result or the reason for the end, followed by failed
 * agents, the last log lines, usage, and diagnostics or recovery lines depending on the status.
 * `announceEnd` neither reads nor sets `entry.notified`, so calling it once per run is up to the
 * caller.
 */
import { buildTaskNotification } from '../agents/background/taskNotification.ts';
import type { Config } from '../config/config.ts';
import { getInbox } from '../engine/conversation/inbox.ts';
import { todoWorkChainContext } from '../runtime/asyncContexts.ts';
import { cutText } from '../utils/text/formatters.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import type { WorkflowRunEntry } from './runEntry.ts';
import {
  buildDiagnosticsLines,
  buildFailureLines,
  buildRecoveryLines,
  buildUsageLine,
} from './runReport.ts';

/** A run in the background tells the model of its end, once. */
export function announceEnd(config: Config, entry: WorkflowRunEntry): void {
  const { runId, toolUseId, status } = entry;
  const name = getRunName(entry);
  const reason = entry.error ? `: ${sanitizeLine(entry.error)}` : '.';
  const summary = `Workflow "${name}" ${status}${reason}`;
  const modelText = buildTaskNotification({
    taskId: runId,
    kind: 'workflow',
    status,
    summary,
    ...(toolUseId && { toolUseId }),
    result: describeRun(entry),
  });
  getInbox(config).add({
    kind: 'workflow',
    taskId: runId,
    continuedPromptId: todoWorkChainContext.getStore(),
    modelText,
    displayText: summary,
  });
}

/** The same text answers a call that has waited for the run. */
export function describeRun(entry: WorkflowRunEntry): string {
  const failures = buildFailureLines(entry);
  const isGood = entry.status === 'completed';
  // Parts with nothing to say come out as empty strings or are left out, and the filter drops the
  // empty ones so that no blank paragraphs remain.
  return [
    isGood
      ? describeResult(entry)
      : `The workflow ${entry.status === 'failed' ? `failed: ${entry.error}` : 'was cancelled.'}`,
    ...(failures.length > 0 ? [`Failed agents:\n${failures.join('\n')}`] : []),
    ...(entry.recentLogs.length > 0
      ? [`Log:\n${entry.recentLogs.slice(-MAX_LOG_LINES).join('\n')}`]
      : []),
    `Usage: ${buildUsageLine(entry)}`,
    (isGood ? buildDiagnosticsLines(entry) : buildRecoveryLines(entry)).join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n');
}

export function getRunName({ meta, workflowName, runId }: WorkflowRunEntry): string {
  return sanitizeLine(meta?.name ?? workflowName ?? runId);
}

/** All of it, for people and programs. */
export function formatResult({ result }: WorkflowRunEntry): string {
  // Only null and undefined count as nothing: `false` and `0` are printed as JSON, and an empty
  // string is returned as it is.
  if (result === undefined || result === null) {
    return 'The workflow has ended and returned nothing.';
  }
  return typeof result === 'string' ? result : JSON.stringify(result, null, 2);
}

function describeResult(entry: WorkflowRunEntry): string {
  const { journalPath } = entry;
  const text = formatResult(entry);
  if (text.length <= MAX_RESULT_CHARS) return text;
  const rest = journalPath ? ' All of it stands in the last line of the journal.' : '';
  // A text of 2,500 characters is announced with 500 more.
  return `${cutText(text, MAX_RESULT_CHARS)}\n[… ${text.length - MAX_RESULT_CHARS} more characters.${rest}]`;
}

const MAX_RESULT_CHARS = 2_000;
const MAX_LOG_LINES = 20;
