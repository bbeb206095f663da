/** One span for each prompt, with all that it leads to. */
import {
  type Attributes,
  context,
  createContextKey,
  ROOT_CONTEXT,
  type Span,
  SpanStatusCode,
  trace,
} from '@opentelemetry/api';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { subagentIdentityContext } from '../../runtime/asyncContexts.ts';
import { getErrorType } from '../../utils/errors/errors.ts';
import {
  AgentOutputMessageCapture,
  addAgentInputMessageAttributes,
  addUserPromptAttributes,
} from '../genAi/agentMessages.ts';
import { contentCapture } from '../genAi/contentCapture.ts';
import { findDaemonSpan } from './daemonTracing.ts';
import { setSessionIdOnContext } from './sessionContext.ts';
import { endSpan } from './spanRegistry.ts';
import { failSpan, startSpan } from './startSpan.ts';
import type { InteractionConfig, InteractionOptions, Tracing } from './tracing.ts';

const SPAN_INTERACTION = 'tarn-code.interaction';
export const SPAN_SUBAGENT = 'tarn-code.subagent';

/** Holds the id of the agent whose whole work has a span already. */
export const LAUNCHED_AGENT = createContextKey('launched agent');

/**
 * Counts prompts over the whole process, not per session, and starts with 1. Spans of agents do
 * not raise it.
 */
let interactionSequence = 0;

/** Only of those that are open. */
const interactionsByPromptId = new Map<string, Span>();

/**
 * Takes one of three ways: an agent that has a span already adds to it, another agent gets a span
 * below the current one, and a prompt of the user opens a new trace. `run` gets a function through
 * which it reports its events, from which the output is gathered.
 */
export const runInInteractionSpan: Tracing['runInInteractionSpan'] = async (
  config,
  options,
  run,
) => {
  const agent = subagentIdentityContext.getStore();
  const output = new AgentOutputMessageCapture(contentCapture);
  const attributes = {
    ...getInteractionAttributes(config, options),
    ...(agent && { 'gen_ai.agent.id': agent.id, 'gen_ai.agent.name': agent.type }),
  };
  // The span of the whole agent tells of its prompts.
  if (agent && context.active().getValue(LAUNCHED_AGENT) === agent.id) {
    // This branch only adds to the active span and neither ends it nor sets its status, because
    // the span outlives this one prompt. If `run` throws, the error passes through and the output
    // is not written.
    const own = trace.getActiveSpan();
    own?.setAttributes(attributes);
    if (own) addAgentInputMessageAttributes(contentCapture, own, options.prompt ?? '');
    const result = await run(event => output.observe(event));
    if (own) output.writeToSpan(own);
    return result;
  }
  // The work of an agent belongs to the call that has started it.
  const parent = agent ? context.active() : ROOT_CONTEXT;
  const span = agent
    ? startSpan(SPAN_SUBAGENT, attributes, { parent })
    : startInteraction(options.promptId, attributes);
  addAgentInputMessageAttributes(contentCapture, span, options.prompt ?? '');
  addUserPromptAttributes(contentCapture, span, options.prompt ?? '');
  // Puts both the span and the session's id into the context, so that spans started inside `run`
  // find their parent and their session.
  const own = setSessionIdOnContext(trace.setSpan(parent, span), config.getSessionId());
  try {
    const result = await context.with(own, () => run(event => output.observe(event)));
    // The output and the reason are written in the callback because a span ignores changes once it
    // has ended.
    endSpan(span, it => {
      output.writeToSpan(it);
      finishInteraction(it, result.reason);
    });
    return result;
  } catch (error) {
    endSpan(span, it => failSpan(it, getErrorType(error)));
    throw error;
  } finally {
    // A newer interaction with the same prompt id may have taken the place meanwhile. Deleting
    // without this comparison would remove the newer span's entry. Spans of agents are never in
    // the map, so nothing is removed for them.
    if (interactionsByPromptId.get(options.promptId) === span) {
      interactionsByPromptId.delete(options.promptId);
    }
  }
};

/** Each prompt is a trace of its own. Of the request that has brought it, it knows by a link. */
function startInteraction(promptId: string, attributes: Attributes): Span {
  // A second start with the same id would overwrite the entry, and the older span could no longer
  // be found here. So that one is ended first.
  const unfinished = interactionsByPromptId.get(promptId);
  if (unfinished) {
    logger.warn(
      `Replacing unfinished interaction for promptId=${promptId}; ending the previous span as cancelled`,
    );
    endSpan(unfinished, it => finishInteraction(it, 'cancelled'));
  }
  // Read from the active context, since the new span's own parent is the root and knows nothing of
  // the request.
  const request = findDaemonSpan(context.active());
  const span = startSpan(
    SPAN_INTERACTION,
    { ...attributes, 'interaction.sequence': ++interactionSequence },
    { parent: ROOT_CONTEXT, ...(request && { links: [{ context: request.spanContext() }] }) },
  );
  interactionsByPromptId.set(promptId, span);
  return span;
}

function getInteractionAttributes(
  config: InteractionConfig,
  { promptId, messageType, model }: InteractionOptions,
): Attributes {
  const sessionId = config.getSessionId();
  const userId = config.getTelemetryUserId();
  // Only these kinds of message can be marked as having JSON output, and only when the config has
  // a schema; `getJsonSchema` itself may be absent.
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

/**
 * Any reason is recorded, but only two set a status: 'error' fails the span and 'finished' makes
 * it OK. With 'cancelled', for example, the status stays unset.
 */
function finishInteraction(span: Span, reason: string): void {
  span.setAttribute('tarn-code.end_reason', reason);
  if (reason === 'error') failSpan(span, reason);
  else if (reason === 'finished') span.setStatus({ code: SpanStatusCode.OK });
}

const logger = createDebugLogger('TELEMETRY');
