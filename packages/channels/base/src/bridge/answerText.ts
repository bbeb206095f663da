/** What of the agent's updates is an answer to a chat. Each way to an agent brings the same updates. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AgentCommand, ToolCallEvent } from './channelBridge.ts';

/**
 * The kinds of pieces, told apart by `kind`. A tool call comes without its session id, which isn't
 * read from the update here.
 */
export type AnswerPiece =
  | { kind: 'text'; text: string; messageId: string | undefined }
  | { kind: 'background'; text: string; taskId: string; isComplete: boolean }
  | { kind: 'tool-call'; call: Omit<ToolCallEvent, 'sessionId'> }
  | { kind: 'commands'; commands: AgentCommand[] };

/** Nothing for what is not meant for the chat: thoughts, notices, the words of subagents. */
export function readAnswerPiece(update: unknown): AnswerPiece | undefined {
  switch (readText(update, 'sessionUpdate')) {
    case 'agent_message_chunk':
      return readMessageChunk(update);
    case 'tool_call':
    case 'tool_call_update':
      return readToolCall(update);
    case 'available_commands_update': {
      const given = readMember(update, 'availableCommands');
      // A list that can't be read becomes an empty one, and entries without a name are left out.
      return { kind: 'commands', commands: Array.isArray(given) ? given.flatMap(readCommand) : [] };
    }
    default:
      return undefined;
  }
}

function readMessageChunk(update: unknown): AnswerPiece | undefined {
  const text = readText(readMember(update, 'content'), 'text');
  // Drops empty chunks as well as content without text.
  if (!text) return undefined;
  const meta = readMember(update, '_meta');
  // Words with a parent tool call belong to a subagent.
  if (readMember(meta, 'parentToolCallId') !== undefined) return undefined;
  const source = readText(meta, 'source');
  if (source === 'background_notification_response') {
    const task = readMember(meta, 'backgroundTask');
    const isComplete = readMember(task, 'turnComplete') === true;
    return { kind: 'background', text, taskId: readText(task, 'taskId') ?? '', isComplete };
  }
  // Text without a source is the usual answer, and the output of slash commands counts as one.
  // Other sources are kept from the chat.
  if (source !== undefined && source !== 'slash_command') return undefined;
  return { kind: 'text', text, messageId: readText(update, 'messageId') };
}

function readToolCall(update: unknown): AnswerPiece | undefined {
  const toolCallId = readText(update, 'toolCallId');
  // Without an id nobody could tell which call the update belongs to.
  if (toolCallId === undefined) return undefined;
  // Leaves out members that are missing instead of setting them to undefined. Merged over an
  // earlier event, an update with just a status keeps the title.
  const read = (name: 'kind' | 'title' | 'status') => {
    const value = readText(update, name);
    return value === undefined ? {} : { [name]: value };
  };
  return {
    kind: 'tool-call',
    call: { toolCallId, ...read('kind'), ...read('title'), ...read('status') },
  };
}

function readCommand(given: unknown): AgentCommand[] {
  const name = readText(given, 'name');
  if (name === undefined) return [];
  const altNames = readAvailableCommandAltNames(given);
  const description = readText(given, 'description') ?? '';
  return [{ name, description, ...(altNames && { altNames }) }];
}

function readAvailableCommandAltNames(raw: unknown): string[] | undefined {
  if (!isRecord(raw)) return undefined;
  const own = raw['altNames'];
  // A list on the command itself wins even when it is empty. `_meta` is asked only when there is
  // none.
  const given = Array.isArray(own) ? own : readMember(raw['_meta'], 'altNames');
  const names = Array.isArray(given) ? given.filter(name => typeof name === 'string') : [];
  return names.length > 0 ? names : undefined;
}

/** Joins the pieces of an answer. The agent puts nothing between two messages. */
export class AnswerText {
  private text = '';
  /**
   * Id of the message that the last piece came from. Pieces without an id count as one message.
   */
  private messageId: string | undefined;

  /** Gives what has come to the text, and whether another message begins with it. */
  add(text: string, messageId: string | undefined): { added: string; isNext: boolean } {
    // After 'Hi' of message a, 'there' of b gives '\n\nthere' and true, while a further piece of b
    // is added as it is. Right after `take` the text is empty, so the next piece gets no gap and
    // counts as no new message.
    const isNext = this.text !== '' && messageId !== this.messageId;
    // Text that ends with a blank line gets no second one, but `isNext` still holds.
    const gap = !isNext || this.text.endsWith('\n\n') ? '' : '\n\n';
    this.messageId = messageId;
    this.text += gap + text;
    return { added: gap + text, isNext };
  }

  /** All since it was taken last. */
  take(): string {
    const { text } = this;
    this.text = '';
    this.messageId = undefined;
    return text;
  }
}
