/** The spans of prompts, tools, hooks and model requests. Loaded only while telemetry is switched on. */
import {
  type Attributes,
  context,
  INVALID_SPAN_CONTEXT,
  type Span,
  SpanKind,
  SpanStatusCode,
  trace,
} from '@opentelemetry/api';
import type { SubagentOutcome, ToolSpan, ToolSpans } from '../../engine/scheduler/toolSpans.ts';
import { modelAttemptContext } from '../../runtime/asyncContexts.ts';
import { getErrorType } from '../../utils/errors/errors.ts';
import { readMember } from '../../utils/json/members.ts';
import {
  addToolArgumentsAttributes,
  addToolCallResultAttributes,
  normalizeAgentFinishReason,
} from '../genAi/agentMessages.ts';
import { contentCapture } from '../genAi/contentCapture.ts';
import { createGenAiExchange } from '../genAi/genAiExchange.ts';
import type { ModelCallDetails, ModelCallOutcome, ModelCallSpan } from '../genAi/reporters.ts';
import {
  serializeContextUsageForSpanStart,
  serializeFinishedContextUsage,
} from './contextUsageAttribute.ts';
import { runInDaemonSpan } from './daemonTracing.ts';
import { LAUNCHED_AGENT, runInInteractionSpan, SPAN_SUBAGENT } from './interactionSpans.ts';
import { isValidContextUsage } from './modelCallSpan.ts';
import { endSpan, recordActivity } from './spanRegistry.ts';
import { failSpan, finishWithError, startSpan } from './startSpan.ts';
import type { Tracing } from './tracing.ts';

const SPAN_TOOL = 'tarn-code.tool';
const SPAN_TOOL_EXECUTION = 'tarn-code.tool.execution';
const SPAN_TOOL_BLOCKED_ON_USER = 'tarn-code.tool.blocked_on_user';
const SPAN_HOOK = 'tarn-code.hook';
const SPAN_MODEL_REQUEST = 'tarn-code.model_request';

export const tracing: Tracing = {
  runInInteractionSpan,
  runInDaemonSpan,

  async runInHookSpan(event, run) {
    const span = startSpan(SPAN_HOOK, { hook_event: event });
    // Stays false when run throws, so a hook that crashed ends as hook_error, and its error still
    // reaches the caller.
    let isSuccess = false;
    try {
      const result = await context.with(trace.setSpan(context.active(), span), run);
      isSuccess = result.success;
      return result;
    } finally {
      endSpan(span, it => finishHook(it, isSuccess));
    }
  },
};

