import type { ToolCallVerdict } from '../../permissions/toolCallGate.ts';
import type { DeclarativeTool } from '../../tools/base/toolBase.ts';
import {
  Kind,
  type ToolCallRequestInfo,
  type ToolCallResponseInfo,
  ToolErrorType,
} from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { CallEntry } from './callEntry.ts';
import { isSafeCall } from './concurrencySafety.ts';
import { type CompletedToolCall, isCompleted, type ToolCall } from './toolCallRecords.ts';
import { CANCELLED_MESSAGE } from './toolCallRun.ts';
import { createErrorResponse } from './toolResponses.ts';
import { setToolSpanFailure, type ToolSpans } from './toolSpans.ts';

/** The calls of one answer. Whatever becomes of one is written down here, with its spans. */
export class ToolCallBatch {
  readonly entries: readonly CallEntry[];
  readonly signal: AbortSignal;
  private readonly spans: ToolSpans;
  /** Told of every change of a call. */
  private readonly onChange: () => void;

  constructor(
    requests: readonly ToolCallRequestInfo[],
    signal: AbortSignal,
    spans: ToolSpans,
    onChange: () => void,
  ) {
    this.signal = signal;
    this.spans = spans;
    this.onChange = onChange;
    this.entries = requests.map(
      request =>
        new CallEntry(request, spans.startToolSpan(request.name, { call_id: request.callId })),
    );
  }

  /** Calls of the same answer that are still going to change something first. */
  getOpenChangesBefore(entry: CallEntry): CallEntry[] {
    return this.getEntriesBefore(entry).filter(
      ({ call }) => !isCompleted(call) && !isSafeCall(call),
    );
  }

  /** The text that a change looks for may be known by then, or be there. */
  hasOpenCallsBefore(entry: CallEntry): boolean {
    return this.getEntriesBefore(entry).some(({ call }) => !isCompleted(call));
  }

  isBehindRefusedChange(entry: CallEntry): boolean {
    return this.getEntriesBefore(entry).some(({ isRefusedChange }) => isRefusedChange);
  }

  /**
   * What the user has not been asked about doesn't follow a change that he refused. When he said why, the
   * work goes on, and a look around is of use for it.
   */
  mustSkip(entry: CallEntry): boolean {
    if (entry.question) return false;
    const refused = this.getEntriesBefore(entry).filter(({ isRefusedChange }) => isRefusedChange);
    const isExplained = refused.every(
      ({ call }) => isCompleted(call) && call.response.refusalReason !== undefined,
    );
    return refused.length > 0 && !(isExplained && isSafeCall(entry.call));
  }

  /** A command behind a change that failed would test, or commit, a text that the model did not mean. */
  buildsOnFailedChange(entry: CallEntry): boolean {
    return (
      hasKind(entry.call, Kind.Execute) &&
      !isSafeCall(entry.call) &&
      this.getEntriesBefore(entry).some(
        ({ call }) => call.status === 'error' && hasKind(call, Kind.Edit),
      )
    );
  }

  private getEntriesBefore(entry: CallEntry): readonly CallEntry[] {
    return this.entries.slice(0, this.entries.indexOf(entry));
  }

  change(entry: CallEntry, call: ToolCall): void {
    entry.call = call;
    this.onChange();
  }

  // How a call can end

  /** The user has refused a change on which this call may build. */
  skip(entry: CallEntry): void {
    this.cancel(entry, SKIPPED_MESSAGE);
  }

  /** The turn goes on: the model repeats the change, and this call behind it. */
  skipBehindFailure(entry: CallEntry): void {
    this.refuse(entry, {
      message: FAILED_CHANGE_MESSAGE,
      errorType: ToolErrorType.EXECUTION_FAILED,
      failureKind: 'tool_error',
    });
  }

  cancel(entry: CallEntry, message = CANCELLED_MESSAGE, refusalReason?: string): void {
    entry.isPostponed = false;
    setToolSpanFailure(entry.span, 'cancelled', message);
    const response = createErrorResponse(entry.request, message, undefined, 'not_started');
    if (refusalReason) response.refusalReason = refusalReason;
    const details = entry.question?.details;
    if (details?.type === 'edit') {
      // The user sees what was not done.
      const { fileDiff, fileName, filePath, originalContent = null, newContent } = details;
      response.resultDisplay = { fileDiff, fileName, filePath, originalContent, newContent };
    }
    this.finish(entry, 'cancelled', response);
  }

  refuse(
    entry: CallEntry,
    { message, errorType, failureKind }: Omit<Extract<ToolCallVerdict, { kind: 'refuse' }>, 'kind'>,
  ): void {
    const status = entry.call.status === 'executing' ? 'failed' : 'not_started';
    setToolSpanFailure(entry.span, failureKind, message);
    this.finish(entry, 'error', createErrorResponse(entry.request, message, errorType, status));
  }

  fail(entry: CallEntry, error: unknown): void {
    const errorType = ToolErrorType.EXECUTION_FAILED;
    const message = getErrorMessage(error);
    this.refuse(entry, { message, errorType, failureKind: 'tool_exception' });
  }

  finish(
    entry: CallEntry,
    status: CompletedToolCall['status'],
    response: ToolCallResponseInfo,
    tool: DeclarativeTool | undefined = 'tool' in entry.call ? entry.call.tool : undefined,
  ): void {
    const { call } = entry;
    if (isCompleted(call)) return;
    this.change(entry, {
      status,
      request: call.request,
      tool,
      invocation: 'invocation' in call ? call.invocation : undefined,
      response,
      durationMs: entry.durationMs,
      outcome: entry.outcome,
    });
    // An answered one has ended already.
    this.endQuestion(entry, 'aborted', 'system');
    // Other calls of the batch may work for a long time yet.
    this.spans.endToolSpan(entry.span);
  }

  /** Until its answer, the call waits for the user and for nothing else. */
  beginQuestion(entry: CallEntry): void {
    entry.blockedSpan ??= this.spans.startToolBlockedOnUserSpan(entry.span, {
      tool_name: entry.request.name,
      call_id: entry.request.callId,
    });
  }

  endQuestion(entry: CallEntry, decision: string, source = 'user'): void {
    if (!entry.blockedSpan) return;
    this.spans.endToolBlockedOnUserSpan(entry.blockedSpan, { decision, source });
    entry.blockedSpan = undefined;
  }
}

function hasKind(call: ToolCall, kind: Kind): boolean {
  return 'tool' in call && call.tool?.kind === kind;
}

const FAILED_CHANGE_MESSAGE =
  'Not run, because a change of a file before it failed. Make that change first, then repeat this call. If the change can not be made, repeat the call only if it makes sense without it.';
const SKIPPED_MESSAGE = 'Skipped, because an earlier call of this answer was rejected.';
