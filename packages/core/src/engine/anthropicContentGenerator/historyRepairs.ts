/**
 * Histories made by other providers, or cut off in the middle, hold what this protocol refuses. One
 * refused message would make every later request of the session fail.
 */
import { isFilledText } from '../../utils/text/isFilledText.ts';
import type { Content, FunctionCall, FunctionResponse, Part } from '../content/contentTypes.ts';
import type { AnthropicBlock, AnthropicMessage, AnthropicTool } from './anthropicTypes.ts';

/** Gives every call an answer right behind it. */
export function answerOpenToolUses(contents: readonly Content[]): Content[] {
  const repaired: Content[] = [];
  for (let index = 0; index < contents.length; ) {
    const turns = takeRun(contents, index, true);
    const answers = takeRun(contents, index + turns.length, false);
    index += turns.length + answers.length;
    const missing = findOpenCalls(turns, answers).map(createInterruptedResult);
    repaired.push(...turns);
    if (missing.length > 0) repaired.push({ role: 'user', parts: missing });
    repaired.push(...answers);
  }
  return repaired;
}

function takeRun(contents: readonly Content[], start: number, isModel: boolean): Content[] {
  const end = contents.findIndex(
    ({ role }, index) => index >= start && (role === 'model') !== isModel,
  );
  return contents.slice(start, end === -1 ? undefined : end);
}

function findOpenCalls(turns: readonly Content[], answers: readonly Content[]): FunctionCall[] {
  const open = turns.flatMap(turn => turn.parts ?? []).flatMap(part => part.functionCall ?? []);
  for (const { functionResponse } of answers.flatMap(answer => answer.parts ?? [])) {
    const place = functionResponse
      ? open.findIndex(call => answersCall(functionResponse, call))
      : -1;
    if (place !== -1) open.splice(place, 1);
  }
  return open;
}

/** Histories from elsewhere may lack ids; there the tool's name must do. */
export function answersCall(
  response: Pick<FunctionResponse, 'id' | 'name'>,
  call: Pick<FunctionCall, 'id' | 'name'>,
): boolean {
  return response.id || call.id ? response.id === call.id : response.name === call.name;
}

function createInterruptedResult({ id, name = '' }: FunctionCall): Part {
  const error = 'No result: the call was interrupted.';
  return { functionResponse: { ...(id && { id }), name, response: { error } } };
}

/**
 * An answer is refused when anything else has come before or between its thoughts, such as the words
 * that acknowledge a summary. So it isn't folded into another one: the user stands between them.
 */
export function keepThoughtsInPlace(messages: readonly AnthropicMessage[]): AnthropicMessage[] {
  return messages.flatMap((message, index) => {
    const previous = messages[index - 1];
    const isPair = previous?.role === 'assistant' && message.role === 'assistant';
    const mustStandApart =
      isPair && holds(message, isThinking) && !holds(previous, ({ type }) => type === 'tool_use');
    return mustStandApart ? [createContinuation(), message] : [message];
  });
}

function holds({ content }: AnthropicMessage, isWanted: (block: AnthropicBlock) => boolean) {
  return Array.isArray(content) && content.some(isWanted);
}

function createContinuation(): AnthropicMessage {
  return { role: 'user', content: [{ type: 'text', text: 'Continue.' }] };
}

/** The thoughts of both come first, and a call that both hold is kept once. */
export function mergeConsecutiveAssistantMessages(
  messages: AnthropicMessage[],
): AnthropicMessage[] {
  return foldNeighbours(messages, 'assistant', (earlier, later) => {
    const ids = new Set<string>();
    const all = [...earlier, ...later].filter(block => {
      if (block.type !== 'tool_use' || !block.id) return true;
      const isNew = !ids.has(block.id);
      ids.add(block.id);
      return isNew;
    });
    // What follows a thought doesn't move it.
    if (!later.some(isThinking)) return all;
    return [...all.filter(isThinking), ...all.filter(block => !isThinking(block))];
  });
}

/** Results have to come before everything else that the user says. */
export function mergeConsecutiveUserMessages(messages: AnthropicMessage[]): AnthropicMessage[] {
  return foldNeighbours(messages, 'user', (earlier, later) => {
    const all = [...earlier, ...later];
    const answered = new Set<string>();
    const results = all.filter(block => {
      if (block.type !== 'tool_result' || answered.has(block.tool_use_id)) return false;
      answered.add(block.tool_use_id);
      return true;
    });
    return [...results, ...all.filter(block => block.type !== 'tool_result')];
  });
}

