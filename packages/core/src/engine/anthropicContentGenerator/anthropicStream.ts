/*
 * Reads a streamed answer event by event and gives a chunk for each piece that can already be
 * used. Text and thoughts go out at once, while signatures and call arguments are gathered per
 * block until the block closes. `StreamedMessage` holds that state for one answer, along with the
 * usage and stop reason, which go out only with the closing event. If that event never comes,
 * neither do they, nor the calls still open. Error events are thrown after `normalizeStreamError`
 * has had a look at them.
 */
import { getErrorStatus } from '../../utils/errors/errors.ts';
import type { Part } from '../content/contentTypes.ts';
import { setToolCallPreparations } from '../content/toolCallPreparations.ts';
import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';
import type { StreamGuard } from '../contentGenerator/streamGuards.ts';
import { readCallArguments } from '../openaiContentGenerator/toolCallArguments.ts';
import { redactProxyError } from '../transport/proxyRedaction.ts';
import { readServerSentEvents, type ServerSentEvent } from '../transport/sseReader.ts';
import { buildLlmChunk, type LlmChunkPieces, toHiddenThought } from './anthropicResponse.ts';
import type { AnthropicAnswer, AnthropicAnswerBlock, AnthropicUsage } from './anthropicTypes.ts';
import { buildAnthropicUsageMetadata, readAnthropicUsage } from './anthropicUsage.ts';

/** Gives the pieces of a streamed answer. Without the event that ends it, no finish reason comes. */
export async function* readAnthropicStream(
  response: Response,
  guard: StreamGuard,
): AsyncGenerator<GenerateContentResponse> {
  const answer = new StreamedMessage();
  // The cheap search spares parsing most events twice. It is not enough alone, as an answer's text
  // may contain the same word.
  const isLast = (event: ServerSentEvent) =>
    event.data.includes('message_stop') && parseEvent(event)?.type === 'message_stop';
  for await (const event of readServerSentEvents(response, guard, isLast)) {
    const chunk = answer.push(parseEvent(event));
    if (chunk) yield chunk;
  }
}

interface StreamEvent {
  type?: string;
  index?: number;
  message?: AnthropicAnswer;
  content_block?: AnthropicAnswerBlock;
  delta?: AnthropicAnswerBlock & { partial_json?: string; stop_reason?: string | null };
  usage?: AnthropicUsage;
  error?: unknown;
}

/** Nothing for what is no event, such as a sign of life. */
function parseEvent({ event, data }: ServerSentEvent): StreamEvent | undefined {
  try {
    const value: unknown = JSON.parse(data);
    // A type within the data overrides the name of the event, which only fills in where the data
    // has none.
    return typeof value === 'object' && value !== null ? { type: event, ...value } : undefined;
  } catch {
    return undefined;
  }
}

interface OpenBlock {
  start: AnthropicAnswerBlock;
  /** The signature of a thought, or the arguments of a call. */
  text: string;
}

class StreamedMessage {
  private head: Pick<LlmChunkPieces, 'responseId' | 'model'> = {};
  private usage: AnthropicUsage | undefined;
  private stopReason: string | null | undefined;
  /**
   * Blocks are kept by index, as a delta names its block only by that number.
   */
  private readonly blocks = new Map<number, OpenBlock>();

  push(event: StreamEvent | undefined): GenerateContentResponse | undefined {
    const { index = 0, delta = {} } = event ?? {};
    switch (event?.type) {
      case 'message_start':
        this.head = { responseId: event.message?.id, model: event.message?.model };
        this.addUsage(event.message?.usage);
        return undefined;
      case 'content_block_start':
        return this.begin(index, event.content_block ?? {});
      case 'content_block_delta':
        return this.extend(index, delta);
      case 'content_block_stop':
        return this.finish(index);
      case 'message_delta':
        // A later delta without a reason must not wipe out one that was given before.
        this.stopReason = delta.stop_reason ?? this.stopReason;
        this.addUsage(event.usage);
        return undefined;
      case 'message_stop':
        return this.end();
      case 'error':
        // The error is packed as JSON because isMislabelledRateLimit parses the message to find
        // its type and text.
        throw normalizeStreamError(
          new Error(JSON.stringify({ type: 'error', error: event.error })),
        );
      default:
        return undefined;
    }
  }

  /** Some endpoints send the first piece, or all, with the beginning of a block. */
  private begin(index: number, start: AnthropicAnswerBlock): GenerateContentResponse | undefined {
    this.blocks.set(index, { start, text: start.signature ?? '' });
    const { type, id, name } = start;
    // A call is announced as soon as its id and name are known, so that it can be shown while its
    // arguments still arrive. The call itself follows when the block closes.
    if (type !== 'tool_use' || !id || !name) return this.build(toTextPart(start));
    const response = buildLlmChunk(this.head);
    setToolCallPreparations(response, [{ callId: id, name }]);
    return response;
  }

