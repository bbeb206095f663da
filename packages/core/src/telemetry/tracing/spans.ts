/** The spans of prompts, tools, hooks and model requests. Loaded only while telemetry is switched on. */
import {
  type Attributes,
  type Context,
  context,
  createContextKey,
  INVALID_SPAN_CONTEXT,
  ROOT_CONTEXT,
  type Span,
  SpanKind,
  SpanStatusCode,
  trace,
} from '@opentelemetry/api';
import type { SubagentOutcome, ToolSpan, ToolSpans } from '../../engine/scheduler/toolSpans.ts';
import { modelAttemptContext, subagentIdentityContext } from '../../runtime/asyncContexts.ts';
import { getErrorStatus, getErrorType } from '../../utils/errors/errors.ts';
import {
  AgentOutputMessageCapture,
  addAgentInputMessageAttributes,
  addToolArgumentsAttributes,
  addToolCallResultAttributes,
  addUserPromptAttributes,
} from '../genAi/agentMessages.ts';
import { type ContentCapture, createGenAiExchange } from '../genAi/genAiExchange.ts';
import type { ModelCallDetails, ModelCallOutcome, ModelCallSpan } from '../genAi/reporters.ts';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';
import { serializeContextUsage } from './contextUsageAttribute.ts';
import { findSessionId, setSessionIdOnContext } from './sessionContext.ts';
import { endSpan, registerSpan, touchSpan } from './spanRegistry.ts';
import type { InteractionConfig, InteractionOptions, Tracing } from './tracing.ts';

const SPAN_INTERACTION = 'tarn-code.interaction';
const SPAN_SUBAGENT = 'tarn-code.subagent';
const SPAN_TOOL = 'tarn-code.tool';
const SPAN_TOOL_EXECUTION = 'tarn-code.tool.execution';
const SPAN_TOOL_BLOCKED_ON_USER = 'tarn-code.tool.blocked_on_user';
const SPAN_HOOK = 'tarn-code.hook';
const SPAN_MODEL_REQUEST = 'tarn-code.model_request';

let interactionSequence = 0;

