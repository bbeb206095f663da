/*
 * Turns a request's history into the messages of an OpenAI-compatible endpoint. Contents are first
 * brought into turns, and each turn is converted by its role into assistant, tool and user
 * messages. Neighbouring assistant messages are then merged, and calls and answers that lack their
 * counterpart are removed. The later steps rely on tool messages standing directly behind the
 * assistant message with their calls, an order that the conversion of user turns sets up.
 */
import type { Content, FunctionResponse, Part } from '../content/contentTypes.ts';
import { getFunctionResponseParts } from '../content/parts.ts';
import { placeId } from '../content/placeIds.ts';
import type {
  ContentsUnion,
  GenerateContentRequest,
} from '../contentGenerator/contentGenerator.ts';
import { createMediaContentPart, isMediaPart } from './mediaParts.ts';
import type { RequestContext } from './requestContext.ts';
import type { WireMessage, WirePart, WireToolCall } from './wireTypes.ts';

export interface ConversionOptions {
  /** Off for captures, which show the history as it was. */
  cleanOrphanToolCalls?: boolean;
}

export function convertLlmRequestToOpenAI(
  request: GenerateContentRequest,
  context: RequestContext,
  { cleanOrphanToolCalls = true }: ConversionOptions = {},
): WireMessage[] {
  const instruction = extractTextFromContentUnion(request.config?.systemInstruction);
  const conversation = convertContents(toContents(request.contents), context);
  // Merging comes before the removal of orphans, which looks only at the tool messages right
  // behind a call. Calls spread over two model turns would otherwise lose the answers that follow
  // the second.
  const messages: WireMessage[] = mergeAssistantMessages([
    ...(instruction ? [{ role: 'system' as const, content: instruction }] : []),
    ...conversation,
  ]);
  // Removal can bring assistant messages together: with A, a stray tool answer and B, dropping the
  // answer leaves A beside B, so they are merged once more.
  return cleanOrphanToolCalls ? mergeAssistantMessages(removeOrphans(messages)) : messages;
}

/** A bare text, part or list of parts is one turn of the user. */
export function toContents(contents: ContentsUnion): Content[] {
  const list = Array.isArray(contents) ? contents : [contents];
  const turns: Content[] = [];
  const loose: Part[] = [];
  for (const item of list) {
    if (typeof item === 'string') loose.push({ text: item });
    else if (isContent(item)) turns.push(item);
    else loose.push(item);
  }
  // Loose items are gathered into one turn behind all the complete ones, even if they stood before
  // them in the list.
  return loose.length > 0 ? [...turns, { role: 'user', parts: loose }] : turns;
}

export function createToolMessage(
  functionResponse: FunctionResponse,
  context: RequestContext,
): WireMessage {
  const output = extractFunctionResponseContent(functionResponse.response);
  const parts: WirePart[] = output ? [{ type: 'text', text: output }] : [];
  for (const part of getFunctionResponseParts({ functionResponse }) ?? []) {
    // A part with a text, even an empty one, is never tried as media; the empty one is then left
    // out.
    const converted =
      typeof part.text === 'string' ? undefined : createMediaContentPart(part, context);
    if (part.text) parts.push({ type: 'text', text: part.text });
    else if (converted) parts.push(converted);
  }
  // An answer still without an id gets an empty one, which matches no call, so cleaning removes it
  // later.
  return {
    role: 'tool',
    tool_call_id: functionResponse.id ?? '',
    content: parts.length > 0 ? parts : '',
  };
}

/** The output of a tool, or its error, or whatever else the response holds. */
export function extractFunctionResponseContent(response: unknown): string {
  if (response === undefined || response === null) return '';
  if (typeof response === 'string') return response;
  if (typeof response === 'object') {
    // Only strings are taken out. For an output of {"a":1} the whole response is serialised, with
    // the key "output" around it.
    if ('output' in response && typeof response.output === 'string') return response.output;
    if ('error' in response && typeof response.error === 'string') return response.error;
  }
  try {
    // JSON.stringify returns undefined for a function and throws on cycles and BigInts; String
    // covers both cases.
    return JSON.stringify(response) ?? String(response);
  } catch {
    return String(response);
  }
}

