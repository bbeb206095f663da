import type { ToolCallAnswer } from '../../permissions/planModeShell.ts';
import { hideUsedKeysIn, MASK } from '../../secrets/usedKeys.ts';
import { getDecisionFromOutcome } from '../../telemetry/decisions.ts';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
  type ToolConfirmationPayload,
} from '../../tools/base/toolTypes.ts';
import type { CallEntry, Question } from './callEntry.ts';
import { needsNoAnswer } from './callVerdict.ts';
import { describeChangedArguments } from './changedArguments.ts';
import { isSafeCall } from './concurrencySafety.ts';
import {
  type ConfirmationContext,
  type ConfirmationResult,
  handleConfirmationResponse,
} from './confirmation.ts';
import { getRunningArguments } from './invocationBuilding.ts';
import { readPlaces } from './laterJudgement.ts';
import type { ToolCallBatch } from './toolCallBatch.ts';
import type { ScheduledToolCall, WaitingToolCall } from './toolCallRecords.ts';

/** What the user is asked about the calls of one batch, and what the answers make of them. */
export class CallQuestions {
  /** How often an answer has stood for other calls, too. */
  releaseCount = 0;
  private readonly batch: ToolCallBatch;
  private readonly context: ConfirmationContext;
  /** Told when an answer has been worked in, whatever it was. */
  private readonly onAnswered: () => Promise<void>;

  constructor(batch: ToolCallBatch, context: ConfirmationContext, onAnswered: () => Promise<void>) {
    this.batch = batch;
    this.context = context;
    this.onAnswered = onAnswered;
  }

  ask(entry: CallEntry, call: ScheduledToolCall, question: Question): void {
    entry.question = question;
    entry.answer = undefined;
    entry.judgedPlaces = readPlaces(call.invocation);
    this.batch.beginQuestion(entry);
    const confirmationDetails = {
      ...hideKeysOfQuestion(question.details),
      onConfirm: async (outcome: ToolConfirmationOutcome, payload?: ToolConfirmationPayload) => {
        // Who says yes to one proposal has not seen what the user has made of it since.
        if (entry.question === question) await this.answer(entry, { outcome, payload });
      },
    };
    // Another question may come from the answer to the one before, but front ends ask whom it is for.
    entry.runInContext(() =>
      this.batch.change(entry, { ...call, status: 'awaiting_approval', confirmationDetails }),
    );
  }

  /**
   * Dialog, remote client and a change of the approval mode may all answer. Only the first answer
   * counts: a second approval would run the call twice, a late "no" would mark it cancelled while
   * it runs.
   */
  private async answer(entry: CallEntry, given: ToolCallAnswer): Promise<void> {
    const { call, question } = entry;
    if (call.status !== 'awaiting_approval' || entry.answer || !question) return;
    entry.answer = given;
    try {
      const result = await entry.runInContext(() =>
        handleConfirmationResponse(call, question, given, this.context),
      );
      const allowsMore = getDecisionFromOutcome(given.outcome) === 'auto_accept';
      if (result.kind === 'run' && allowsMore) await this.releaseOthers(entry);
      // The batch may have been aborted while the answer was in work.
      if (entry.call !== call) return;
      if (result.kind === 'ask') {
        const { request, tool } = call;
        const { invocation } = result;
        return this.ask(entry, { status: 'scheduled', request, tool, invocation }, result.question);
      }
      this.apply(entry, call, given.outcome, result);
    } catch (error) {
      if (entry.call === call) this.batch.fail(entry, error);
    } finally {
      if (entry.answer === given) entry.answer = undefined;
    }
    await this.onAnswered();
  }

  private apply(
    entry: CallEntry,
    call: WaitingToolCall,
    given: ToolConfirmationOutcome,
    result: Exclude<ConfirmationResult, { kind: 'ask' }>,
  ): void {
    const { batch } = this;
    const outcome = result.kind === 'cancel' ? ToolConfirmationOutcome.Cancel : given;
    entry.outcome = outcome;
    batch.endQuestion(entry, getDecisionFromOutcome(outcome));
    if (result.kind === 'cancel') {
      entry.isRefusedChange = !isSafeCall(call);
      batch.cancel(entry, result.message, result.reason);
      return;
    }
    if (result.kind === 'refuse') {
      batch.refuse(entry, result);
      return;
    }
    const { request, tool } = call;
    const { invocation } = result;
    // Other arguments were judged with the answer.
    if (invocation !== call.invocation) entry.judgedPlaces = readPlaces(invocation);
    const args = getRunningArguments(invocation);
    // The answer of a changed file shows where its text differs from the proposed one.
    const tellsItself = call.confirmationDetails.type === 'edit';
    const change = describeChangedArguments(entry.proposedArguments ?? args, args);
    if (change && !tellsItself) entry.hookContexts.push(change);
    batch.change(entry, { status: 'scheduled', request, tool, invocation, outcome });
  }

  /** Who allows something always has answered the other questions about it, too. */
  private async releaseOthers(answered: CallEntry): Promise<void> {
    const { batch, context } = this;
    this.releaseCount++;
    for (const entry of batch.entries) {
      const { call } = entry;
      const isOpen = () => entry.call === call && !entry.answer;
      // A hook that wants the user to look is not content with a rule.
      if (entry === answered || call.status !== 'awaiting_approval' || !isOpen()) continue;
      if (entry.isApprovedAfterHook) continue;
      const isFree = await entry.runInContext(() =>
        needsNoAnswer(context.config, call, batch.signal),
      );
      if (!isFree || !isOpen()) continue;
      const { request, tool, invocation } = call;
      batch.endQuestion(entry, 'auto_accept');
      batch.change(entry, { status: 'scheduled', request, tool, invocation });
    }
  }
}

/**
 * Only what is shown loses them. The texts of an edit stay, because editors give them back with the user's changes.
 */
function hideKeysOfQuestion(details: ToolCallConfirmationDetails): ToolCallConfirmationDetails {
  const hidden = hideUsedKeysIn(details);
  if (hidden === details) return details;
  const { warnings = [] } = hidden;
  const shown = { ...hidden, warnings: [KEYS_ARE_HIDDEN, ...warnings] };
  if (shown.type === 'edit' && details.type === 'edit') {
    const { newContent, originalContent } = details;
    return { ...shown, newContent, ...(originalContent !== undefined && { originalContent }) };
  }
  // A rule for the call would take the key into the settings.
  const hasRule = 'permissionRules' in details && 'permissionRules' in shown;
  const isKeyInRule = hasRule && details.permissionRules !== shown.permissionRules;
  return isKeyInRule ? { ...shown, hideAlwaysAllow: true } : shown;
}

const KEYS_ARE_HIDDEN = `Each ${MASK} stands for a key, which the call gets as it is.`;
