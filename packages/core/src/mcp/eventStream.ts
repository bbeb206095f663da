/** The answers of a remote server: events in a form in which the library loses none, and all else within bounds. */
import { INTERNAL_ERROR, type JSONRPCMessage } from '@modelcontextprotocol/client';
import { readMember } from '../utils/json/members.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { MAX_MESSAGE_BYTES, readServerMessages } from './serverMessages.ts';

/** `request`: what was sent, if that waits for an answer here. */
export function completeEvents(response: Response, request: unknown): Response {
  const isStream = /^text\/event-stream\b/i.test(response.headers.get('content-type') ?? '');
  if (!response.body) return response;
  const { status, statusText, headers } = response;
  const parts = { status, statusText, headers };
  // The library would take all of it into memory first, be it without end.
  if (!isStream) return new Response(response.body.pipeThrough(createLimit()), parts);
  const id = readMember(typeof request === 'string' ? parseJson(request) : undefined, 'id');
  const body = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(new TransformStream(new EventLines(id)))
    .pipeThrough(new TextEncoderStream());
  return new Response(body, parts);
}

function createLimit(): TransformStream<Uint8Array, Uint8Array> {
  let length = 0;
  return new TransformStream({
    transform(chunk, controller) {
      length += chunk.length;
      if (length <= MAX_MESSAGE_BYTES) return controller.enqueue(chunk);
      controller.error(new Error(`An answer is longer than ${MAX_MESSAGE_BYTES} bytes.`));
    },
  });
}

class EventLines implements Transformer<string, string> {
  private readonly id: unknown;
  private rest = '';
  private isAnswered = false;
  /** The library asks for the rest of such a stream by itself. */
  private hasPlace = false;

  constructor(id: unknown) {
    this.id = id;
  }

  transform(text: string, controller: TransformStreamDefaultController<string>): void {
    const lines = text.split(/(?<=\n)/);
    lines[0] = this.rest + (lines[0] ?? '');
    this.rest = lines.at(-1)?.endsWith('\n') ? '' : (lines.pop() ?? '');
    for (const line of lines) controller.enqueue(this.read(line));
    if (this.rest.length <= MAX_MESSAGE_BYTES) return;
    this.rest = '';
    this.hasPlace = false;
    this.flush(controller);
    controller.terminate();
  }

  flush(controller: TransformStreamDefaultController<string>): void {
    if (this.rest) controller.enqueue(this.read(`${this.rest}\n`));
    if (this.isAnswered || this.hasPlace || typeof this.id !== 'number') return;
    const error = { code: INTERNAL_ERROR, message: 'The server has ended without an answer.' };
    controller.enqueue(`\n\n${toEvents([{ jsonrpc: '2.0', id: this.id, error }])}\n\n`);
  }

  private read(line: string): string {
    if (/^id:/.test(line)) this.hasPlace = true;
    const [, data] = /^data:(.*)/.exec(line) ?? [];
    if (data === undefined) return line;
    try {
      const messages = readServerMessages(data);
      this.isAnswered ||= messages.some(it => !('method' in it) && it.id === this.id);
      return `${toEvents(messages)}\n`;
    } catch {
      // Of a message in several lines, each is no JSON.
      return line;
    }
  }
}

function toEvents(messages: readonly JSONRPCMessage[]): string {
  return messages.map(message => `data: ${JSON.stringify(message)}`).join('\n\n');
}