  private extend(
    index: number,
    delta: AnthropicAnswerBlock & { partial_json?: string },
  ): GenerateContentResponse | undefined {
    const block = this.blocks.get(index);
    // Only signatures and argument fragments are gathered; text is passed on right away and not
    // stored. A delta for an unknown block loses its signature or fragment, but its text still
    // goes out.
    if (block) block.text += delta.signature ?? delta.partial_json ?? '';
    return this.build(toTextPart(delta));
  }

  private finish(index: number): GenerateContentResponse | undefined {
    const block = this.blocks.get(index);
    // Removed here, so that `end` does not give the same call a second time.
    this.blocks.delete(index);
    return block && this.build(toClosingPart(block));
  }

  private end(): GenerateContentResponse {
    // Some blocks may never have been closed by an event of their own. Their calls and signatures
    // are given now, in the order in which the blocks began.
    const calls = [...this.blocks.values()].flatMap(block => toClosingPart(block) ?? []);
    const usageMetadata = this.usage && buildAnthropicUsageMetadata(readAnthropicUsage(this.usage));
    return buildLlmChunk({
      ...this.head,
      parts: calls,
      stopReason: this.stopReason,
      usageMetadata,
    });
  }

  private build(part: Part | undefined): GenerateContentResponse | undefined {
    return part && buildLlmChunk({ ...this.head, parts: [part] });
  }

  /** Later figures are totals, not additions. Some endpoints send a nought for what they said before. */
  private addUsage(usage: AnthropicUsage | undefined): void {
    for (const name of USAGE_FIELDS) {
      const tokens = usage?.[name];
      if (typeof tokens !== 'number') continue;
      // With 1000 input tokens at the start and later 0 input and 20 output, the result is 1000
      // and 20. A nought is stored only where nothing was known before.
      this.usage = { ...this.usage, [name]: tokens || (this.usage?.[name] ?? 0) };
    }
  }
}

const USAGE_FIELDS = [
  'input_tokens',
  'output_tokens',
  'cache_read_input_tokens',
  'cache_creation_input_tokens',
] as const satisfies ReadonlyArray<keyof AnthropicUsage>;

function toTextPart({ text, thinking }: AnthropicAnswerBlock): Part | undefined {
  if (thinking) return { text: thinking, thought: true };
  return text ? { text } : undefined;
}

/** What can only be told when a block is whole. */
function toClosingPart({ start, text }: OpenBlock): Part | undefined {
  if (start.type === 'thinking') {
    // The text was already streamed, so the closing part adds only the signature. It is empty to
    // keep the thought from appearing twice.
    return text ? { text: '', thought: true, thoughtSignature: text } : undefined;
  }
  if (start.type === 'redacted_thinking') return toHiddenThought(start)[0];
  if (start.type !== 'tool_use') return undefined;
  const { id, name, input } = start;
  // Arguments that came whole with the beginning count only if no fragments followed. An empty
  // object there is the usual placeholder and is not used.
  const given = typeof input === 'object' && input !== null && Object.keys(input).length > 0;
  const json = text.trim() === '' && given ? JSON.stringify(input) : text;
  return { functionCall: { id, name, ...readCallArguments(json) } };
}

/** One gateway reports a rate limit as an error of another kind; with its status it is waited for. */
export function normalizeStreamError(error: unknown): unknown {
  // This runs first, so that the message copied into the new error below is already the redacted
  // one.
  const redacted = redactProxyError(error);
  // An error that has a status is left alone, since its status already tells how to treat it.
  if (!(redacted instanceof Error) || getErrorStatus(redacted) !== undefined) return redacted;
  if (!isMislabelledRateLimit(redacted.message)) return redacted;
  return Object.assign(new Error(redacted.message, { cause: redacted }), { status: 429 });
}

function isMislabelledRateLimit(message: string): boolean {
  try {
    // A message that is not JSON, or has no error or text in it, throws here and simply counts as
    // no rate limit.
    const { type, message: text } = JSON.parse(message).error;
    return type === 'api_error' && MISLABELLED_RATE_LIMIT.test(text.trim());
  } catch {
    return false;
  }
}

/**
 * Anchored at both ends, so a longer message that merely quotes this sentence does not match. Case
 * and the final full stop do not matter.
 */
const MISLABELLED_RATE_LIMIT = /^streaming error: 404: rate limit exceeded on anthropic api\.?$/i;
