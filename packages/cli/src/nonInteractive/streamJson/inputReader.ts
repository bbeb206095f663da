import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { CLIControlRequest } from '../../programOutput/outputMessages.ts';

/** One line of a program. Beyond its type, whoever handles a message checks what it needs. */
export type InputMessage = { type: string; [field: string]: unknown };

export class StreamJsonParseError extends Error {
  override name = 'StreamJsonParseError';
}

/** Reads one message a line. The first line that is none ends the input. */
export class StreamJsonInputReader {
  private readonly input: Readable;

  constructor(input: Readable = process.stdin) {
    this.input = input;
  }

  async *read(): AsyncGenerator<InputMessage, void, void> {
    for await (const line of readLines(this.input)) {
      const trimmed = line.trim();
      if (trimmed) yield this.parse(trimmed);
    }
  }

  parse(line: string): InputMessage {
    let value: unknown;
    try {
      value = JSON.parse(line);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      throw new StreamJsonParseError(`Failed to parse stream-json line: ${reason}`);
    }
    if (typeof value !== 'object' || value === null) {
      throw new StreamJsonParseError('Parsed value is not an object');
    }
    if (!hasType(value)) throw new StreamJsonParseError('Missing required "type" field');
    return value;
  }
}

function hasType(value: object): value is InputMessage {
  return 'type' in value && typeof value.type === 'string';
}

/** Node's own line reader also splits at U+2028, which may stand inside of a JSON text. */
async function* readLines(input: Readable): AsyncGenerator<string, void, void> {
  const decoder = new StringDecoder('utf8');
  let pieces: string[] = [];
  for await (const chunk of input) {
    const text = typeof chunk === 'string' ? chunk : decoder.write(chunk);
    const [first = '', ...rest] = text.split('\n');
    pieces.push(first);
    for (const line of rest) {
      yield pieces.join('');
      pieces = [line];
    }
  }
  pieces.push(decoder.end());
  yield pieces.join('');
}

/** The prompt in a user message; nothing when it holds no text. */
export function extractUserMessageText(userMessage: Record<string, unknown>): string | undefined {
  const { message } = userMessage;
  const content = isRecord(message) ? message['content'] : undefined;
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return undefined;
  const texts = content.map(blockToText).filter(Boolean);
  return texts.length > 0 ? texts.join('\n') : undefined;
}

function blockToText(block: unknown): string {
  if (!isRecord(block)) return '';
  if (block['type'] !== 'text' || !('text' in block)) return JSON.stringify(block);
  return typeof block['text'] === 'string' ? block['text'] : '';
}

export function isControlRequest(message: unknown): message is CLIControlRequest {
  return (
    isRecord(message) &&
    typeof message['request_id'] === 'string' &&
    isRecord(message['request']) &&
    typeof message['request']['subtype'] === 'string'
  );
}
