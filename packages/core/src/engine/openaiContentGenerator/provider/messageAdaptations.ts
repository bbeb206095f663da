/** What single endpoints want different in messages and requests. Everything given back is a copy. */
import { createHash } from 'node:crypto';
import { isFilledText } from '../../../utils/text/isFilledText.ts';
import type { WireMessage, WirePart, WireRequest } from '../wireTypes.ts';

/** Some models read their own thinking under another name. */
export function mirrorReasoningContentToReasoning(message: WireMessage): WireMessage {
  const { role, reasoning_content: thoughts } = message;
  if (role !== 'assistant' || !isFilledText(thoughts)) return message;
  return typeof message['reasoning'] === 'string' ? message : { ...message, reasoning: thoughts };
}

export function stripReasoningContent(message: WireMessage): WireMessage {
  if (!('reasoning_content' in message)) return message;
  const { reasoning_content: _thoughts, ...rest } = message;
  return rest;
}

export function ensureReasoningContentOnAssistantMessage(message: WireMessage): WireMessage {
  if (message.role !== 'assistant' || typeof message.reasoning_content === 'string') return message;
  return { ...message, reasoning_content: '' };
}

/** A conversation may have begun at an endpoint that gives longer ids than this one takes. */
export function shortenToolCallIds(message: WireMessage): WireMessage {
  return mapToolCallIds(message, id => (id.length <= 40 ? id : `call_${digest(id).slice(0, 32)}`));
}

/** One endpoint takes only ids of the form of its own: nine letters and digits. */
export function makeNineCharacterToolCallIds(message: WireMessage): WireMessage {
  return mapToolCallIds(message, id => (/^[a-z\d]{9}$/i.test(id) ? id : digest(id).slice(0, 9)));
}

function mapToolCallIds(message: WireMessage, change: (id: string) => string): WireMessage {
  const { tool_calls: calls, tool_call_id: answered } = message;
  return {
    ...message,
    ...(calls && { tool_calls: calls.map(call => ({ ...call, id: change(call.id) })) }),
    ...(answered && { tool_call_id: change(answered) }),
  };
}

function digest(id: string): string {
  return createHash('sha256').update(id).digest('hex');
}

/** For endpoints that take nothing but a string. */
export function flattenContentParts(message: WireMessage): WireMessage {
  if (!Array.isArray(message.content)) return message;
  return { ...message, content: message.content.map(toText).join('\n\n') };
}

function toText(part: WirePart | string): string {
  if (typeof part === 'string') return part;
  return part.type === 'text' ? (part.text ?? '') : `[Unsupported content type: ${part.type}]`;
}

/** Moves `reasoning.effort` to where the endpoint looks for it. */
export function flattenReasoningEffort(request: WireRequest): WireRequest {
  return moveReasoningEffort(request, effort => effort);
}

/** The same for an endpoint with two tiers of its own. */
export function translateReasoningEffort(request: WireRequest): WireRequest {
  return moveReasoningEffort(request, effort => TWO_TIERS.get(effort) ?? effort);
}

const TWO_TIERS = new Map([
  ['low', 'high'],
  ['medium', 'high'],
  ['xhigh', 'max'],
]);

function moveReasoningEffort(
  request: WireRequest,
  translate: (effort: string) => string,
): WireRequest {
  const effort = request.reasoning?.['effort'];
  if (!isFilledText(effort)) return request;
  const existing = request['reasoning_effort'];
  return {
    ...withoutReasoningEffort(request),
    reasoning_effort: isFilledText(existing) ? existing : translate(effort),
  };
}

/** Drops the whole record when nothing else is in it. */
export function withoutReasoningEffort(request: WireRequest): WireRequest {
  const { reasoning, ...rest } = request;
  const { effort: _effort, ...others } = reasoning ?? {};
  return Object.keys(others).length > 0 ? { ...rest, reasoning: others } : rest;
}
