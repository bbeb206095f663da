import type { ToolCall, WaitingToolCall } from '../engine/scheduler/toolCallRecords.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { type EditConfirmationDetails, ToolConfirmationOutcome } from '../tools/base/toolTypes.ts';
import type { IdeClient } from './ideClient.ts';

type DiffClient = Pick<IdeClient, 'openDiff' | 'resolveDiffFromCli'>;

interface ShownDiff {
  filePath: string;
  newContent: string;
  /** Of the question as it stands now: it may have been asked anew with the same text. */
  onConfirm: EditConfirmationDetails['onConfirm'];
}

/**
 * Shows the changes that wait for the user's approval in the editor, too. The first answer wins, and the
 * other side closes its question.
 */
export class EditorDiffs {
  private readonly getClient: () => DiffClient | undefined;
  /** By the id of the call. */
  private readonly shown = new Map<string, ShownDiff>();
  /** Requests may overtake each other, and the next change of a file must not be closed with the last. */
  private closing: Promise<unknown> = Promise.resolve();

  constructor(getClient: () => DiffClient | undefined) {
    this.getClient = getClient;
  }

  /** Takes the calls of the batch that runs, at every change of one. */
  follow(calls: readonly ToolCall[]): void {
    for (const [callId, diff] of [...this.shown]) {
      const call = calls.find(({ request }) => request.callId === callId);
      if (call?.status === 'awaiting_approval' && isShown(call, diff)) {
        diff.onConfirm = call.confirmationDetails.onConfirm;
        continue;
      }
      this.shown.delete(callId);
      const isOpen = !call || call.status === 'awaiting_approval' || call.status === 'cancelled';
      this.close(diff.filePath, isOpen ? 'rejected' : 'accepted');
    }
    for (const call of calls) {
      if (call.status === 'awaiting_approval' && !this.shown.has(call.request.callId)) {
        void this.show(call);
      }
    }
  }

  private close(filePath: string, outcome: 'accepted' | 'rejected'): void {
    const closing = this.getClient()?.resolveDiffFromCli(filePath, outcome);
    this.closing = Promise.allSettled([this.closing, closing]);
  }

  private async show({ request, confirmationDetails: details }: WaitingToolCall): Promise<void> {
    const client = this.getClient();
    // Where the proposal can't be changed, a text edited there would be lost without a word.
    if (!client || details.type !== 'edit' || details.skipIdeDiff || details.hideModify) return;
    const { filePath, newContent, onConfirm } = details;
    // The editor shows one change of a file at a time; the next follows when it is settled.
    if ([...this.shown.values()].some(diff => diff.filePath === filePath)) return;
    const diff: ShownDiff = { filePath, newContent, onConfirm };
    this.shown.set(request.callId, diff);
    await this.closing;
    if (this.shown.get(request.callId) !== diff) return;
    const outcome = await client.openDiff(filePath, newContent);
    // Answered in the terminal, or asked anew with another proposal.
    if (this.shown.get(request.callId) !== diff) return;
    if (outcome.status === 'undecided') return;
    this.shown.delete(request.callId);
    try {
      if (outcome.status === 'rejected')
        return await diff.onConfirm(ToolConfirmationOutcome.Cancel);
      const isChanged = outcome.content !== newContent;
      // What will be written has to pass the rules like any other proposal.
      await diff.onConfirm(
        ToolConfirmationOutcome.ProceedOnce,
        isChanged ? { newContent: outcome.content } : undefined,
      );
    } catch (error) {
      log.warn('The answer of the editor could not be used:', error);
    }
  }
}

function isShown({ confirmationDetails }: WaitingToolCall, { newContent }: ShownDiff): boolean {
  return confirmationDetails.type === 'edit' && confirmationDetails.newContent === newContent;
}

const log = createDebugLogger('IDE');
