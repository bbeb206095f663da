/** What was said to a model, for users who want to see that in their collector. */
import { isRecord } from '../../utils/json/isRecord.ts';
import { type JsonValue, jsonValue } from './genAiJson.ts';
import {
  anthropicPart,
  type GenAiPart,
  llmPart,
  openAiPart,
  type PartConverter,
} from './genAiParts.ts';

export interface GenAiMessage {
  role: string;
  parts: GenAiPart[];
  /**
   * Filled in by the accumulator for answers; the converters here leave it out.
   */
  finish_reason?: string;
}

/** A member is missing when the request has none, or when a part of it is not understood. */
export interface CapturedContent {
  inputMessages?: GenAiMessage[];
  systemInstructions?: GenAiPart[];
  toolDefinitions?: ToolDefinition[];
}

interface ToolDefinition {
  type: string;
  name: string;
  description?: string;
  parameters?: JsonValue;
}

/**
 * System messages stay among the input messages under their own role, so this protocol yields no
 * `systemInstructions`.
 */
export function extractOpenAiContent(request: object): CapturedContent {
  const { messages, tools }: { messages?: unknown; tools?: unknown } = request;
  return withoutGaps({
    inputMessages: convertAll(messages, convertOpenAiMessage)?.flat(),
    toolDefinitions: openAiTools(tools),
  });
}

/**
 * Gives a list so that callers can flatten it like the result of `convertMessages`, though one
 * message yields one entry here. It also serves answers, where a missing role is read as
 * 'assistant'.
 */
export function convertOpenAiMessage(message: unknown): GenAiMessage[] | undefined {
  if (!isRecord(message)) return undefined;
  const { content, reasoning_content: thoughts, tool_calls: calls } = message;
  const role = message['role'] === 'function' ? 'tool' : String(message['role'] ?? 'assistant');
  if (role === 'tool') {
    // The result of a tool is passed on as it came, without a look at its pieces, so no form of it
    // can make the conversation unreadable.
    const part = { type: 'tool_call_response', id: message['tool_call_id'], response: content };
    return [{ role, parts: [part] }];
  }
  // A message that only calls tools often has null as its content, which must count as no pieces
  // and not as an unknown one. Wrapping and flattening lets a single string and a list take the
  // same path.
  const items = content === undefined || content === null ? [] : [content].flat();
  const said = convertAll(items, item => openAiPart(item)?.part);
  const called = calls === undefined || calls === null ? [] : convertAll(calls, toToolCall);
  if (!said || !called) return undefined;
  const reasoning =
    typeof thoughts === 'string' && thoughts ? [{ type: 'reasoning', content: thoughts }] : [];
  return [{ role, parts: [...reasoning, ...said, ...called] }];
}

function toToolCall(call: unknown): GenAiPart | undefined {
  if (!isRecord(call) || !isRecord(call['function'])) return undefined;
  const { name, arguments: text } = call['function'];
  // The arguments stay the text that the model wrote. Parsing could fail, and in a streamed answer
  // the text arrives in fragments anyway.
  return { type: 'tool_call', id: call['id'], name, arguments: text };
}

export function extractAnthropicContent(request: object): CapturedContent {
  const given: { messages?: unknown; system?: unknown; tools?: unknown } = request;
  return withoutGaps({
    inputMessages: convertMessages(given.messages, 'content', anthropicPart),
    systemInstructions: systemParts(given.system, anthropicPart),
    toolDefinitions: anthropicTools(given.tools),
  });
}

export function extractLlmContent(request: object): CapturedContent {
  const { contents, config }: { contents?: unknown; config?: unknown } = request;
  const { systemInstruction, tools } = isRecord(config) ? config : {};
  return withoutGaps({
    inputMessages: convertMessages(contents, 'parts', llmPart),
    systemInstructions: systemParts(systemInstruction, llmPart),
    toolDefinitions: llmTools(tools),
  });
}

