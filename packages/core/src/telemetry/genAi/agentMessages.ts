/** What the user has asked, on the span of the whole prompt. */
import type { Span } from '@opentelemetry/api';
import { cutText } from '../../utils/text/formatters.ts';
import { type ContentCapture, writeJsonAttribute } from './genAiExchange.ts';

export function addAgentInputMessageAttributes(
  capture: ContentCapture,
  span: Span,
  prompt: string,
): void {
  if (prompt.trim() === '') return;
  const message = { role: 'user', parts: [{ type: 'text', content: prompt }] };
  writeJsonAttribute(capture, span, 'gen_ai.input.messages', [message]);
}

/** Unlike the message, a prompt that is too long is cut. */
export function addUserPromptAttributes(
  { isEnabled, maxLength }: ContentCapture,
  span: Span,
  prompt: string,
): void {
  if (!isEnabled || !prompt) return;
  const text = `[USER PROMPT]\n${prompt}`;
  span.setAttribute('new_context', cutText(text, maxLength));
  if (text.length <= maxLength) return;
  span.setAttributes({ new_context_truncated: true, new_context_original_length: text.length });
}
