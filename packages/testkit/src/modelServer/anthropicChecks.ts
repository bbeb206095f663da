/*
 * Checks a messages request and gives the first refusal found, or undefined when it passes. Each
 * check returns a message or undefined, and the chain runs from the body's characters over options
 * and messages to thinking, so later checks can build on earlier ones. Nothing is remembered
 * between requests: whether a thought came back unchanged is read from its signature, which holds
 * both its text and its place. The key has a check of its own that answers with 401 instead of
 * 400.
 */
import { hasBrokenCharacter, isEmpty, partsOf, readMember } from './messageTexts.ts';
import type { Refusal } from './protocol.ts';
import type { ModelRequest, RequestBody, WireMessage, WirePart } from './scriptTypes.ts';
import { sign } from './signThought.ts';

/** Refuses what providers of this protocol refuse, in their words. */
export function checkMessagesRequest({ headers, body }: ModelRequest): Refusal | undefined {
  const message =
    (hasBrokenCharacter(body)
      ? 'The request body is not valid JSON: no low surrogate in string'
      : undefined) ??
    (headers['anthropic-version'] ? undefined : 'anthropic-version: header is required') ??
    checkOptions(body) ??
    checkMessages(body) ??
    checkThinking(body);
  return message === undefined ? undefined : createRefusal(400, message);
}

export function checkMessagesKey(
  { headers }: ModelRequest,
  apiKey: string | undefined,
): Refusal | undefined {
  // The x-api-key header wins over a bearer token. Without an expected apiKey, any key that is not
  // empty will do.
  const key = headers['x-api-key'] ?? /^Bearer (\S+)$/.exec(String(headers['authorization']))?.[1];
  if (!key) return createRefusal(401, 'x-api-key header is required');
  return apiKey && key !== apiKey ? createRefusal(401, 'invalid x-api-key') : undefined;
}

function checkOptions(body: RequestBody): string | undefined {
  // A member counts as missing when it is undefined, and the first one in this order is reported.
  const missing = ['model', 'max_tokens', 'messages'].find(name => body[name] === undefined);
  if (missing) return `${missing}: Field required`;
  const names = body.tools?.map(({ name }) => name) ?? [];
  for (const [at, { name, type = 'custom', input_schema: schema }] of (
    body.tools ?? []
  ).entries()) {
    if (!name) return `tools.${at}.name: Field required`;
    if (!TOOL_NAME.test(name))
      return `tools.${at}.name: String should match pattern '${TOOL_NAME.source}'`;
    // Tools of the provider's own have none.
    const fault = type === 'custom' && findSchemaFault(schema);
    // The fault brings its own leading colon or dot, so it can be joined straight to the path.
    // Tools of another type than custom yield false and pass.
    if (fault) return `tools.${at}.custom.input_schema${fault}`;
  }
  if (new Set(names).size < names.length) return 'tools: Tool names must be unique.';
  const system = Array.isArray(body['system']) ? body['system'] : [];
  // Applies to a system given as a list; a plain string is not looked at. A block without text
  // fails like one with empty text.
  if (system.some(part => !readMember(part, 'text'))) {
    return 'system: text content blocks must be non-empty';
  }
  // Splitting gives one part more than there are marks. Quotes inside a text are escaped in the
  // JSON, so a text that merely mentions the member is not counted. Five marks are refused, four
  // pass.
  const marks = JSON.stringify(body).split('"cache_control":{').length - 1;
  return marks > MAX_CACHE_MARKS
    ? `A maximum of ${MAX_CACHE_MARKS} blocks with cache_control may be provided. Found ${marks}.`
    : undefined;
}

const TOOL_NAME = /^[a-zA-Z0-9_-]{1,128}$/;
const MAX_CACHE_MARKS = 4;

/**
 * Returns the end of a message, to be put behind the path of the tool. A missing type and a wrong
 * type are told apart.
 */
function findSchemaFault(schema: unknown): string | undefined {
  if (typeof schema !== 'object' || schema === null) return ': Field required';
  const type = readMember(schema, 'type');
  if (type !== 'object') return type ? ".type: Input should be 'object'" : '.type: Field required';
  return ['oneOf', 'allOf', 'anyOf'].some(name => name in schema)
    ? ': input_schema does not support oneOf, allOf, or anyOf at the top level'
    : undefined;
}

function checkMessages({ messages = [] }: RequestBody): string | undefined {
  if (messages.length === 0) return 'messages: at least one message is required';
  if (messages[0]?.role !== 'user') return 'messages: first message must use the "user" role';
  for (const [at, message] of messages.entries()) {
    const previous = messages[at - 1];
    // Roles come first: once they alternate, the message before a user message is known to be the
    // assistant's, which the check of tool results builds on.
    const problem =
      checkRole(message, previous) ??
      checkContent(message, at, at === messages.length - 1) ??
      checkToolResults(message, previous, at);
    if (problem) return problem;
  }
  const moved = findMovedThought(messages);
  if (moved) return moved;
  // The loop finds open calls by looking back from the message that follows. Calls in the last
  // message have no follower, so they are looked up here.
  const last = messages.at(-1);
  const openCalls = last ? idsOf(last, 'tool_use') : [];
  return openCalls.length > 0 ? missingResults(messages.length - 1, openCalls) : undefined;
}

