/** Stands in for a model when the reviewed program calls one, and answers both versions alike. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

export type Reply =
  { text: string } | { tool: string; args?: unknown } | { status: number; body?: unknown };

/** What is wrong with the answer of a scenario. */
export function replyProblem(reply: unknown): string | undefined {
  // The order of the tests is the one in which `answer` and the builders choose: status before
  // tool, tool before text. So `{ status: 500, text: 'x' }` is judged and sent as a status, and
  // its text is ignored.
  if (!isRecord(reply)) {
    return `responder returned ${JSON.stringify(reply)}; it must return {text} | {tool, args?} | {status, body?}`;
  }
  if ('status' in reply) {
    const { status, body = {} } = reply;
    // A string such as '200' already fails `isInteger`; `Number(status)` only satisfies the type
    // checker.
    if (!Number.isInteger(status) || Number(status) < 100 || Number(status) > 599) {
      return `responder returned a non-HTTP status ${JSON.stringify(status)}`;
    }
    return isSerialisable(body)
      ? undefined
      : 'responder returned a status body that cannot be serialised (a circular reference?)';
  }
  if ('tool' in reply) {
    const { tool, args = {} } = reply;
    if (typeof tool !== 'string' || tool === '') {
      return `responder returned an empty or non-string tool name ${JSON.stringify(tool)}`;
    }
    return isSerialisable(args)
      ? undefined
      : 'responder returned tool args that cannot be serialised (a circular reference?)';
  }
  if ('text' in reply) {
    return typeof reply['text'] === 'string'
      ? undefined
      : `responder returned a non-string text ${JSON.stringify(reply['text'])}`;
  }
  return `responder returned an object with none of text/tool/status: ${JSON.stringify(reply).slice(0, 80)}`;
}

function isSerialisable(value: unknown): boolean {
  try {
    // For a function or undefined, JSON.stringify gives undefined instead of throwing, so both
    // outcomes have to be tested. A circular reference or a BigInt ends in the catch.
    return JSON.stringify(value) !== undefined;
  } catch {
    return false;
  }
}

/** The texts of a request, whichever of the two protocols it speaks. */
export function messagesText(body: unknown): string {
  // Only `messages` is read; if it is missing or no array, the result is ''. Content may be a
  // string or a list of parts: 'a' followed by the parts 'b' and 'c' gives "a\nbc".
  const messages = readMember(body, 'messages');
  return (Array.isArray(messages) ? messages : [])
    .map((message: unknown) => {
      const content = readMember(message, 'content');
      if (typeof content === 'string') return content;
      const parts: unknown[] = Array.isArray(content) ? content : [];
      return parts.map(part => readText(part, 'text') ?? '').join('');
    })
    .join('\n');
}

const MODEL = 'tarn-review-mock';
const USAGE = { prompt_tokens: 0, completion_tokens: 0, total_tokens: 0 };

/**
 * `answer` sends a status by itself, before it comes to a builder, so the builders below need to
 * know only text and tool.
 */
type Spoken = Exclude<Reply, { status: number }>;

function toolCall(reply: { tool: string; args?: unknown }) {
  const { tool: name, args = {} } = reply;
  // The chat protocol wants the arguments as a JSON string, whereas `anthropicMessage` passes them
  // on as an object. The id depends on the tool name alone, so equal replies get equal ids.
  const call = { name, arguments: JSON.stringify(args) };
  return { id: `call_${name}_1`, type: 'function', function: call };
}

/** A streamed answer of the chat protocol. */
export function chunksFor(reply: Spoken): object[] {
  // Spreading null adds nothing, so only the closing chunk, which has a finish reason, carries the
  // usage.
  const chunk = (delta: object, finish: string | null = null) => ({
    id: `chatcmpl-${MODEL}`,
    object: 'chat.completion.chunk',
    created: Math.floor(Date.now() / 1_000),
    model: MODEL,
    choices: [{ index: 0, delta, finish_reason: finish }],
    ...(finish && { usage: USAGE }),
  });
  const start = chunk({ role: 'assistant', content: '' });
  if ('tool' in reply) {
    // A client puts streamed tool calls together by their `index`. Here the whole call comes in a
    // single chunk.
    const calls = { tool_calls: [{ index: 0, ...toolCall(reply) }] };
    return [start, chunk(calls), chunk({}, 'tool_calls')];
  }
  // `[\s\S]` also takes line breaks, which a dot would lose. A text of 100 characters gives pieces
  // of 40, 40 and 20; an empty one matches nothing, and only the first and the closing chunk are
  // sent.
  const pieces = reply.text.match(/[\s\S]{1,40}/g) ?? [];
  return [start, ...pieces.map(content => chunk({ content })), chunk({}, 'stop')];
}

