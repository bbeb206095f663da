/*
 * Speaks OpenAI chat completions and answers model lists and embeddings from the request alone. A
 * stream needs no state between pieces: each becomes one chunk under a shared head, and end adds
 * the finish reason, the usage if due, and the [DONE] line. The whole form joins the pieces into
 * one message. Members without a value are mostly left out rather than sent as null, so a client
 * sees the gaps that the script leaves.
 */
import { type FinishedAnswer, joinPieces } from './answer.ts';
import { textOf } from './messageTexts.ts';
import { checkBearerKey, checkChatRequest } from './openaiChecks.ts';
import type { ContentPiece, Protocol } from './protocol.ts';
import type { ModelRequest, ScriptedUsage } from './scriptTypes.ts';

/** OpenAI chat completions, and the model list and embeddings that stand beside them. */
export const openaiChat: Protocol = {
  // Claims any request, so a protocol with a narrower test has to be asked before this one.
  owns: () => true,
  asksModel: ({ method, path }) => method === 'POST' && path.endsWith('/chat/completions'),

  answerWithoutModel({ method, path, body }, models) {
    if (method === 'GET' && path.endsWith('/models')) {
      return {
        object: 'list',
        data: models.map(id => ({ id, object: 'model', created: 0, owned_by: 'testkit' })),
      };
    }
    if (method === 'POST' && path.endsWith('/embeddings')) return embed(body);
    return undefined;
  },

  // Collects such messages from the whole conversation, not just from its beginning.
  readSystem: ({ body }) =>
    (body.messages ?? [])
      .filter(({ role }) => role === 'system' || role === 'developer')
      .map(({ content }) => textOf(content))
      .join('\n'),
  readLastMessage: ({ body }) => textOf(body.messages?.at(-1)?.content),
  wantsStream: ({ body }) => body.stream === true,
  offersTools: ({ body }) => Boolean(body.tools?.length),

  checkKey: checkBearerKey,
  check: checkChatRequest,
  // Members of the error replace the defaults of the same name.
  errorBody: (error, status) => ({ error: { ...errorDefaults(status), ...error } }),

  writeStream(answer, request) {
    // Built once, so all chunks of an answer carry the same id and time. The request's time is in
    // milliseconds, the protocol's in seconds.
    const head = {
      id: `chatcmpl-${answer.id}`,
      object: 'chat.completion.chunk',
      created: Math.floor(request.time / 1000),
      model: request.body.model,
    };
    const chunk = (members: object) => `data: ${JSON.stringify({ ...head, ...members })}\n\n`;
    const choice = (delta: object, finishReason: string | null = null) => ({
      choices: [{ index: 0, delta, finish_reason: finishReason }],
    });
    const usage = answer.usage && { usage: toUsage(answer.usage) };
    // Usage of its own comes in a chunk without choices, and only if the request asked for it.
    // With usageWithFinish it rides on the last chunk instead, asked for or not, and this stays
    // empty so that it is not sent twice.
    const usageChunk =
      usage && !answer.usageWithFinish && asksForUsage(request)
        ? chunk({ choices: [], ...usage })
        : '';
    return {
      begin: () => chunk(choice({ role: 'assistant', content: '' })),
      piece: piece => chunk(choice(toDelta(piece))),
      end() {
        const last = { ...choice({}, answer.finishReason), ...(answer.usageWithFinish && usage) };
        // A finish reason of null drops the last chunk, unless it has to carry the usage; the
        // stream then goes from its last piece to [DONE].
        const isNeeded = answer.finishReason !== null || answer.usageWithFinish;
        return `${isNeeded ? chunk(last) : ''}${usageChunk}data: [DONE]\n\n`;
      },
      error: error => `data: ${JSON.stringify(openaiChat.errorBody(error, 500))}\n\n`,
    };
  },

  writeWhole: (answer, request) => ({
    id: `chatcmpl-${answer.id}`,
    object: 'chat.completion',
    created: Math.floor(request.time / 1000),
    model: request.body.model,
    choices: [{ index: 0, message: toMessage(answer), finish_reason: answer.finishReason }],
    ...(answer.usage && { usage: toUsage(answer.usage) }),
  }),
};