function foldNeighbours(
  messages: readonly AnthropicMessage[],
  role: AnthropicMessage['role'],
  join: (earlier: AnthropicBlock[], later: AnthropicBlock[]) => AnthropicBlock[],
): AnthropicMessage[] {
  const folded: AnthropicMessage[] = [];
  for (const message of messages) {
    const last = folded.at(-1);
    const isPair = last?.role === role && message.role === role;
    if (isPair && Array.isArray(last.content) && Array.isArray(message.content)) {
      folded[folded.length - 1] = { ...last, content: join(last.content, message.content) };
    } else folded.push(message);
  }
  return folded;
}

/**
 * Only the turn that is still going on has to be sent back exactly as it came. A signature without
 * a text is a thought that the provider keeps to itself: it stays, also because a history that
 * changes behind the model's back is paid for anew with every request.
 */
export function dropEmptyTextThinkingBlocks(messages: AnthropicMessage[]): AnthropicMessage[] {
  const latest = messages.findLastIndex(message => message.role === 'assistant');
  return messages.flatMap((message, index) =>
    index === latest
      ? [message]
      : withoutBlocks(
          message,
          block =>
            block.type === 'thinking' &&
            !isFilledText(block.thinking) &&
            !isFilledText(block.signature),
        ),
  );
}

/** For endpoints that check signatures: a thought without a valid one is refused. */
export function dropThinkingWithoutSignature(
  messages: AnthropicMessage[],
  refusedSignatures: ReadonlySet<string>,
): AnthropicMessage[] {
  return messages.flatMap(message =>
    withoutBlocks(message, block => {
      if (!isThinking(block)) return false;
      const signature = readSignature(block);
      return !signature || refusedSignatures.has(signature);
    }),
  );
}

function withoutBlocks(
  message: AnthropicMessage,
  isDropped: (block: AnthropicBlock) => boolean,
): AnthropicMessage[] {
  const { role, content } = message;
  if (role !== 'assistant' || !Array.isArray(content) || !content.some(isDropped)) return [message];
  const kept = content.filter(block => !isDropped(block));
  return kept.length > 0 ? [{ role, content: kept }] : [];
}

/** For endpoints that want the field but don't check it. Changes the messages in place. */
export function fillMissingThinkingSignatures(messages: AnthropicMessage[]): void {
  for (const { role, content } of messages) {
    if (role !== 'assistant' || !Array.isArray(content)) continue;
    for (const block of content) {
      if (block.type === 'thinking' && typeof block.signature !== 'string') block.signature = '';
    }
  }
}

/** For models that refuse to go on from their own words. Changes the list in place. */
export function stripTrailingAssistantPrefill(messages: AnthropicMessage[]): void {
  for (let last = messages.at(-1); last && isEmptyAssistantMessage(last); last = messages.at(-1)) {
    messages.pop();
  }
  if (messages.at(-1)?.role !== 'assistant') return;
  messages.push(createContinuation());
}

/** A history with calls is refused without tools, also when it is only to be summed up. */
export function declareUsedTools(messages: readonly AnthropicMessage[]): AnthropicTool[] {
  const names = messages.flatMap(({ content }) =>
    Array.isArray(content)
      ? content.flatMap(block => (block.type === 'tool_use' ? block.name : []))
      : [],
  );
  return [...new Set(names)].map(name => ({ name, input_schema: { type: 'object' } }));
}

export function isEmptyAssistantMessage({ role, content }: AnthropicMessage): boolean {
  if (role !== 'assistant') return false;
  if (!Array.isArray(content)) return !isFilledText(content) || content.trim() === '';
  return content.every(block => block.type === 'text' && block.text.trim() === '');
}

function isThinking({ type }: AnthropicBlock): boolean {
  return type === 'thinking' || type === 'redacted_thinking';
}

/** What an endpoint knows a thought by. */
export function readSignature(block: AnthropicBlock): string | undefined {
  if (block.type === 'redacted_thinking') return block.data;
  return block.type === 'thinking' ? block.signature : undefined;
}
