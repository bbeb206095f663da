/** What the hooks of a finished batch are told, and what their answer does to its last call. */
import type { HookPermissionMode } from '../../hooks/hookTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { type ToolCallResponseInfo, ToolErrorType } from '../../tools/base/toolTypes.ts';
import type { Part } from '../content/contentTypes.ts';
import { getFunctionResponseParts } from '../content/parts.ts';
import type { CompletedToolCall } from './toolCallRecords.ts';
import type { ToolHooks } from './toolHooks.ts';
import { createErrorResponse } from './toolResponses.ts';

/**
 * A batch hook receives one such record per call, as plain data in snake case.
 */
export interface PostToolBatchToolCall {
  tool_name: string;
  tool_input: Record<string, unknown>;
  tool_use_id: string;
  tool_call_id: string;
  status: CompletedToolCall['status'];
  tool_response: Record<string, unknown>;
}

/**
 * Both id fields carry the same `callId`. The input is the `args` of the request, not what the
 * invocation may have been changed to run with.
 */
export function toPostToolBatchToolCall(call: CompletedToolCall): PostToolBatchToolCall {
  const { callId, name, args } = call.request;
  return {
    tool_name: name,
    tool_input: args,
    tool_use_id: callId,
    tool_call_id: callId,
    status: call.status,
    tool_response: serializeToolResponse(call.response),
  };
}

/**
 * Fields that are missing in the response stay as keys with the value undefined, while the vision
 * bridge notice gets a key only when there is one.
 */
export function serializeToolResponse(response: ToolCallResponseInfo): Record<string, unknown> {
  return {
    response_parts: response.responseParts.map(summarizeBatchResponsePart),
    result_display: response.resultDisplay,
    error: response.error?.message,
    error_type: response.errorType,
    execution_status: response.executionStatus,
    content_length: response.contentLength,
    ...(response.visionBridgeNotice && { vision_bridge_notice: response.visionBridgeNotice }),
  };
}

/** Hooks get to know that there was an image, not its megabytes. */
export function summarizeBatchResponsePart(part: Part): Part {
  if (part.inlineData) {
    const { mimeType } = part.inlineData;
    return { ...part, inlineData: { mimeType, data: '<binary omitted>' } };
  }
  // The media of a function response sit in parts nested inside it, so these go through the same
  // function, at whatever depth. A part without them is handed on as the same object; the others
  // are copied, and the response of the call keeps its data.
  const nested = getFunctionResponseParts(part);
  if (!part.functionResponse || !nested) return part;
  const parts = nested.map(summarizeBatchResponsePart);
  return { ...part, functionResponse: { ...part.functionResponse, parts } };
}

export function appendContextToResponsePart(part: Part, context: string): Part {
  const { functionResponse } = part;
  // Only a function response has a field the text could go into. Handing back the very same part
  // is the sign by which the caller knows that nothing was added.
  if (!functionResponse) {
    log.warn('appendContextToResponsePart: no functionResponse on part, additionalContext dropped');
    return part;
  }
  const response = functionResponse.response ?? {};
  const { output, error } = response;
  // Picks the field that the model already reads. A string `output` wins even beside an error; an
  // `output` of another type wins only if `error` is no string. So `{ output: { a: 1 } }` gets
  // `{"a":1}`, a blank line and the context as its output, while `{ output: {}, error: 'no' }` has
  // its error extended.
  const isOutput =
    typeof output === 'string' || (Object.hasOwn(response, 'output') && typeof error !== 'string');
  const field = isOutput ? 'output' : 'error';
  const current = isOutput ? output : typeof error === 'string' ? error : response;
  const text = typeof current === 'string' ? current : JSON.stringify(current);
  const amended = { ...response, [field]: `${text}\n\n${context}` };
  return { ...part, functionResponse: { ...functionResponse, response: amended } };
}