function checkRole({ role }: WireMessage, previous: WireMessage | undefined): string | undefined {
  if (role !== 'user' && role !== 'assistant') {
    return `messages: Unexpected role "${role}". The Messages API accepts a top-level \`system\` parameter, not "system" as an input message role.`;
  }
  return role === previous?.role
    ? `messages: roles must alternate between "user" and "assistant", but found multiple "${role}" roles in a row`
    : undefined;
}

function checkContent(message: WireMessage, at: number, isLast: boolean): string | undefined {
  // Empty content is allowed in one place, a closing assistant message.
  if (isEmpty(message.content)) {
    return isLast && message.role === 'assistant'
      ? undefined
      : `messages.${at}: all messages must have non-empty content except for the optional final assistant message`;
  }
  const parts = partsOf(message);
  // A content that is a plain string arrives as a single text part, so both forms go through the
  // same tests.
  const texts = parts.filter(({ type }) => type === 'text').map(({ text }) => text ?? '');
  if (texts.includes('')) return 'messages: text content blocks must be non-empty';
  if (texts.some(text => !text.trim()))
    return 'messages: text content blocks must contain non-whitespace text';
  if (isLast && message.role === 'assistant' && /\s$/.test(texts.at(-1) ?? '')) {
    return 'messages: final assistant content cannot end with trailing whitespace';
  }
  // Each problem is the end of a message that starts with the part's path, hence the leading dot
  // or colon.
  for (const [place, part] of parts.entries()) {
    const problem =
      (part.type === 'thinking' && checkThought(part)) ||
      (part.type === 'tool_result' && part['is_error'] === true && isEmpty(part['content'])
        ? '.tool_result: content cannot be empty if `is_error` is true'
        : undefined);
    if (problem) return `messages.${at}.content.${place}${problem}`;
  }
  return undefined;
}

function checkThought({ thinking, signature, cache_control: mark }: WirePart): string | undefined {
  if (mark !== undefined) return '.thinking.cache_control: Extra inputs are not permitted';
  if (typeof signature !== 'string') return '.thinking.signature: Field required';
  // Compares the text alone: a trailing place such as .2 is cut off before the comparison, and
  // findMovedThought looks at the place. Any change to the thought gives another signature and is
  // refused.
  return signature.replace(/\.\d+$/, '') === sign(String(thinking))
    ? undefined
    : ': Invalid `signature` in `thinking` block';
}

/** The end of a signature says at which place of its answer the thought stood. */
function findMovedThought(messages: WireMessage[]): string | undefined {
  const at = messages.findLastIndex(({ role }) => role === 'assistant');
  // Redacted blocks carry data where thinking blocks carry a signature, and both end in the place.
  // A thought signed at place 0 that now stands at 1 ends in .0 instead of .1 and is reported.
  const place = partsOf(messages[at] ?? { role: '' }).findIndex(
    ({ type, signature, data }, index) =>
      /thinking$/.test(type) && !String(signature ?? data).endsWith(`.${index}`),
  );
  return place === -1
    ? undefined
    : `messages.${at}.content.${place}: \`thinking\` or \`redacted_thinking\` blocks in the latest assistant message cannot be modified. These blocks must remain as they were in the original response.`;
}

/** Each call is answered once, at the very beginning of the next message. */
function checkToolResults(
  message: WireMessage,
  previous: WireMessage | undefined,
  at: number,
): string | undefined {
  // The first message has no predecessor and so no calls, which makes any result in it a stray
  // one.
  const calls = previous ? idsOf(previous, 'tool_use') : [];
  const results = idsOf(message, 'tool_result');
  const stray = results.find(id => !calls.includes(id));
  if (stray !== undefined) {
    return `messages.${at}.content.${results.indexOf(stray)}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${stray}. Each \`tool_result\` block must have a corresponding \`tool_use\` block in the previous message.`;
  }
  // indexOf finds the first occurrence, so in a list a, a the second stands at 1 but is found at
  // 0.
  const repeated = results.find((id, place) => results.indexOf(id) !== place);
  if (repeated !== undefined) {
    return `messages.${at}.content: each tool_use must have a single result. Found multiple \`tool_result\` blocks with id: ${repeated}`;
  }
  // With n results, the first n parts must all be results. Text may follow them, but text in front
  // makes all calls count as unanswered, even though their ids are there.
  const first = partsOf(message).slice(0, results.length);
  const areFirst = first.every(({ type }) => type === 'tool_result');
  const unanswered = calls.filter(id => !areFirst || !results.includes(id));
  if (unanswered.length > 0) return missingResults(at - 1, unanswered);
  // The calls this message makes itself are checked for form and repetition; their results are
  // checked when the next message has its turn.
  const ids = idsOf(message, 'tool_use');
  const oddId = ids.find(id => !TOOL_USE_ID.test(id));
  if (oddId !== undefined) {
    return `messages.${at}: tool_use.id: String should match pattern '${TOOL_USE_ID.source}'`;
  }
  return new Set(ids).size < ids.length
    ? `messages.${at}: \`tool_use\` ids must be unique`
    : undefined;
}

