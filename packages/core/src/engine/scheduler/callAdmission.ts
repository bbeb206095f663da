import type { Config } from '../../config/config.ts';
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import type { CallEntry } from './callEntry.ts';
import type { CallQuestions } from './callQuestions.ts';
import { needsNoAnswer } from './callVerdict.ts';
import { isSafeCall } from './concurrencySafety.ts';
import { getRunningArguments, type RetryCounts } from './invocationBuilding.ts';
import { changesSamePlace, isAboutText, needsEarlierCalls, readPlaces } from './laterJudgement.ts';
import { takeInRequest } from './requestIntake.ts';
import type { ToolCallBatch } from './toolCallBatch.ts';
import type { ScheduledToolCall, ToolCall } from './toolCallRecords.ts';

interface AdmissionContext {
  config: Config;
  batch: ToolCallBatch;
  questions: CallQuestions;
  retries: RetryCounts;
}

/**
 * Judges one call of a batch: afterwards it may run, waits for the user or for the calls before it, or
 * has its answer.
 */
export async function admitCall(entry: CallEntry, context: AdmissionContext): Promise<void> {
  const { config, batch, questions, retries } = context;
  const { request } = entry;
  const { signal } = batch;
  const { releaseCount } = questions;
  try {
    if (signal.aborted) return batch.cancel(entry);
    // Hooks and other judges may take their time, and the user sees meanwhile what it is about.
    let shown: ToolInvocation | undefined;
    const show = async (tool: DeclarativeTool, invocation: ToolInvocation) => {
      shown = invocation;
      entry.proposedArguments ??= getRunningArguments(invocation);
      entry.judgedPlaces = readPlaces(invocation);
      batch.change(entry, { status: 'validating', request, tool, invocation });
      const earlier = batch.getOpenChangesBefore(entry);
      return !(
        earlier.length > 0 &&
        (isBehindPostponed(earlier, entry.call) ||
          changesSamePlace(earlier, tool, invocation) ||
          (await needsEarlierCalls(config, tool, invocation)))
      );
    };
    const taken = await takeInRequest(config, request, signal, retries, show);
    if (signal.aborted) return batch.cancel(entry);
    if (taken.kind === 'postponed') {
      entry.isPostponed = true;
      return;
    }
    if (taken.kind === 'answered') {
      return batch.finish(entry, 'error', taken.response, taken.tool);
    }
    const { tool, invocation, verdict } = taken;
    const call: ScheduledToolCall = { status: 'scheduled', request, tool, invocation };
    // A call that is refused says what it was about, too.
    entry.call = { ...call, status: 'validating' };
    if (invocation !== shown) entry.judgedPlaces = readPlaces(invocation);
    // While this call was judged, an answer to another one may have allowed it, too.
    const isReleased =
      verdict.kind === 'ask' &&
      releaseCount !== questions.releaseCount &&
      (await entry.runInContext(() => needsNoAnswer(config, call, signal)));
    if (signal.aborted) return batch.cancel(entry);
    const buildsOnFailure = verdict.kind !== 'refuse' && batch.buildsOnFailedChange(entry);
    if (buildsOnFailure) batch.skipBehindFailure(entry);
    else if (verdict.kind === 'run' || isReleased) batch.change(entry, call);
    else if (verdict.kind === 'ask') questions.ask(entry, call, verdict);
    else if (!isAboutText(tool, verdict.errorType)) batch.refuse(entry, verdict);
    else if (batch.hasOpenCallsBefore(entry)) entry.isPostponed = true;
    // It builds on the text that the refused change would have made.
    else if (batch.isBehindRefusedChange(entry)) batch.skip(entry);
    else batch.refuse(entry, verdict);
  } catch (error) {
    batch.fail(entry, error);
  }
}

/** Questions come in the order of the calls: who allows a test has seen all that is to be tested. */
function isBehindPostponed(earlier: readonly CallEntry[], call: ToolCall): boolean {
  return !isSafeCall(call) && earlier.some(({ isPostponed }) => isPostponed);
}
