/*
 * Judges a chat completions request and its bearer key, and gives back the first fault as a
 * refusal with status, message and the field to blame, or undefined when there is none. The body
 * is checked as a whole first, then its tools, its messages one by one, and the model name last.
 * While it walks through the messages it tracks which tool calls are still open and which are
 * answered, because a message can be wrong just for its place in the history. The functions only
 * build the refusal; sending it is left to the caller.
 */
import { hasBrokenCharacter, isEmpty, isJson, partsOf, readMember } from './messageTexts.ts';
import type { Refusal } from './protocol.ts';
import type { ModelRequest, RequestBody, WireMessage, WireToolCall } from './scriptTypes.ts';

/** Refuses what providers of this protocol refuse, in their words. */
export function checkChatRequest({ body }: ModelRequest): Refusal | undefined {
  if (hasBrokenCharacter(body)) {
    return createRefusal('We could not parse the JSON body of your request.', null);
  }
  // A stream of false counts like a missing one. Options of null still count as given, because
  // only undefined means left out.
  if (body['stream_options'] !== undefined && !body.stream) {
    const rule = "The 'stream_options' parameter is only allowed when 'stream' is enabled.";
    return createRefusal(rule, 'stream_options');
  }
  // The next check runs only when the one before returned undefined, so the order decides which of
  // several faults is reported: a body with neither messages nor model hears about the messages.
  // An empty model name counts as missing.
  return (
    checkTools(body) ??
    checkMessages(body.messages) ??
    (body.model ? undefined : createRefusal('you must provide a model parameter', 'model'))
  );
}

export function checkBearerKey(
  { headers }: ModelRequest,
  apiKey: string | undefined,
): Refusal | undefined {
  // A missing header turns into the text "undefined", which does not match, so it ends like a
  // malformed one. The pattern wants exactly one space and a key without blanks.
  const key = /^Bearer (\S+)$/.exec(String(headers['authorization']))?.[1];
  if (key && (!apiKey || key === apiKey)) return undefined;
  // Shows three characters of the key at most: "sk-123" becomes "sk-***".
  const message = key
    ? `Incorrect API key provided: ${key.slice(0, 3)}***.`
    : "You didn't provide an API key. You need to provide your API key in an Authorization header using Bearer auth (i.e. Authorization: Bearer YOUR_KEY).";
  const type = 'invalid_request_error';
  return { status: 401, error: { message, type, code: key ? 'invalid_api_key' : undefined } };
}

function checkTools(body: RequestBody): Refusal | undefined {
  // Leaving tools out is fine unless something chooses among them. An empty list is not the same
  // as none and is refused below.
  if (body.tools === undefined) {
    if (body['tool_choice'] === undefined) return undefined;
    return createRefusal(
      "'tool_choice' is only allowed when 'tools' are specified.",
      'tool_choice',
    );
  }
  if (body.tools.length === 0) return createRefusal(emptyList('tools'), 'tools');
  for (const [at, tool] of body.tools.entries()) {
    const place = `tools[${at}].function.name`;
    const name = tool.function?.name;
    // A tool without a function member ends here too, so the steps below can count on a name.
    if (!name) return createRefusal(`Missing required parameter: '${place}'.`, place);
    // The pattern is tried before the length, so a name that breaks both rules is reported for its
    // characters.
    if (!TOOL_NAME.test(name)) {
      const rule = `Expected a string that matches the pattern '${TOOL_NAME.source}'`;
      return createRefusal(`Invalid '${place}': string does not match pattern. ${rule}.`, place);
    }
    if (name.length > MAX_TOOL_NAME) {
      const rule = `Expected a string with maximum length ${MAX_TOOL_NAME}, but got a string with length ${name.length} instead`;
      return createRefusal(`Invalid '${place}': string too long. ${rule}.`, place);
    }
    const fault = findSchemaFault(tool.function?.parameters);
    if (fault) {
      const message = `Invalid schema for function '${name}': ${fault}`;
      return createRefusal(message, `tools[${at}].function.parameters`);
    }
  }
  return undefined;
}

/**
 * Gives the second half of the message that checkTools builds, or undefined. It looks at the top
 * level of the schema and does not go down into its properties. A function without parameters has
 * nothing to find fault with.
 */
function findSchemaFault(schema: object | undefined): string | undefined {
  if (!schema) return undefined;
  const type = readMember(schema, 'type');
  if (type !== 'object') {
    return `schema must be a JSON Schema of 'type: "object"', got 'type: "${type ?? 'None'}"'.`;
  }
  // The presence of a name is enough, whatever its value: an empty anyOf list beside a type of
  // "object" is refused as well.
  const combined = ['oneOf', 'anyOf', 'allOf', 'enum', 'not'].some(name => name in schema);
  return combined
    ? "schema must have type 'object' and not have 'oneOf'/'anyOf'/'allOf'/'enum'/'not' at the top level."
    : undefined;
}

/**
 * Has no g flag on purpose of reuse: with one, test() would remember its position and start the
 * next name in the middle. The refusal text quotes the source of this pattern.
 */
const TOOL_NAME = /^[a-zA-Z0-9_-]+$/;
const MAX_TOOL_NAME = 64;

/**
 * Walks through the history once. Calls a and b followed by the results b and a leave open at {a,
 * b}, {a} and then {}, so the order of the results does not matter. A message with another role
 * ends the round and is refused if a call is still open.
 */