const TOOL_USE_ID = /^[a-zA-Z0-9_-]+$/;

function missingResults(at: number, ids: string[]): string {
  return `messages.${at}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${ids.join(', ')}. Each \`tool_use\` block must have a corresponding \`tool_result\` block in the next message.`;
}

function idsOf(message: WireMessage, type: 'tool_use' | 'tool_result'): string[] {
  const name = type === 'tool_use' ? 'id' : 'tool_use_id';
  return partsOf(message)
    .filter(part => part.type === type)
    .map(part => String(part[name]));
}

/**
 * Runs last, because checkTurnBegin counts on messages whose roles and results are in order. The
 * newest models have rules of their own and skip the rest.
 */
function checkThinking(body: RequestBody): string | undefined {
  const thinking = body['thinking'];
  const type = readMember(thinking, 'type');
  if (NEWEST_MODELS.test(String(body['model']))) return checkNewestModels(body, type);
  if (type !== 'enabled' && type !== 'adaptive') return undefined;
  if (['any', 'tool'].includes(String(readMember(body['tool_choice'], 'type')))) {
    return 'Thinking may not be enabled when tool_choice forces tool use.';
  }
  const temperature = body['temperature'];
  if (temperature !== undefined && temperature !== 1) {
    return '`temperature` may only be set to 1 when thinking is enabled.';
  }
  // A missing budget counts as the minimum, so adaptive thinking without one passes. For enabled
  // thinking, max_tokens must be larger: a budget of 1024 is refused with 1024 and passes with
  // 1025.
  const budget = Number(readMember(thinking, 'budget_tokens') ?? MIN_BUDGET);
  if (budget < MIN_BUDGET) {
    return `thinking.enabled.budget_tokens: Input should be greater than or equal to ${MIN_BUDGET}`;
  }
  if (type === 'enabled' && Number(body['max_tokens']) <= budget) {
    return '`max_tokens` must be greater than `thinking.budget_tokens`.';
  }
  return type === 'enabled' ? checkTurnBegin(body.messages ?? []) : undefined;
}

const MIN_BUDGET = 1024;

/**
 * Matches the beginning of the name, so claude-opus-4-7 fits with or without a suffix, and so does
 * a one-word family followed directly by a number from 5 to 9.
 */
const NEWEST_MODELS = /^claude-(opus-4-[78]|[a-z]+-[5-9])/;

/** They think as they see fit. */
function checkNewestModels(body: RequestBody, type: unknown): string | undefined {
  // Mere presence is refused here, even a temperature of 1, which the other models accept with
  // thinking.
  const sampling = ['temperature', 'top_p', 'top_k'].find(name => body[name] !== undefined);
  if (sampling) return `\`${sampling}\` is not supported for this model.`;
  const mustThink = /^claude-(fable|mythos)/.test(String(body['model']));
  return type === 'enabled' || (type === 'disabled' && mustThink)
    ? `"thinking.type.${type}" is not supported for this model.`
    : undefined;
}

/** A turn that is still at its tool calls must go on from the thought it began with. */
function checkTurnBegin(messages: WireMessage[]): string | undefined {
  const last = messages.at(-1);
  // Without results in the last message no tool turn is under way, and the rule does not apply.
  if (!last || idsOf(last, 'tool_result').length === 0) return undefined;
  // The results were already matched to calls in the message before, so that message exists and is
  // the assistant's.
  const at = messages.length - 2;
  const first = messages[at] && partsOf(messages[at])[0]?.type;
  return first === 'thinking' || first === 'redacted_thinking'
    ? undefined
    : `messages.${at}.content.0.type: Expected \`thinking\` or \`redacted_thinking\`, but found \`${first}\`. When \`thinking\` is enabled, a final \`assistant\` message must start with a thinking block (preceeding the lastmost set of \`tool_use\` and \`tool_result\` blocks).`;
}

function createRefusal(status: number, message: string): Refusal {
  const type = status === 401 ? 'authentication_error' : 'invalid_request_error';
  return { status, error: { message, type } };
}