/** A piece with a role of its own gets a message of its own. */
export function convertMessages(
  messages: unknown,
  field: 'content' | 'parts',
  convert: PartConverter,
): GenAiMessage[] | undefined {
  // Neighbouring pieces with the same role share a message, and a change of role starts a new one,
  // which keeps the order. A user message of text, tool result, text becomes three: user, tool,
  // user. Two tool results in a row become one tool message with two parts.
  return convertAll(messages, message => {
    if (!isRecord(message)) return undefined;
    const role = message['role'] === 'model' ? 'assistant' : String(message['role']);
    const converted = convertAll([message[field] ?? []].flat(), convert);
    if (!converted) return undefined;
    const result: GenAiMessage[] = [];
    // The default refers to the role of the whole message, so `own` differs from it only when the
    // converter set a role.
    for (const { part, role: own = role } of converted) {
      const last = result.at(-1);
      if (last?.role === own) last.parts.push(part);
      else result.push({ role: own, parts: [part] });
    }
    // A message without pieces is kept with no parts; otherwise it would vanish from the
    // conversation when the lists are flattened.
    return result.length > 0 ? result : [{ role, parts: [] }];
  })?.flat();
}

function systemParts(value: unknown, convert: PartConverter): GenAiPart[] | undefined {
  if (value === undefined || value === null) return undefined;
  // Accepts a string, a single piece, a list of pieces, or an object that holds them under
  // `parts`.
  const items = isRecord(value) && 'parts' in value ? value['parts'] : value;
  return convertAll([items].flat(), item => {
    const converted = convert(item);
    // A piece that needs a message of its own has no place among instructions, so it counts as not
    // understood and removes them all.
    return converted?.role ? undefined : converted?.part;
  });
}

/**
 * Only the type and the name are essential: without them there is no definition, and the callers
 * then drop the whole list. A description that is no string, or a schema that `jsonValue` refuses,
 * is merely left off.
 */
function definition(
  type: unknown,
  name: unknown,
  description?: unknown,
  parameters?: unknown,
): ToolDefinition | undefined {
  if (typeof type !== 'string' || typeof name !== 'string' || !type || !name) return undefined;
  const schema = jsonValue(parameters);
  return {
    type,
    name,
    ...(typeof description === 'string' && { description }),
    ...(schema !== undefined && { parameters: schema }),
  };
}

export function openAiTools(tools: unknown): ToolDefinition[] | undefined {
  return convertAll(tools, tool => {
    if (!isRecord(tool)) return undefined;
    const { type, name, function: declared } = tool;
    // Tools of other types carry their name at the top level, as in { type: 'web', name: 'w' },
    // and are described by type and name alone.
    if (type !== 'function' || !isRecord(declared)) return definition(type, name);
    return definition(type, declared['name'], declared['description'], declared['parameters']);
  });
}

function anthropicTools(tools: unknown): ToolDefinition[] | undefined {
  return convertAll(tools, tool =>
    isRecord(tool)
      ? definition('function', tool['name'], tool['description'], tool['input_schema'])
      : undefined,
  );
}

export function llmTools(tools: unknown): ToolDefinition[] | undefined {
  // One tool may declare several functions, so the inner lists are flattened into one. A tool
  // without such a list makes the outer conversion fail, and no definitions are given.
  return convertAll(tools, tool =>
    convertAll(isRecord(tool) ? tool['functionDeclarations'] : undefined, declared => {
      if (!isRecord(declared)) return undefined;
      const { name, description, parameters, parametersJsonSchema } = declared;
      // With both it is not known which one counts.
      const schema =
        parameters && parametersJsonSchema ? undefined : (parameters ?? parametersJsonSchema);
      return definition('function', name, description, schema);
    }),
  )?.flat();
}

/** All of a list, or nothing. */
function convertAll<Converted>(
  list: unknown,
  convert: (item: unknown) => Converted | undefined,
): Converted[] | undefined {
  // No list gives undefined, but an empty list gives an empty list, so `tools: []` still shows up
  // as a member. Converters must signal failure with undefined; null would be taken as a result.
  if (!Array.isArray(list)) return undefined;
  const converted: Converted[] = [];
  for (const item of list) {
    const each = convert(item);
    if (each === undefined) return undefined;
    converted.push(each);
  }
  return converted;
}

/**
 * Removes the keys themselves, so that a member is either present with a value or not there at
 * all.
 */
function withoutGaps(content: CapturedContent): CapturedContent {
  return Object.fromEntries(Object.entries(content).filter(([, value]) => value !== undefined));
}