export const tracing: Tracing = {
  async runInInteractionSpan(config, options, run) {
    const agent = subagentIdentityContext.getStore();
    const launch = context.active().getValue(LAUNCHED_AGENT);
    // The span of the whole agent tells of its prompts.
    if (agent && launch === agent.id) {
      const own = trace.getActiveSpan();
      own?.setAttributes(getInteractionAttributes(config, options));
      if (own && options.prompt) addAgentInputMessageAttributes(capture, own, options.prompt);
      const output = new AgentOutputMessageCapture(capture);
      const result = await run(event => output.observe(event));
      if (own) output.writeToSpan(own);
      return result;
    }
    // The work of an agent belongs to the call that has started it.
    const parent = agent ? context.active() : ROOT_CONTEXT;
    const attributes = {
      ...getInteractionAttributes(config, options),
      ...(agent && { 'gen_ai.agent.id': agent.id, 'gen_ai.agent.name': agent.type }),
      ...(!agent && { 'interaction.sequence': ++interactionSequence }),
    };
    const name = agent ? SPAN_SUBAGENT : SPAN_INTERACTION;
    const span = registerSpan(start(name, attributes, parent));
    if (options.prompt) {
      addAgentInputMessageAttributes(capture, span, options.prompt);
      addUserPromptAttributes(capture, span, options.prompt);
    }
    const own = setSessionIdOnContext(trace.setSpan(parent, span), config.getSessionId());
    const output = new AgentOutputMessageCapture(capture);
    try {
      const result = await context.with(own, () => run(event => output.observe(event)));
      endSpan(span, it => {
        output.writeToSpan(it);
        finishInteraction(it, result.reason);
      });
      return result;
    } catch (error) {
      endSpan(span, it => fail(it, getErrorType(error)));
      throw error;
    }
  },

  async runInHookSpan(event, run) {
    const span = registerSpan(start(SPAN_HOOK, { hook_event: event }));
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

function getInteractionAttributes(
  config: InteractionConfig,
  { promptId, messageType, model }: InteractionOptions,
): Attributes {
  const sessionId = config.getSessionId();
  const userId = config.getTelemetryUserId();
  const isAnswer = ['userQuery', 'retry', 'acp_prompt'].includes(messageType);
  return {
    'session.id': sessionId,
    ...(userId && { 'gen_ai.user.id': userId }),
    'gen_ai.operation.name': 'invoke_agent',
    'gen_ai.agent.name': 'tarn-code',
    'gen_ai.conversation.id': sessionId,
    ...(isAnswer && config.getJsonSchema?.() ? { 'gen_ai.output.type': 'json' } : {}),
    'tarn-code.prompt_id': promptId,
    'tarn-code.message_type': messageType,
    'tarn-code.model': model,
    'tarn-code.approval_mode': config.getApprovalMode(),
  };
}

function finishInteraction(span: Span, reason: string): void {
  span.setAttribute('tarn-code.end_reason', reason);
  if (reason === 'error') fail(span, reason);
  else if (reason === 'finished') span.setStatus({ code: SpanStatusCode.OK });
}

/** The scheduler holds them without knowing what they are. */
export const toolSpans: ToolSpans = {
  startToolSpan: (toolName, { call_id }) => {
    const attributes = {
      ...{ 'gen_ai.operation.name': 'execute_tool', 'gen_ai.tool.name': toolName },
      ...{ 'gen_ai.tool.call.id': call_id, 'tool.name': toolName, 'tool.call_id': call_id },
    };
    return new SchedulerSpan(registerSpan(start(SPAN_TOOL, attributes), { isWaiting: true }));
  },
  endToolSpan: span => endSpan(asSpan(span)),
  runInToolSpanContext: (span, run) =>
    context.with(trace.setSpan(context.active(), asSpan(span)), run),

  startToolExecutionSpan: (toolSpan, { tool_name, args }) => {
    addToolArgumentsAttributes(capture, asSpan(toolSpan), args);
    const parent = trace.setSpan(context.active(), asSpan(toolSpan));
    const span = start(SPAN_TOOL_EXECUTION, { 'tool.name': tool_name }, parent);
    return new SchedulerSpan(registerSpan(span, { isWaiting: true }));
  },
  endToolExecutionSpan: (span, toolSpan, { success, result }) => {
    addToolCallResultAttributes(capture, asSpan(toolSpan), result);
    endSpan(asSpan(span), it => it.setAttributes({ success }));
  },

  startToolBlockedOnUserSpan: (toolSpan, { tool_name, call_id }) => {
    const parent = trace.setSpan(context.active(), asSpan(toolSpan));
    const attributes = { 'tool.name': tool_name, 'tool.call_id': call_id };
    const span = start(SPAN_TOOL_BLOCKED_ON_USER, attributes, parent);
    return new SchedulerSpan(registerSpan(span, { isWaiting: true }));
  },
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
      ...{ hook_event: hookEvent, 'tool.name': toolName },
      ...(toolUseId && { 'tool.use_id': toolUseId }),
      ...(isInterrupt !== undefined && { is_interrupt: isInterrupt }),
    };
    return new SchedulerSpan(registerSpan(start(SPAN_HOOK, attributes)));
  },
  endHookSpan: (span, { success }) => endSpan(asSpan(span), it => finishHook(it, success)),

  async runWithSubagentSpan(launch, run, describeOutcome) {
    const { agentId, subagentName, agentDescription, invocationKind, isBuiltIn } = launch;
    const span = registerSpan(
      start(SPAN_SUBAGENT, {
        ...{ 'gen_ai.operation.name': 'invoke_agent', 'gen_ai.agent.id': agentId },
        ...{ 'gen_ai.agent.name': subagentName, 'gen_ai.agent.description': agentDescription },
        ...{ 'tarn-code.invocation_kind': invocationKind, 'tarn-code.is_built_in': isBuiltIn },
        ...(launch.modelOverride && { 'tarn-code.model_override': launch.modelOverride }),
      }),
      { isWaiting: true },
    );
    const own = trace.setSpan(context.active(), span).setValue(LAUNCHED_AGENT, agentId);
    try {
      const result = await context.with(own, run);
      endSpan(span, it => finishAgent(it, describeOutcome(result)));
      return result;
    } catch (error) {
      endSpan(span, it => fail(it, getErrorType(error)));
      throw error;
    }
  },
};

const LAUNCHED_AGENT = createContextKey('launched agent');

/** Why an agent has failed may quote files and prompts. */
function finishAgent(
  span: Span,
  { status, terminateReason, errorType, resultSummaryPresent }: SubagentOutcome,
): void {
  span.setAttributes({
    ...{ status, result_summary_present: resultSummaryPresent },
    ...(terminateReason && { terminate_reason: terminateReason }),
  });
  if (status === 'completed') span.setStatus({ code: SpanStatusCode.OK });
  else if (status === 'failed') fail(span, errorType ?? 'error');
}