/**
 * Accepts a string, a part, a content or a nested list of these. Parts without text, such as
 * calls, yield nothing.
 */
export function extractTextFromContentUnion(content: unknown): string {
  if (typeof content === 'string') return content;
  if (Array.isArray(content)) return joinTexts(content.map(extractTextFromContentUnion));
  if (typeof content !== 'object' || content === null) return '';
  if ('parts' in content && Array.isArray(content.parts)) {
    return joinTexts(content.parts.map(extractTextFromContentUnion));
  }
  return 'text' in content && typeof content.text === 'string' ? content.text : '';
}

function joinTexts(texts: string[]): string {
  return texts.filter(Boolean).join('\n');
}

function isContent(item: Content | Part): item is Content {
  // Either key is enough, so a content without a role is still a turn, and is later treated as the
  // user's.
  return 'role' in item || 'parts' in item;
}

/** A call of the last model turn that came without an id, and the id made up for it. */
interface UnnamedCall {
  id: string;
  name: string | undefined;
}

function convertContents(contents: Content[], context: RequestContext): WireMessage[] {
  // Lives for one conversion only. Each model turn starts the list anew, so an answer can match
  // only calls of the latest one.
  let unnamedCalls: UnnamedCall[] = [];
  return contents.flatMap((content, turn) => {
    const parts = content.parts ?? [];
    if (content.role === 'model') {
      unnamedCalls = [];
      return convertModelTurn(parts, index => {
        // The id is built from the positions of turn and part: a call that is the first part of
        // the second content becomes call_1_0.
        const id = placeId(turn, index);
        unnamedCalls.push({ id, name: parts[index]?.functionCall?.name });
        return id;
      });
    }
    const answered = parts.map(part => {
      const response = part.functionResponse;
      if (!response || response.id) return part;
      const place = unnamedCalls.findIndex(call => call.name === response.name);
      // A matched call is taken off the list, so two unnamed calls of the same tool are answered
      // in their order. The part is copied, which leaves the caller's history unchanged.
      const [call] = place === -1 ? [] : unnamedCalls.splice(place, 1);
      return call ? { ...part, functionResponse: { ...response, id: call.id } } : part;
    });
    return convertUserTurn(answered, context);
  });
}

function convertModelTurn(parts: Part[], makeId: (index: number) => string): WireMessage[] {
  let text = '';
  let thoughts = '';
  const calls: WireToolCall[] = [];
  for (const [index, part] of parts.entries()) {
    if (part.functionCall) {
      const { id, name = '', args = {} } = part.functionCall;
      calls.push({
        id: id || makeId(index),
        type: 'function',
        function: { name, arguments: JSON.stringify(args) },
      });
    } else if (part.thought) thoughts += part.text ?? '';
    else text += part.text ?? '';
  }
  if (!text && !thoughts && calls.length === 0) return [];
  return [
    {
      role: 'assistant',
      content: text || null,
      ...(thoughts && { reasoning_content: thoughts }),
      ...(calls.length > 0 && { tool_calls: calls }),
    },
  ];
}

/**
 * Answers go first, whatever the order of the parts, as they must directly follow their calls. One
 * user message comes after them, with the media of the tools ahead of the user's own words.
 */
function convertUserTurn(parts: Part[], context: RequestContext): WireMessage[] {
  const answers: WireMessage[] = [];
  const toolMedia: WirePart[] = [];
  const said: WirePart[] = [];
  for (const part of parts) {
    if (part.functionResponse) {
      const message = createToolMessage(part.functionResponse, context);
      const media = context.splitToolMedia ? takeMedia(message) : [];
      if (media.length > 0) {
        const { name } = part.functionResponse;
        toolMedia.push({ type: 'text', text: `Media returned by the tool ${name}:` }, ...media);
      }
      // Comes after the media is taken out, because a list that still holds media can't become a
      // string.
      answers.push(joinToolTexts(message, context));
    } else if (part.text) said.push({ type: 'text', text: part.text });
    else {
      const media = createMediaContentPart(part, context);
      if (media) said.push(media);
    }
  }
  const content = [...toolMedia, ...said];
  if (content.length === 0) return answers;
  return [...answers, { role: 'user', content: joinIfOnlyText(content) }];
}

