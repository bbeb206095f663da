/*
 * Speaks the Anthropic messages protocol: it claims requests, reads them, and writes a finished
 * answer as an event stream or as one body. The stream's parts share the block state in
 * writeBlocks, so begin, the pieces in order and then end have to be called in that sequence. The
 * whole form joins the pieces first and puts thoughts before text before calls, whatever their
 * order in the script. Both forms translate finish reasons and usage with the same helpers.
 */
import { joinPieces } from './answer.ts';
import { checkMessagesKey, checkMessagesRequest } from './anthropicChecks.ts';
import { textOf } from './messageTexts.ts';
import type { ContentPiece, Protocol, StreamWriter } from './protocol.ts';
import type { ScriptedUsage } from './scriptTypes.ts';
import { signInPlace } from './signThought.ts';

/** Anthropic messages, and the model list for clients that name the protocol's version. */
export const anthropicMessages: Protocol = {
  // The path of a model list does not tell the protocols apart, so there the version header
  // decides.
  owns: ({ path, headers }) =>
    path.endsWith('/messages') || headers['anthropic-version'] !== undefined,
  asksModel: ({ method, path }) => method === 'POST' && path.endsWith('/messages'),
  answerWithoutModel({ method, path }, models) {
    if (method !== 'GET' || !path.endsWith('/models')) return undefined;
    return {
      data: models.map(id => ({ id, type: 'model', display_name: id })),
      first_id: models[0],
      last_id: models.at(-1),
      has_more: false,
    };
  },

  readSystem: ({ body }) => textOf(body['system']),
  readLastMessage: ({ body }) => textOf(body.messages?.at(-1)?.content),
  wantsStream: ({ body }) => body.stream === true,
  offersTools: ({ body }) => Boolean(body.tools?.length),

  checkKey: checkMessagesKey,
  check: checkMessagesRequest,
  // The error is spread last, so a type of its own replaces the one derived from the status. A
  // status without an entry, such as 500, becomes api_error.
  errorBody: (error, status) => ({
    type: 'error',
    error: { type: ERROR_TYPES[status] ?? 'api_error', ...error },
  }),

  writeStream(answer, request) {
    // The start event needs figures even when the answer has no usage, hence the zeros.
    const { input = 0, output = 0 } = answer.usage ?? {};
    const blocks = writeBlocks();
    return {
      begin() {
        // Output is set to 1 at the start, after the spread so that it wins; the real count
        // follows in message_delta.
        const message = {
          id: `msg_${answer.id}`,
          type: 'message',
          role: 'assistant',
          model: request.body.model,
          content: [],
          stop_reason: null,
          stop_sequence: null,
          usage: toUsage({ ...answer.usage, input, output: 1 }),
        };
        return event('message_start', { message }) + event('ping', {});
      },
      piece: blocks.piece,
      // The open block must be closed before the message events, or its signature and stop event
      // would be lost.
      end: () =>
        blocks.end() +
        event('message_delta', {
          delta: { stop_reason: toStopReason(answer.finishReason), stop_sequence: null },
          ...(answer.usage && { usage: { output_tokens: output } }),
        }) +
        event('message_stop', {}),
      error: error => event('error', anthropicMessages.errorBody(error, 500)),
    };
  },

  writeWhole(answer, request) {
    // Joined thoughts form the first block, which is why they are signed for place 0. Joined
    // arguments must be valid JSON, as they are parsed here, while the stream passes them on as
    // text.
    const { text, thoughts, toolCalls } = joinPieces(answer.pieces);
    return {
      id: `msg_${answer.id}`,
      type: 'message',
      role: 'assistant',
      model: request.body.model,
      content: [
        ...(thoughts
          ? [{ type: 'thinking', thinking: thoughts, signature: signInPlace(thoughts, 0) }]
          : []),
        ...(text ? [{ type: 'text', text }] : []),
        ...toolCalls.map(({ id, name, arguments: input }) => ({
          type: 'tool_use',
          id,
          name,
          input: JSON.parse(input || '{}'),
        })),
      ],
      stop_reason: toStopReason(answer.finishReason),
      stop_sequence: null,
      ...(answer.usage && { usage: toUsage(answer.usage) }),
    };
  },
};

/** Every run of pieces of one kind is a block; a block is closed before the next one opens. */
function writeBlocks(): Pick<StreamWriter, 'piece' | 'end'> {
  // Starts below zero because enter raises it before it opens a block; the first block gets 0.
  let index = -1;
  // Names the kind of the open block, and for calls which one. A piece with the same key continues
  // the block.
  let openKey: string | undefined;
  let thought = '';

  const close = () => {
    // Nothing is open before the first piece, so an answer without pieces ends with no block
    // event.
    if (openKey === undefined) return '';
    // The signature covers the whole thought, so it can be written when the block closes and not
    // sooner.
    const signature =
      openKey === 'thinking'
        ? delta({ type: 'signature_delta', signature: signInPlace(thought, index) })
        : '';
    openKey = undefined;
    thought = '';
    return signature + event('content_block_stop', { index });
  };
  const enter = (key: string, block: object) => {
    if (key === openKey) return '';
    // Closing comes before the index goes up, since the closing events still carry the old block's
    // index.
    const closing = close();
    openKey = key;
    index++;
    return closing + event('content_block_start', { index, content_block: block });
  };
  const delta = (members: object) => event('content_block_delta', { index, delta: members });

  return {
    piece(piece: ContentPiece) {
      if ('text' in piece) {
        const opening = enter('text', { type: 'text', text: '' });
        return opening + delta({ type: 'text_delta', text: piece.text });
      }
      if ('thought' in piece && piece.isHidden) {
        // The place is that of the block about to open. It is part of the key too, so two hidden
        // thoughts in a row get a block each.
        const data = signInPlace(HIDDEN, index + 1);
        return enter(`hidden ${index + 1}`, { type: 'redacted_thinking', data });
      }
      if ('thought' in piece) {
        const opening = enter('thinking', { type: 'thinking', thinking: '', signature: '' });
        thought += piece.thought;
        return opening + delta({ type: 'thinking_delta', thinking: piece.thought });
      }
      const { id, name, arguments: text, index: place } = piece.toolCall;
      const block = { type: 'tool_use', id, name, input: {} };
      // Later fragments may lack an id, so the index is preferred as the key and keeps them in one
      // block. Empty arguments open the block but write no delta.
      const opening = enter(`call ${place ?? id}`, block);
      return opening + (text ? delta({ type: 'input_json_delta', partial_json: text }) : '');
    },
    end: close,
  };
}

/** Stands for what nobody but the provider can read. */
const HIDDEN = 'hidden';

/**
 * The blank line at the end closes the event for the reader of the stream.
 */
function event(type: string, members: object): string {
  return `event: ${type}\ndata: ${JSON.stringify({ type, ...members })}\n\n`;
}

/**
 * Null stays null, and a reason missing from the table is passed on as it is.
 */
function toStopReason(finishReason: string | null): string | null {
  return finishReason && (STOP_REASONS[finishReason] ?? finishReason);
}

const STOP_REASONS: Record<string, string> = {
  stop: 'end_turn',
  tool_calls: 'tool_use',
  length: 'max_tokens',
  content_filter: 'refusal',
};

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

/**
 * Cached tokens are part of the scripted input but are listed apart here: input 100 with 80 cached
 * gives 20 and 80.
 */
function toUsage({ input, output, cached = 0 }: ScriptedUsage): object {
  return {
    input_tokens: input - cached,
    cache_creation_input_tokens: 0,
    cache_read_input_tokens: cached,
    output_tokens: output,
  };
}
