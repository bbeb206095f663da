import {
  INTERNAL_ERROR,
  isSpecType,
  type JSONRPCMessage,
  parseJSONRPCMessage,
} from '@modelcontextprotocol/client';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember, readText } from '../utils/json/members.ts';
import { cutText } from '../utils/text/formatters.ts';

/**
 * Reads what a server has sent at once: a message, or a list of them. Fails for what is no JSON.
 * An answer that can't be understood, such as `"result": null`, becomes an error: the library would drop
 * it, and the call would wait until its time is over.
 */
export function readServerMessages(text: string): JSONRPCMessage[] {
  const value: unknown = JSON.parse(text.trim());
  return [value].flat().map(readMessage);
}

function readMessage(value: unknown): JSONRPCMessage {
  try {
    return parseJSONRPCMessage(value);
  } catch (error) {
    const id = readMember(value, 'id');
    const isAnswer = readMember(value, 'method') === undefined;
    if (!isAnswer || (typeof id !== 'number' && typeof id !== 'string')) throw error;
    const said = cutText(JSON.stringify(value), MAX_SAID_CHARS);
    const message = `The server gave an answer that can not be read: ${said}`;
    return { jsonrpc: '2.0', id, error: { code: INTERNAL_ERROR, message } };
  }
}

/**
 * Takes the tools out of a list that are none by the protocol, and gives their names: for one of them, the
 * library would refuse the whole list.
 */
export function removeFaultyTools(message: JSONRPCMessage): string[] {
  const result = readMember(message, 'result');
  const tools = readMember(result, 'tools');
  if (!isRecord(result) || !Array.isArray(tools)) return [];
  const faulty = new Set(tools.filter(tool => !isSpecType.Tool(tool)));
  if (faulty.size > 0) result['tools'] = tools.filter(tool => !faulty.has(tool));
  return [...faulty].map(tool => readText(tool, 'name') ?? 'a tool without a name');
}

const MAX_SAID_CHARS = 500;
/** No server has that much to say at once. */
export const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;