function toDelta(piece: ContentPiece): object {
  if ('text' in piece) return { content: piece.text };
  if ('thought' in piece) return { reasoning_content: piece.thought };
  // Absent members are left out, so a later fragment may consist of index and arguments alone, and
  // the client joins it to its call by the index.
  const { index, id, name, arguments: text } = piece.toolCall;
  const call = {
    ...(index !== undefined && { index }),
    ...(id !== undefined && { id, type: 'function' }),
    function: {
      ...(name !== undefined && { name }),
      ...(text !== undefined && { arguments: text }),
    },
  };
  return { tool_calls: [call] };
}

/**
 * Without text, content is null next to tool calls and an empty string otherwise. An empty id is
 * left out, since joinPieces writes one for calls that came without.
 */
function toMessage(answer: FinishedAnswer): object {
  const { text, thoughts, toolCalls } = joinPieces(answer.pieces);
  return {
    role: 'assistant',
    content: text || (toolCalls.length > 0 ? null : ''),
    ...(thoughts && { reasoning_content: thoughts }),
    ...(toolCalls.length > 0 && {
      tool_calls: toolCalls.map(({ id, name, arguments: callArguments }) => ({
        ...(id && { id }),
        type: 'function',
        function: { name, arguments: callArguments },
      })),
    }),
  };
}

/**
 * Cached and thought tokens are details of the two main figures and are not added to the total.
 * The test is for undefined, so a scripted 0 is still reported.
 */
function toUsage({ input, output, cached, thoughts }: ScriptedUsage): object {
  return {
    prompt_tokens: input,
    completion_tokens: output,
    total_tokens: input + output,
    ...(cached !== undefined && { prompt_tokens_details: { cached_tokens: cached } }),
    ...(thoughts !== undefined && { completion_tokens_details: { reasoning_tokens: thoughts } }),
  };
}

/** The official endpoint reports usage in a stream only to those who ask. */
function asksForUsage({ body }: ModelRequest): boolean {
  // The options come from the client and may be anything, so their shape is tested before the
  // member is read.
  const options = body['stream_options'];
  return (
    typeof options === 'object' &&
    options !== null &&
    'include_usage' in options &&
    options.include_usage === true
  );
}

/** Vectors that differ with the text. They come in reverse: `index` tells the order, not the place. */
function embed(body: ModelRequest['body']): object {
  // A single input and a list of inputs both end up as a flat list of strings.
  const texts = [body['input']].flat().map(String);
  const data = texts.map((text, index) => {
    // Length, first and last character code: ab gives 2, 97, 98. An empty text has no codes, and
    // the NaN that results is turned into 0.
    const vector = [text.length, text.charCodeAt(0) || 0, text.charCodeAt(text.length - 1) || 0];
    const embedding = body['encoding_format'] === 'base64' ? toBase64(vector) : vector;
    return { object: 'embedding', index, embedding };
  });
  // Counts all texts together and rounds once, so two texts of 3 characters make 2 tokens.
  const tokens = Math.ceil(texts.join('').length / 4);
  return {
    object: 'list',
    model: body.model,
    data: data.reverse(),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  };
}

function toBase64(vector: number[]): string {
  // Each number takes four bytes as a 32-bit float, so the three of a vector make 12 bytes and 16
  // characters.
  return Buffer.from(new Float32Array(vector).buffer).toString('base64');
}

function errorDefaults(status: number): object {
  // 429 is tested by itself; from 500 up the server is to blame, and any other status counts as a
  // bad request.
  const type =
    status === 429 ? 'rate_limit_error' : status >= 500 ? 'server_error' : 'invalid_request_error';
  return { type, param: null, code: null };
}