/** The scheduler holds them without knowing what they are. */
export const toolSpans: ToolSpans = {
  startToolSpan: (toolName, { call_id }) => {
    const attributes = {
      'gen_ai.operation.name': 'execute_tool',
      'gen_ai.tool.name': toolName,
      'gen_ai.tool.call.id': call_id,
      'tool.name': toolName,
      'tool.call_id': call_id,
    };
    // Waiting keeps the sweep from ending this span and those around it, however long the tool is
    // silent. It stays open until endToolSpan or the end of the process.
    return new SchedulerSpan(startSpan(SPAN_TOOL, attributes, { isWaiting: true }));
  },
  endToolSpan: span => endSpan(asSpan(span)),
  runInToolSpanContext: (span, run) =>
    context.with(trace.setSpan(context.active(), asSpan(span)), run),

  startToolExecutionSpan: (toolSpan, { tool_name, args }) => {
    // The arguments go on the tool's own span, not on the execution span that starts here.
    addToolArgumentsAttributes(contentCapture, asSpan(toolSpan), args);
    // The parent is named outright, because the tool's span need not be the active one when the
    // scheduler calls.
    const parent = trace.setSpan(context.active(), asSpan(toolSpan));
    const attributes = { 'tool.name': tool_name };
    return new SchedulerSpan(
      startSpan(SPAN_TOOL_EXECUTION, attributes, { parent, isWaiting: true }),
    );
  },
  endToolExecutionSpan: (span, toolSpan, { success, result }) => {
    // Written while the tool's span is still open, as an ended span takes no more attributes. Only
    // the execution ends here; endToolSpan has to follow.
    addToolCallResultAttributes(contentCapture, asSpan(toolSpan), result);
    endSpan(asSpan(span), it => it.setAttributes({ success }));
  },

  startToolBlockedOnUserSpan: (toolSpan, { tool_name, call_id }) => {
    const parent = trace.setSpan(context.active(), asSpan(toolSpan));
    const attributes = { 'tool.name': tool_name, 'tool.call_id': call_id };
    // The user may take any time to answer, so this wait also protects the tool's span and
    // whatever is open above it.
    const span = startSpan(SPAN_TOOL_BLOCKED_ON_USER, attributes, { parent, isWaiting: true });
    return new SchedulerSpan(span);
  },
  // The duration runs from the moment the span was wrapped. It is worked out inside the callback,
  // which a span that has already ended never reaches.
  endToolBlockedOnUserSpan: (span, { decision, source }) =>
    endSpan(asSpan(span), it =>
      it.setAttributes({
        duration_ms: span instanceof SchedulerSpan ? Date.now() - span.startTime : 0,
        ...(decision && { decision }),
        ...(source && { source }),
      }),
    ),

  startHookSpan: ({ hookEvent, toolName, toolUseId, isInterrupt }) => {
    const attributes = {
      hook_event: hookEvent,
      'tool.name': toolName,
      ...(toolUseId && { 'tool.use_id': toolUseId }),
      ...(isInterrupt !== undefined && { is_interrupt: isInterrupt }),
    };
    // Not marked as waiting: a hook in which nothing happens for more than 30 minutes is ended by
    // the sweep as abandoned, and endHookSpan then changes nothing.
    return new SchedulerSpan(startSpan(SPAN_HOOK, attributes));
  },
  endHookSpan: (span, { success }) => endSpan(asSpan(span), it => finishHook(it, success)),

  async runWithSubagentSpan(launch, run, describeOutcome) {
    const { agentId, subagentName, agentDescription, invocationKind, isBuiltIn } = launch;
    const attributes = {
      'gen_ai.operation.name': 'invoke_agent',
      'gen_ai.agent.id': agentId,
      'gen_ai.agent.name': subagentName,
      'gen_ai.agent.description': agentDescription,
      'tarn-code.invocation_kind': invocationKind,
      'tarn-code.is_built_in': isBuiltIn,
      ...(launch.modelOverride && { 'tarn-code.model_override': launch.modelOverride }),
    };
    const span = startSpan(SPAN_SUBAGENT, attributes, { isWaiting: true });
    // Spans started within run become children of this one, and code there can read the agent's id
    // from the same context.
    const own = trace.setSpan(context.active(), span).setValue(LAUNCHED_AGENT, agentId);
    try {
      const result = await context.with(own, run);
      // describeOutcome is called inside endSpan, which catches what it throws. A failing
      // description therefore costs some attributes, not the agent's result, and does not lead to
      // the catch below.
      endSpan(span, it => finishAgent(it, describeOutcome(result)));
      return result;
    } catch (error) {
      endSpan(span, it => failSpan(it, getErrorType(error)));
      throw error;
    }
  },
};

/** Why an agent has failed may quote files and prompts. */
function finishAgent(
  span: Span,
  { status, terminateReason, errorType, resultSummaryPresent }: SubagentOutcome,
): void {
  span.setAttributes({
    status,
    result_summary_present: resultSummaryPresent,
    ...(terminateReason && { terminate_reason: terminateReason }),
  });
  // Any other status leaves the span's status unset, neither OK nor an error.
  if (status === 'completed') span.setStatus({ code: SpanStatusCode.OK });
  else if (status === 'failed') failSpan(span, errorType ?? 'error');
}

/** What a hook has printed may hold anything. */
function finishHook(span: Span, isSuccess: boolean): void {
  if (isSuccess) span.setAttributes({ success: true });
  else failSpan(span, 'hook_error');
}

/**
 * Wraps an OpenTelemetry span so that the scheduler deals with no more than ToolSpan. asSpan is
 * the way back, and it goes by this class.
 */
class SchedulerSpan implements ToolSpan {
  readonly span: Span;
  /**
   * Kept here because the Span interface gives no way to read when it began.
   */
  readonly startTime = Date.now();

  constructor(span: Span) {
    this.span = span;
  }