export function completionFor(reply: Spoken): object {
  const isTool = 'tool' in reply;
  const message = isTool
    ? { role: 'assistant', content: null, tool_calls: [toolCall(reply)] }
    : { role: 'assistant', content: reply.text };
  return {
    id: `chatcmpl-${MODEL}`,
    object: 'chat.completion',
    created: Math.floor(Date.now() / 1_000),
    model: MODEL,
    choices: [{ index: 0, message, finish_reason: isTool ? 'tool_calls' : 'stop' }],
    usage: USAGE,
  };
}

export function anthropicMessage(reply: Spoken): object {
  const isTool = 'tool' in reply;
  const block = isTool
    ? { type: 'tool_use', id: `toolu_${reply.tool}_1`, name: reply.tool, input: reply.args ?? {} }
    : { type: 'text', text: reply.text };
  return {
    id: 'msg_tarn_review_mock',
    type: 'message',
    role: 'assistant',
    model: MODEL,
    content: [block],
    stop_reason: isTool ? 'tool_use' : 'end_turn',
    stop_sequence: null,
    usage: {
      input_tokens: 0,
      output_tokens: 0,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: 0,
    },
  };
}

/** The same message as the events of a stream. */
function anthropicEvents(reply: Spoken): object[] {
  const message = anthropicMessage(reply);
  const isTool = 'tool' in reply;
  // The block opens empty and the one delta fills it: for the args `{ a: 1 }` it starts with the
  // input `{}`, then `partial_json` brings '{"a":1}'. With the input already in the opening block,
  // it would be stated twice.
  const block = isTool
    ? { type: 'tool_use', id: `toolu_${reply.tool}_1`, name: reply.tool, input: {} }
    : { type: 'text', text: '' };
  const delta = isTool
    ? { type: 'input_json_delta', partial_json: JSON.stringify(reply.args ?? {}) }
    : { type: 'text_delta', text: reply.text };
  const stop_reason = isTool ? 'tool_use' : 'end_turn';
  return [
    { type: 'message_start', message: { ...message, content: [], stop_reason: null } },
    { type: 'content_block_start', index: 0, content_block: block },
    { type: 'content_block_delta', index: 0, delta },
    { type: 'content_block_stop', index: 0 },
    {
      type: 'message_delta',
      delta: { stop_reason, stop_sequence: null },
      usage: { output_tokens: 0 },
    },
    { type: 'message_stop' },
  ];
}

export interface MockModel {
  url: string;
  /** What is wrong with the scenario, once for each kind. */
  problems: ReadonlySet<string>;
  close(): void;
}

/**
 * `respond` may return its reply or a promise of it. The caller gets the very set that the handler
 * fills, so `problems` goes on growing while the server runs.
 */
export async function startMockModel(respond: (body: unknown) => unknown): Promise<MockModel> {
  const problems = new Set<string>();
  const server = createServer((request, response) => {
    // Whatever `answer` throws ends here, be it from `respond` itself or from a reply that
    // `replyProblem` refuses. The client gets a 500 with the same message that is kept in
    // `problems`.
    answer(request, response, respond).catch(error => {
      problems.add(getErrorMessage(error));
      response.writeHead(500).end(JSON.stringify({ error: { message: getErrorMessage(error) } }));
    });
  });
  // Port 0 lets the system choose a free one, so several servers can run side by side. The port is
  // known only once the server listens, hence the wait before `address()`.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}`, problems, close: () => void server.close() };
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  respond: (body: unknown) => unknown,
): Promise<void> {
  const body = parseJson(await text(request));
  const sendJson = (status: number, content: unknown) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(content));
  // Whatever the path, a request that is no POST gets the list with the one model, and `respond`
  // isn't asked.
  if (request.method !== 'POST') {
    sendJson(200, { object: 'list', data: [{ id: MODEL, object: 'model' }] });
    return;
  }
  const reply: unknown = await respond(body);
  const problem = replyProblem(reply);
  // This has to come before the first header is written, as the handler in `startMockModel` can
  // then still answer with a 500.
  if (problem !== undefined) throw new Error(problem);
  const valid = reply as Reply;
  if ('status' in valid) {
    sendJson(valid.status, valid.body ?? {});
    return;
  }
  // The path decides the protocol: '/v1/messages' gets the Anthropic form, '/v1/chat/completions'
  // the chat form.
  const isAnthropic = request.url?.includes('/messages') ?? false;
  // Unless `stream` is exactly true, the answer is one JSON document.
  if (readMember(body, 'stream') !== true) {
    sendJson(200, isAnthropic ? anthropicMessage(valid) : completionFor(valid));
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const event of isAnthropic ? anthropicEvents(valid) : chunksFor(valid)) {
    // Anthropic's stream names each event in a line of its own; the chat protocol has data lines
    // only, and marks its end with [DONE].
    const name = isAnthropic ? `event: ${readText(event, 'type')}\n` : '';
    response.write(`${name}data: ${JSON.stringify(event)}\n\n`);
  }
  response.end(isAnthropic ? '' : 'data: [DONE]\n\n');
}
