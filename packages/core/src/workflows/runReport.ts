/** What the model is told of a run that has ended, so that it need not guess. */
import { cutText } from '../utils/text/formatters.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import type { WorkflowDispatchStatus, WorkflowRunEntry } from './runEntry.ts';

/**
 * Looser than a full entry: without `agentsRespawned` the usage line shows 0, and without
 * `endTime` a duration of 0.
 */
type Reported = Pick<
  WorkflowRunEntry,
  | 'runId'
  | 'dispatches'
  | 'workflowName'
  | 'scriptPath'
  | 'journalPath'
  | 'args'
  | 'resumeInBackground'
  | 'tokensSpent'
  | 'startTime'
> & { agentsRespawned?: number; endTime?: number | undefined };

const MAX_FAILURE_LINES = 10;
const MAX_FAILURE_LINE_CHARS = 300;
/**
 * Counted on the JSON text, quotes and brackets included.
 */
const MAX_INLINE_ARGS_CHARS = 2_000;
const RESUME_ARGS_TOO_LARGE_NOTE =
  "The run's arguments are too long to be written into this call: add the same `args` as before.";

/**
 * With 12 failed dispatches this gives 10 lines and then `… and 2 more failures omitted`. Without
 * failures the list is empty.
 */
export function buildFailureLines({ dispatches }: Pick<Reported, 'dispatches'>): string[] {
  const failed = dispatches.filter(({ status }) => status === 'failed');
  const lines = failed.slice(0, MAX_FAILURE_LINES).map(({ label, error }) => {
    // The fallbacks are chosen after cleaning, so a label or error that consists only of removed
    // characters also gets one.
    const line = `[${sanitizeLine(label) || 'workflow-agent'}] ${sanitizeLine(error ?? '') || 'dispatch failed'}`;
    // Cut as a whole, so a long label leaves less room for the error.
    return cutText(line, MAX_FAILURE_LINE_CHARS);
  });
  const omitted = failed.length - lines.length;
  return omitted > 0 ? [...lines, `… and ${omitted} more failures omitted`] : lines;
}

/** The call with which the model can go on. Nothing when the script is kept nowhere. */
export function buildResumeCall(entry: Reported): string | undefined {
  if (!entry.scriptPath) return undefined;
  const args = serializeResumeArgs(entry.args);
  // `JSON.stringify` puts quotes around path and id and escapes what is inside, which keeps the
  // call readable as code. A run with arguments might give `Workflow({ scriptPath: "/a.js",
  // resumeFromRunId: "wf_1", args: {"n":1} })`.
  const members = [
    `scriptPath: ${JSON.stringify(sanitizeLine(entry.scriptPath))}`,
    `resumeFromRunId: ${JSON.stringify(entry.runId)}`,
    ...(args === undefined ? [] : [`args: ${args}`]),
    ...(entry.resumeInBackground ? ['run_in_background: true'] : []),
  ];
  return `Workflow({ ${members.join(', ')} })`;
}

/**
 * Cached agents are not among the succeeded ones: one completed, one cached and one failed make
 * `agents_dispatched=3 agents_succeeded=1 agents_cached=1 agents_failed=1`. Dispatches still
 * queued or running show only in the first figure.
 */
export function buildUsageLine(entry: Reported): string {
  const { dispatches, startTime, endTime = startTime } = entry;
  const count = (wanted: WorkflowDispatchStatus) =>
    dispatches.filter(({ status }) => status === wanted).length;
  const figures = {
    agents_dispatched: dispatches.length,
    agents_succeeded: count('completed'),
    agents_cached: count('cached'),
    agents_failed: count('failed'),
    agents_cancelled: count('cancelled'),
    agents_respawned: entry.agentsRespawned ?? 0,
    tokens_spent: entry.tokensSpent,
    duration_ms: Math.max(0, endTime - startTime),
  };
  return Object.entries(figures)
    .map(([name, value]) => `${name}=${value}`)
    .join(' ');
}

export function buildRecoveryLines(entry: Reported): string[] {
  const call = buildResumeCall(entry);
  const name = sanitizeLine(entry.workflowName ?? '');
  const path = name
    ? `This reads the saved /${name} workflow; copy it before making a run-specific change.`
    : 'Edit the generated script copy first if the script needs to change.';
  const journal = entry.journalPath
    ? 'The journal replays the longest unchanged prefix of agent() calls; the first changed call onward runs live.'
    : 'No journal was written for this run, so every agent() call runs live.';
  // The advice on script and journal is part of the resume line, so without a script path only the
  // journal's path can remain, and without either the list is empty.
  return [
    ...(call ? [`Resume: ${call} — ${path} ${journal}`, ...noteArgs(entry)] : []),
    ...(entry.journalPath ? [`Journal: ${sanitizeLine(entry.journalPath)}`] : []),
  ];
}

export function buildDiagnosticsLines(entry: Reported): string[] {
  const call = buildResumeCall(entry);
  const name = sanitizeLine(entry.workflowName ?? '');
  const what = name
    ? `Re-run the saved /${name} workflow`
    : 'Re-run after editing the generated script';
  // The two parts do not depend on each other: a journal is named even when there is no call to
  // offer.
  return [
    ...(entry.journalPath
      ? [
          `Per-agent results: ${sanitizeLine(entry.journalPath)} — one {"type":"result",...} line per completed agent with its full return value. If the result above is empty or unexpected, read this file BEFORE diagnosing.`,
        ]
      : []),
    ...(call ? [`${what}: ${call}`, ...noteArgs(entry)] : []),
  ];
}

/** Nothing for a run without arguments, and for very long ones. */
export function serializeResumeArgs(args: unknown): string | undefined {
  if (args === undefined || args === null) return undefined;
  const text = JSON.stringify(args);
  // A plain string of 1,998 characters makes exactly 2,000 with its quotes and is still written
  // out; one more character and it is left out.
  return text.length <= MAX_INLINE_ARGS_CHARS ? text : undefined;
}

function noteArgs({ args }: Reported): string[] {
  // `serializeResumeArgs` gives nothing both for missing and for overlong arguments, and only the
  // second case needs the note.
  const isLeftOut = args !== undefined && args !== null && serializeResumeArgs(args) === undefined;
  return isLeftOut ? [RESUME_ARGS_TOO_LARGE_NOTE] : [];
}