/** What a hook has printed may hold anything. */
function finishHook(span: Span, isSuccess: boolean): void {
  if (isSuccess) span.setAttributes({ success: true });
  else fail(span, 'hook_error');
}

class SchedulerSpan implements ToolSpan {
  readonly span: Span;
  readonly startTime = Date.now();

  constructor(span: Span) {
    this.span = span;
  }

  setAttributes(attributes: Attributes): void {
    this.span.setAttributes(attributes);
  }

  /** Why a tool has failed may quote files and prompts. */
  setStatus({ code, message }: { code: number; message?: string }): void {
    this.span.setStatus({ code, ...(capture.isEnabled && message && { message }) });
  }
}

let capture: ContentCapture = { isEnabled: false, maxLength: 0 };

export function setContentCapture(value: ContentCapture): void {
  capture = value;
}

/** A call that began before telemetry did has a span that records nothing. */
function asSpan(span: ToolSpan): Span {
  return span instanceof SchedulerSpan ? span.span : NO_SPAN;
}

const NO_SPAN = trace.wrapSpanContext(INVALID_SPAN_CONTEXT);

/** One attempt on the wire. A repeat is a sibling. */
export function startModelCallSpan(details: ModelCallDetails): ModelCallSpan {
  const { provider, operation, outputType, model, promptId, streaming, contextUsage } = details;
  const usage = serializeContextUsage(contextUsage);
  const attempt = modelAttemptContext.getStore();
  const span = registerSpan(
    start(
      SPAN_MODEL_REQUEST,
      {
        ...{ 'gen_ai.operation.name': operation, 'gen_ai.provider.name': provider },
        ...{ 'gen_ai.request.model': model, 'tarn-code.prompt_id': promptId },
        'gen_ai.request.stream': streaming,
        ...(attempt !== undefined && { 'tarn-code.attempt': attempt }),
        ...(outputType && { 'gen_ai.output.type': outputType }),
        ...(usage && { 'tarn-code.context_usage': usage }),
      },
      context.active(),
      SpanKind.CLIENT,
    ),
  );
  const exchange = createGenAiExchange(trace.setSpan(context.active(), span), span, capture);
  return {
    run: step => context.with(exchange.context, step),
    end: outcome =>
      endSpan(span, it => {
        exchange.controller.finish();
        finishModelCall(it, outcome);
      }),
  };
}

function finishModelCall(span: Span, outcome: ModelCallOutcome): void {
  const usage: Record<string, unknown> = { ...outcome.usage };
  const figures: Record<string, unknown> = {
    'gen_ai.response.id': outcome.responseId,
    'gen_ai.response.model': outcome.responseModel,
    'gen_ai.response.finish_reasons': outcome.finishReasons && [...outcome.finishReasons],
    'gen_ai.usage.input_tokens': usage['inputTokens'],
    'gen_ai.usage.output_tokens': usage['outputTokens'],
    'gen_ai.usage.cache_read.input_tokens': usage['cachedInputTokens'],
    'gen_ai.usage.cache_creation.input_tokens': usage['cacheCreationInputTokens'],
    'tarn-code.time_to_first_token_ms': outcome.timeToFirstTokenMs,
  };
  for (const [name, value] of Object.entries(figures)) {
    if (value !== undefined) span.setAttribute(name, value as string);
  }
  if (outcome.error === undefined) return;
  // The text of a provider may quote the prompt.
  const status = getErrorStatus(outcome.error);
  fail(span, status === undefined ? getErrorType(outcome.error) : String(status));
}

function start(
  name: string,
  attributes: Attributes,
  parent: Context = context.active(),
  kind = SpanKind.INTERNAL,
): Span {
  touchSpan(trace.getSpan(parent));
  const sessionId = findSessionId(parent);
  return trace
    .getTracer(SERVICE_NAME)
    .startSpan(
      name,
      { kind, attributes: { ...(sessionId && { 'session.id': sessionId }), ...attributes } },
      parent,
    );
}

function fail(span: Span, errorType: string | undefined): void {
  span.setAttributes({ 'error.type': errorType ?? 'unknown', success: false });
  span.setStatus({ code: SpanStatusCode.ERROR });
}