/** Puts the text behind the response's own. */
export function appendContextToToolResponse(
  response: ToolCallResponseInfo,
  context: string | undefined,
): ToolCallResponseInfo {
  const last = response.responseParts.at(-1);
  if (!context || !last) return response;
  const amended = appendContextToResponsePart(last, context);
  // The same object means the context was dropped, so the length below must not grow either.
  if (amended === last) return response;
  // The 2 stands for the two line breaks before the context: a length of 100 and a context of 20
  // characters give 122. A response without a known length stays without one.
  return {
    ...response,
    responseParts: [...response.responseParts.slice(0, -1), amended],
    ...(response.contentLength !== undefined && {
      contentLength: response.contentLength + context.length + 2,
    }),
  };
}

export function withPostToolBatchAdditionalContext(
  calls: CompletedToolCall[],
  context: string | undefined,
): CompletedToolCall[] {
  return changeLast(calls, call => ({
    ...call,
    response: appendContextToToolResponse(call.response, context),
  }));
}

export function withPostToolBatchArtifacts(
  calls: CompletedToolCall[],
  artifacts: ToolCallResponseInfo['artifacts'] = [],
): CompletedToolCall[] {
  // Without new artifacts the caller's own array goes back, uncopied. The default covers hooks
  // that give none.
  if (artifacts.length === 0) return calls;
  return changeLast(calls, call => {
    const all = [...(call.response.artifacts ?? []), ...artifacts];
    return { ...call, response: { ...call.response, artifacts: all } };
  });
}

/** The last call's result gives way to the reason of the stop. */
export function withPostToolBatchStop(
  calls: CompletedToolCall[],
  reason: string,
): CompletedToolCall[] {
  // The response is built anew, and of the old one only the execution status is passed on, so
  // hooks that stop a batch do not hide whether the tool had run. Request, tool, invocation and
  // duration stay, so the record still belongs to the same call.
  return changeLast(calls, ({ request, tool, invocation, durationMs, response }) => ({
    status: 'error',
    request,
    tool,
    invocation,
    durationMs,
    response: createErrorResponse(
      request,
      reason,
      ToolErrorType.EXECUTION_DENIED,
      response.executionStatus,
    ),
  }));
}

/** Asks the hooks once about the whole batch. One that fails changes nothing. */
export async function applyBatchHooks(
  hooks: ToolHooks | undefined,
  calls: CompletedToolCall[],
  mode: HookPermissionMode,
  signal: AbortSignal,
): Promise<CompletedToolCall[]> {
  if (!hooks?.firePostToolBatchEvent || !hooks.hasHooksForEvent('PostToolBatch')) return calls;
  try {
    const output = await hooks.firePostToolBatchEvent(
      calls.map(toPostToolBatchToolCall),
      mode,
      signal,
    );
    if (!output) return calls;
    // The stop comes last because it replaces the response that the two steps before it have
    // extended. Each step returns new records and leaves `calls` untouched, which lets the catch
    // below hand back the batch as it was, never half changed.
    const informed = withPostToolBatchAdditionalContext(calls, output.getAdditionalContext());
    const equipped = withPostToolBatchArtifacts(informed, output.getArtifacts?.());
    const { blocked, reason } = output.getBlockingError();
    if (!blocked && !output.shouldStopExecution()) return equipped;
    // The reason of a block goes first; an empty one falls back to the general reason of the
    // output.
    return withPostToolBatchStop(equipped, reason || output.getEffectiveReason());
  } catch (error) {
    log.warn('PostToolBatch hooks failed:', error);
    return calls;
  }
}

function changeLast(
  calls: CompletedToolCall[],
  change: (call: CompletedToolCall) => CompletedToolCall,
): CompletedToolCall[] {
  // An empty batch has no last call and comes back as it is. Otherwise the array is copied, and
  // the earlier calls in it remain the same objects.
  const last = calls.at(-1);
  return last ? [...calls.slice(0, -1), change(last)] : calls;
}

const log = createDebugLogger('TOOL_SCHEDULER');
