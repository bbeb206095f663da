/** What was asked and answered, on the span of the whole prompt, and what tools were given and gave. */
import type { Span } from '@opentelemetry/api';
import type { ConversationEvent } from '../../engine/conversation/conversation.ts';
import {
  type CompletedToolCall,
  findHandedInValue,
} from '../../engine/scheduler/toolCallRecords.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { ContentCapture } from './contentCapture.ts';
import { writeJsonAttribute } from './genAiExchange.ts';

/**
 * A prompt of nothing but white space writes no attribute. Trimming serves only this test: the
 * message holds the prompt with its spaces and line breaks.
 */
export function addAgentInputMessageAttributes(
  capture: ContentCapture,
  span: Span,
  prompt: string,
): void {
  if (prompt.trim() === '') return;
  const message = { role: 'user', parts: [{ type: 'text', content: prompt }] };
  // The attribute is a list of messages, so even a single one is wrapped in an array.
  writeJsonAttribute(capture, span, 'gen_ai.input.messages', [message]);
}

/** Unlike the message, a prompt that is too long is cut. */
export function addUserPromptAttributes(
  { isEnabled, maxLength }: ContentCapture,
  span: Span,
  prompt: string,
): void {
  // Only an empty prompt is skipped here; one of spaces alone is still written, unlike in the
  // message.
  if (!isEnabled || !prompt) return;
  const text = `[USER PROMPT]\n${prompt}`;
  span.setAttribute('new_context', cutText(text, maxLength));
  // The label counts towards the limit. With maxLength 20, a prompt of 10 characters makes a text
  // of 24, so it is marked as cut with an original length of 24. A text of exactly 20 is not
  // marked.
  if (text.length <= maxLength) return;
  span.setAttributes({ new_context_truncated: true, new_context_original_length: text.length });
}

export function addAgentOutputMessageAttributes(
  capture: ContentCapture,
  span: Span,
  answer: string,
  finishReason: string | undefined,
): void {
  const finish_reason = normalizeAgentFinishReason(finishReason);
  // An answer is written only together with a known reason, so a blank answer or an unspecified
  // reason leaves the span without output messages.
  if (answer.trim() === '' || finish_reason === undefined) return;
  const parts = [{ type: 'text', content: answer }];
  const message = { role: 'assistant', parts, finish_reason };
  writeJsonAttribute(capture, span, 'gen_ai.output.messages', [message]);
}

/** Providers have many names for the same few reasons. Unknown ones stay as they are. */
export function normalizeAgentFinishReason(reason = ''): string | undefined {
  // Lower case first, because the tables below have lower case keys: ' MAX_TOKENS ' becomes
  // 'max_tokens' and then 'length', 'SAFETY' becomes 'content_filter', and 'stop' is in neither
  // table and stays.
  const name = reason.trim().toLowerCase();
  if (name === '' || name === 'finish_reason_unspecified') return undefined;
  return CONTENT_FILTERS.has(name) ? 'content_filter' : (FINISH_REASONS.get(name) ?? name);
}

const FINISH_REASONS: ReadonlyMap<string, string> = new Map([
  ['max_tokens', 'length'],
  ['tool_calls', 'tool_call'],
  ['function_call', 'tool_call'],
]);

const CONTENT_FILTERS: ReadonlySet<string> = new Set([
  'safety',
  'recitation',
  'language',
  'blocklist',
  'prohibited_content',
  'spii',
  'image_safety',
  'image_prohibited_content',
  'image_recitation',
  'image_other',
]);

/** Keeps the last answer of a prompt: what the model says between its tool calls is none. */
export class AgentOutputMessageCapture {
  private readonly capture: ContentCapture;
  /**
   * Text of the response now streaming. It becomes the answer only at turn_end.
   */
  private pieces: string[] = [];
  private answer = '';
  private finishReason = 'stop';

  constructor(capture: ContentCapture) {
    this.capture = capture;
  }

  /**
   * Events must come in the order in which they happened. A request, a fallback to another model
   * or a fresh retry throws away the pieces so far, while a retry that continues keeps them, so
   * that both halves are joined. If a turn ends for any reason but 'answered', the answer is
   * emptied; a later turn that is answered sets it again.
   */
  observe(event: ConversationEvent): void {
    // While capture is off no text is gathered, and writeToSpan then finds an empty answer and
    // writes nothing.
    if (!this.capture.isEnabled) return;
    if (event.type === 'request' || event.type === 'model_fallback') this.beginResponse();
    else if (event.type === 'retry' && !event.isContinuation) this.beginResponse();
    else if (event.type === 'content') this.pieces.push(event.value);
    else if (event.type === 'turn_end') this.commitResponse(event.reason !== 'answered');
    else if (event.type === 'calls_finished') this.takeSubmission(event.calls);
  }

  /**
   * To be called after the last event, as it writes whatever answer stands at that moment. It
   * resets nothing.
   */
  writeToSpan(span: Span): void {
    addAgentOutputMessageAttributes(this.capture, span, this.answer, this.finishReason);
  }

  /**
   * Clears the pieces but not the answer, which stands until the next turn_end replaces it.
   */
  private beginResponse(): void {
    this.pieces = [];
  }

  private commitResponse(isUnfinished: boolean): void {
    // Also wipes an answer from an earlier turn, or text said before a tool call would leave the
    // older answer in place.
    this.answer = isUnfinished ? '' : this.pieces.join('');
    this.finishReason = 'stop';
    this.pieces = [];
  }

  /** Whoever has asked for a value gets it by a call. */
  private takeSubmission(calls: readonly CompletedToolCall[]): void {
    // Without a handed-in value the answer stays as the turn left it. With one, the value replaces
    // it as JSON, until a later turn_end overwrites it in turn.
    const value = findHandedInValue(calls);
    if (!value) return;
    this.answer = JSON.stringify(value);
    // Already the normalized name, which normalizeAgentFinishReason passes on unchanged.
    this.finishReason = 'tool_call';
  }
}

/**
 * There is no test for emptiness as with the messages: a call with no arguments still hands {} to
 * writeJsonAttribute.
 */
export function addToolArgumentsAttributes(
  capture: ContentCapture,
  span: Span,
  args: Record<string, unknown>,
): void {
  writeJsonAttribute(capture, span, 'gen_ai.tool.call.arguments', args);
}

/**
 * The result may be of any type and is handed on as it is, under the same capture settings as the
 * arguments.
 */
export function addToolCallResultAttributes(
  capture: ContentCapture,
  span: Span,
  result: unknown,
): void {
  writeJsonAttribute(capture, span, 'gen_ai.tool.call.result', result);
}