  setAttributes(attributes: Attributes): void {
    this.span.setAttributes(attributes);
  }

  /** Why a tool has failed may quote files and prompts. */
  setStatus({ code, message }: { code: number; message?: string }): void {
    this.span.setStatus({ code, ...(contentCapture.isEnabled && message && { message }) });
  }
}

/** A call that began before telemetry did has a span that records nothing. */
function asSpan(span: ToolSpan): Span {
  return span instanceof SchedulerSpan ? span.span : NO_SPAN;
}

/**
 * One instance can serve all calls, as it keeps no state. A child started under it begins a trace
 * of its own.
 */
const NO_SPAN = trace.wrapSpanContext(INVALID_SPAN_CONTEXT);

/** One attempt on the wire. A repeat is a sibling. */
export function startModelCallSpan(details: ModelCallDetails): ModelCallSpan {
  const { provider, operation, outputType, model, promptId, streaming, contextUsage } = details;
  // What is known before the request goes out. The end replaces it once the real number of input
  // tokens is there.
  const usage = serializeContextUsageForSpanStart(contextUsage);
  // Read from the async context, so callers need not pass it. The comparison with undefined below
  // keeps an attempt 0.
  const attempt = modelAttemptContext.getStore();
  const attributes = {
    'gen_ai.operation.name': operation,
    'gen_ai.provider.name': provider,
    'gen_ai.request.model': model,
    'tarn-code.prompt_id': promptId,
    'gen_ai.request.stream': streaming,
    ...(attempt !== undefined && { 'tarn-code.attempt': attempt }),
    ...(outputType && { 'gen_ai.output.type': outputType }),
    ...(usage && { 'tarn-code.context_usage': usage }),
  };
  // Not marked as waiting, so only its steps keep it alive. After more than 30 minutes without one
  // the sweep ends it, and the outcome passed to end is dropped.
  const span = startSpan(SPAN_MODEL_REQUEST, attributes, { kind: SpanKind.CLIENT });
  const exchange = createGenAiExchange(trace.setSpan(context.active(), span), span, contentCapture);
  return {
    run: step => {
      // Each piece of an answer is a step. Slow models write for longer than an hour.
      recordActivity(span.spanContext().spanId);
      return context.with(exchange.context, step);
    },
    end: outcome =>
      endSpan(span, it => {
        // The exchange finishes while its span can still be written to. Should anything in here
        // throw, endSpan catches it and ends the span all the same.
        exchange.controller.finish();
        finishModelCall(it, outcome);
        const inputTokens = readMember(outcome.usage, 'inputTokens');
        // Without a figure from the start, or without a number of input tokens, the attribute
        // stays as it was.
        if (!usage || !isValidContextUsage(contextUsage) || typeof inputTokens !== 'number') return;
        const finished = serializeFinishedContextUsage(contextUsage, inputTokens);
        if (finished) it.setAttribute('tarn-code.context_usage', finished);
      }),
  };
}

function finishModelCall(span: Span, outcome: ModelCallOutcome): void {
  const usage: Record<string, unknown> = { ...outcome.usage };
  // Finish reasons with no normalized name are dropped: of two reasons, one of them unknown, one
  // remains.
  const figures: Record<string, unknown> = {
    'gen_ai.response.id': outcome.responseId,
    'gen_ai.response.model': outcome.responseModel,
    'gen_ai.response.finish_reasons': outcome.finishReasons?.flatMap(
      reason => normalizeAgentFinishReason(reason) ?? [],
    ),
    'gen_ai.usage.input_tokens': usage['inputTokens'],
    'gen_ai.usage.output_tokens': usage['outputTokens'],
    'gen_ai.usage.cache_read.input_tokens': usage['cachedInputTokens'],
    'gen_ai.usage.cache_creation.input_tokens': usage['cacheCreationInputTokens'],
    'tarn-code.time_to_first_token_ms': outcome.timeToFirstTokenMs,
  };
  for (const [name, value] of Object.entries(figures)) {
    // A count of 0 is written; only unknown figures are left out. The cast is for the compiler:
    // numbers and arrays pass through unchanged.
    if (value !== undefined) span.setAttribute(name, value as string);
  }
  if (outcome.error !== undefined) finishWithError(span, outcome.error);
}
