/*
 * Takes a request through a row of checks, from the cheapest to the judgement of its permissions,
 * and stops at the first that fails. What fails becomes an error response for the model, so a bad
 * request does not throw here but is answered like any other. Failures over arguments that the
 * tool is known for are also counted in `retries`, and the count adds advice once they repeat.
 * Between building and judging, the caller decides through `onBuilt` whether the judgement must
 * wait.
 */
import type { Config } from '../../config/config.ts';
import type { ToolCallVerdict } from '../../permissions/toolCallGate.ts';
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import {
  Kind,
  type ToolCallRequestInfo,
  type ToolCallResponseInfo,
  ToolErrorType,
} from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { duplicateProviderToolCallMessage } from '../chat/toolCallIds.ts';
import { describeRepeatedFailure } from '../loopDetection/repeatedToolCalls.ts';
import { decideCall } from './callVerdict.ts';
import { buildInvocation, type RetryCounts } from './invocationBuilding.ts';
import { createNotStartedToolErrorResponse } from './toolResponses.ts';
import { getToolNotFoundMessage } from './unknownTool.ts';

/**
 * An answer names the tool only if it was found before the request failed. A postponed request
 * carries nothing: the caller has been given tool and invocation through `onBuilt`.
 */
export type IntakeResult =
  | { kind: 'answered'; response: ToolCallResponseInfo; tool?: DeclarativeTool }
  | {
      kind: 'built';
      tool: DeclarativeTool;
      invocation: ToolInvocation;
      verdict: ToolCallVerdict;
    }
  | { kind: 'postponed' };

/** Turns what the model asked for into a judged invocation, or into an answer that says why not. */
export async function takeInRequest(
  config: Config,
  request: ToolCallRequestInfo,
  signal: AbortSignal,
  retries: RetryCounts,
  /** Gives false for a call that shall be judged later. */
  onBuilt: (tool: DeclarativeTool, invocation: ToolInvocation) => Promise<boolean>,
): Promise<IntakeResult> {
  const { name, args, callId } = request;
  // Comes before all else, since a repeated call must not run again however good its arguments
  // are.
  if (request.isReplay) {
    const message = duplicateProviderToolCallMessage(request.providerCallId ?? callId);
    return answer(request, message, ToolErrorType.EXECUTION_FAILED);
  }
  // A cut-off answer explains why the arguments can't be read, so this must stand before the
  // general case, which would only quote their beginning.
  if (request.argsError && request.wasOutputTruncated) {
    return answer(request, TRUNCATED_MESSAGE, ToolErrorType.INVALID_TOOL_PARAMS);
  }
  if (request.argsError) {
    const { reason, text } = request.argsError;
    const message = `The arguments of this call could not be read (${reason}), so it was not run. They began with: ${text}`;
    return answer(request, message, ToolErrorType.INVALID_TOOL_PARAMS);
  }

  const registry = config.getToolRegistry();
  let tool: DeclarativeTool | undefined;
  try {
    // Loading may throw, which is told apart from a name that nobody knows. Without a registry the
    // tool counts as not found.
    tool = await registry?.ensureTool(name);
    if (!tool) {
      const message = await getToolNotFoundMessage(name, registry);
      return answer(request, message, ToolErrorType.EXECUTION_FAILED);
    }
  } catch (error) {
    const message = `Tool "${name}" could not be loaded: ${getErrorMessage(error)}`;
    return answer(request, message, ToolErrorType.EXECUTION_FAILED);
  }

  // Here the arguments could be read, but may still lack their end, such as the second half of a
  // file's text. Tools that edit, delete or move are therefore stopped; the other kinds go on with
  // what has arrived.
  if (request.wasOutputTruncated && CHANGING_KINDS.has(tool.kind)) {
    return { ...answerBadArguments(request, TRUNCATED_MESSAGE, retries), tool };
  }
  const invocation = buildInvocation(tool, args, callId, request.prompt_id);
  if (invocation instanceof Error) {
    return { ...answerBadArguments(request, invocation.message, retries), tool };
  }
  // Must stand before `decideCall`: a call that depends on earlier ones would otherwise be judged
  // by a state that they are about to change.
  if (!(await onBuilt(tool, invocation))) return { kind: 'postponed' };
  return { kind: 'built', tool, ...(await decideCall(config, tool, request, invocation, signal)) };
}

function answer(
  request: ToolCallRequestInfo,
  message: string,
  type: ToolErrorType,
): Extract<IntakeResult, { kind: 'answered' }> {
  // The text for the screen is chosen by the beginning of the message, not by equality, because
  // advice may have been added behind it.
  const response = createNotStartedToolErrorResponse(request, message, type);
  // Who reads the screen has given no answer that could be cut off.
  if (message.startsWith(TRUNCATED_MESSAGE)) response.resultDisplay = TRUNCATED_DISPLAY;
  return { kind: 'answered', response };
}

function answerBadArguments(request: ToolCallRequestInfo, message: string, retries: RetryCounts) {
  const count = retries.recordRetryableToolError(request.name, message);
  // With counts of 1 and 2 the message goes out alone; from 3 on the advice follows after a blank
  // line.
  const advice = count >= ADVISE_AFTER ? `\n\n${describeRepeatedFailure(count)}` : '';
  return answer(request, message + advice, ToolErrorType.INVALID_TOOL_PARAMS);
}

const ADVISE_AFTER = 3;
const CHANGING_KINDS: ReadonlySet<Kind> = new Set([Kind.Edit, Kind.Delete, Kind.Move]);
const TRUNCATED_MESSAGE =
  'Your answer was cut off at the output limit, so the arguments of this call may be incomplete. Nothing was changed. Call the tool again with less text, in several steps if necessary.';
const TRUNCATED_DISPLAY =
  'The model has reached the end of its output in the middle of this call. Nothing was changed.';
