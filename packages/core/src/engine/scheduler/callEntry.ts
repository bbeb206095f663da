import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import type { PlanModeShellDecision, ToolCallAnswer } from '../../permissions/planModeShell.ts';
import type {
  ToolCallConfirmationDetails,
  ToolCallRequestInfo,
  ToolConfirmationOutcome,
} from '../../tools/base/toolTypes.ts';
import type { ToolCall } from './toolCallRecords.ts';
import type { ToolSpan } from './toolSpans.ts';

/** What the user is asked about a call. */
export interface Question {
  /** The tool's own, with its own `onConfirm`. */
  details: ToolCallConfirmationDetails;
  planDecision?: PlanModeShellDecision;
}

/** Runs something later as if it had been called now. */
export function captureContext(): <Result>(run: () => Result) => Result {
  return AsyncLocalStorage.snapshot();
}

/** What the scheduler knows of one call while its batch lives. It goes with the batch. */
export class CallEntry {
  call: ToolCall;
  /** The id that the record of its result will have: other calls of the batch may already name it. */
  readonly recordId = randomUUID();
  readonly span: ToolSpan;
  /** How long the tool itself has worked: no question, hook or other call of the batch counts. */
  durationMs = 0;
  question: Question | undefined;
  blockedSpan: ToolSpan | undefined;
  /** Where its paths led when it was judged. A call before it may have turned a link round. */
  judgedPlaces: readonly string[] | undefined;
  /** The answer that is in work: no other one counts. */
  answer: ToolCallAnswer | undefined;
  /** The answer that decided about the call. */
  outcome: ToolConfirmationOutcome | undefined;
  /** The user has approved the call after a hook had asked for that. */
  isApprovedAfterHook = false;
  /** Can only be judged when the calls before it have run: it changes what they make. */
  isPostponed = false;
  /** The user wanted no part of it, and what follows may build on it. */
  isRefusedChange = false;
  /** The characters that its result may have. */
  textRoom = Number.POSITIVE_INFINITY;
  /** The arguments of the model, as the tool understands them. */
  proposedArguments: Record<string, unknown> | undefined;
  /** What the model reads behind the result: words of hooks, and what the user has changed. */
  readonly hookContexts: string[] = [];

  /**
   * Runs something where the call came from: on its model, for its agent, goal and daemon request.
   * An answer comes from somewhere else, and so does the end of the batch before.
   */
  readonly runInContext = captureContext();

  constructor(request: ToolCallRequestInfo, span: ToolSpan) {
    this.call = { status: 'validating', request };
    this.span = span;
  }

  get request(): ToolCallRequestInfo {
    return this.call.request;
  }
}