/** Takes the media out of a tool message. */
function takeMedia(message: WireMessage): WirePart[] {
  if (!Array.isArray(message.content)) return [];
  const media = message.content.filter(isMediaPart);
  if (media.length > 0) {
    const rest = message.content.filter(part => !isMediaPart(part));
    // Changes the message in place, which only touches the object that createToolMessage has just
    // built.
    message.content = rest.length > 0 ? rest : '';
  }
  return media;
}

function joinToolTexts(message: WireMessage, context: RequestContext): WireMessage {
  if (context.toolResultContentFormat !== 'string' || !Array.isArray(message.content)) {
    return message;
  }
  return { ...message, content: joinIfOnlyText(message.content) };
}

/** Many servers take nothing but a string. */
function joinIfOnlyText(parts: WirePart[]): string | WirePart[] {
  const texts = parts.map(part => (part.type === 'text' ? part.text : undefined));
  // A single part that isn't text keeps the whole list; otherwise "and" and "more" become two
  // lines of one string.
  return texts.includes(undefined) ? parts : texts.join('\n');
}

function mergeAssistantMessages(messages: WireMessage[]): WireMessage[] {
  const merged: WireMessage[] = [];
  for (const message of messages) {
    const last = merged.at(-1);
    if (last?.role === 'assistant' && message.role === 'assistant') {
      merged[merged.length - 1] = mergeTwo(last, message);
    } else merged.push(message);
  }
  return merged;
}

/**
 * Builds a new message from text, thoughts and calls alone, so a further field added to assistant
 * messages would be lost here.
 */
function mergeTwo(first: WireMessage, second: WireMessage): WireMessage {
  const text = joinTexts([first.content, second.content].map(extractTextFromContentUnion));
  const thoughts = joinTexts([first.reasoning_content ?? '', second.reasoning_content ?? '']);
  const calls = [...(first.tool_calls ?? []), ...(second.tool_calls ?? [])];
  return {
    role: 'assistant',
    content: text || null,
    ...(thoughts && { reasoning_content: thoughts }),
    ...(calls.length > 0 && { tool_calls: calls }),
  };
}

/**
 * Providers refuse a call without its answer and an answer without its call, and would refuse every
 * later request of the session too.
 */
function removeOrphans(messages: WireMessage[]): WireMessage[] {
  const kept: WireMessage[] = [];
  for (let index = 0; index < messages.length; index++) {
    const message = messages[index]!;
    // Answers are taken together with their calls.
    if (message.role === 'tool') continue;
    if (!message.tool_calls) {
      // An assistant message with only thoughts is dropped.
      if (message.role !== 'assistant' || message.content) kept.push(message);
      continue;
    }
    // Holds the calls still waiting for an answer; what is left after the loop has none.
    const open = new Set(message.tool_calls.map(call => call.id));
    const answers: WireMessage[] = [];
    for (let next = index + 1; messages[next]?.role === 'tool'; next++) {
      const answer = messages[next]!;
      // Deleting succeeds once per id, so duplicates and answers to unknown calls fall out. With
      // calls a and b and answers a, a and x, just call a and its first answer remain.
      if (open.delete(answer.tool_call_id ?? '')) answers.push(answer);
    }
    const { tool_calls: calls, ...rest } = message;
    const answeredCalls = calls.filter(call => !open.has(call.id));
    if (answeredCalls.length > 0) kept.push({ ...rest, tool_calls: answeredCalls }, ...answers);
    else if (message.content) kept.push(rest);
  }
  return kept;
}