function checkMessages(messages: WireMessage[] | undefined): Refusal | undefined {
  if (!Array.isArray(messages))
    return createRefusal("Missing required parameter: 'messages'.", 'messages');
  if (messages.length === 0) return createRefusal(emptyList('messages'), 'messages');

  // The calls of the last assistant message that still need their answer.
  let open = new Set<string>();
  // Calls of the same round that have their answer. Without this set a second answer could not be
  // told from one that nobody asked for.
  let answered = new Set<string>();
  for (const [at, message] of messages.entries()) {
    const place = `messages.[${at}]`;
    if (message.role === 'tool') {
      const id = message.tool_call_id ?? '';
      if (answered.has(id)) {
        return createRefusal(
          `Duplicate value for 'tool_call_id' of '${id}'.`,
          `${place}.tool_call_id`,
        );
      }
      // Deleting both closes the call and tells whether it was open. The sum stays above 0 while a
      // round lasts, even when all its calls are answered, and this picks the wording.
      if (!open.delete(id))
        return createRefusal(strayAnswer(id, answered.size + open.size > 0), place);
      answered.add(id);
    } else {
      // Blames the message that came too early. In user, calls a and b, result a, user, that is
      // messages.[3].role. It has to run before open is replaced, or the missing ids would be
      // lost.
      if (open.size > 0) return createRefusal(missingAnswers(open), `${place}.role`);
      // Without tool calls this is an empty set, so a tool message right after a user message
      // counts as stray.
      open = new Set(message.tool_calls?.map(({ id }) => id));
      answered = new Set();
    }
    const refusal = checkMessage(message, place);
    if (refusal) return refusal;
  }
  // A history may not end in open calls either. No later message can be blamed here, so param
  // names the whole list.
  return open.size > 0 ? createRefusal(missingAnswers(open), 'messages') : undefined;
}

function checkMessage(message: WireMessage, place: string): Refusal | undefined {
  const { role, content, tool_calls: calls } = message;
  if (!ROLES.includes(role)) {
    const rule = `Supported values are: ${ROLES.map(name => `'${name}'`).join(', ')}`;
    return createRefusal(`Invalid value: '${role}'. ${rule}.`, `${place}.role`);
  }
  if (calls?.length === 0)
    return createRefusal(emptyList(`${place}.tool_calls`), `${place}.tool_calls`);
  for (const [at, call] of (calls ?? []).entries()) {
    const refusal = checkCall(call, `${place}.tool_calls[${at}]`);
    if (refusal) return refusal;
  }
  // The ids a and a give a set of 1 against 2 calls. The walk in checkMessages relies on this
  // check, as its own set would take one answer for both. Without calls both sides are 0.
  if (new Set(calls?.map(({ id }) => id)).size !== (calls?.length ?? 0)) {
    return createRefusal(
      `Duplicate value for 'id' in '${place}.tool_calls'.`,
      `${place}.tool_calls`,
    );
  }

  if (role !== 'user' && partsOf(message).some(({ type }) => type === 'image_url')) {
    return createRefusal(
      `Invalid '${place}'. Image URLs are only allowed for messages with role 'user', but this message with role '${role}' contains an image URL.`,
      place,
    );
  }

  // A tool may have nothing to say; everybody else must.
  const mayBeEmpty = role === 'tool' ? typeof content === 'string' : Boolean(calls);
  // One empty text part is enough for a refusal, even beside an image or in a message that may
  // otherwise be empty.
  const hasEmptyPart =
    Array.isArray(content) && content.some(part => part.type === 'text' && !part.text);
  if ((isEmpty(content) && !mayBeEmpty) || hasEmptyPart) {
    return createRefusal(
      `Invalid value for 'content': expected a non-empty string, got ${content === null ? 'null' : 'an empty one'}.`,
      `${place}.content`,
    );
  }
  return undefined;
}

function checkCall(call: WireToolCall, place: string): Refusal | undefined {
  // The keys are written as they appear in the refusal, so the first one without a value gives,
  // for example, messages.[1].tool_calls[0].function.name. Once this has passed, call.function is
  // known to exist and its arguments can be read.
  const needed = { id: call.id, type: call.type, 'function.name': call.function?.name };
  const missing = Object.entries(needed).find(([, value]) => !value);
  if (missing) {
    const name = `${place}.${missing[0]}`;
    return createRefusal(`Missing required parameter: '${name}'.`, name);
  }
  // The official endpoint lets broken arguments pass; many others don't.
  return isJson(call.function.arguments)
    ? undefined
    : createRefusal('"function.arguments" must be in JSON format.', `${place}.function.arguments`);
}

const ROLES = ['system', 'assistant', 'user', 'function', 'tool', 'developer'];

/**
 * A set keeps the order of insertion, so the ids are listed in the order of the calls.
 */
function missingAnswers(ids: Set<string>): string {
  return `An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'. The following tool_call_ids did not have response messages: ${[...ids].join(', ')}`;
}

function strayAnswer(id: string, followsCalls: boolean): string {
  return followsCalls
    ? `Invalid parameter: 'tool_call_id' of '${id}' not found in 'tool_calls' of previous message.`
    : "Invalid parameter: messages with role 'tool' must be a response to a preceeding message with 'tool_calls'.";
}

function emptyList(name: string): string {
  return `Invalid '${name}': empty array. Expected an array with minimum length 1, but got an empty array instead.`;
}

/**
 * Every refusal of a body has status 400 and this type; the 401 for keys is built in
 * checkBearerKey.
 */
function createRefusal(message: string, param: string | null): Refusal {
  return { status: 400, error: { message, type: 'invalid_request_error', param } };
}
