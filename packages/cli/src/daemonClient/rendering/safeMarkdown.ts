import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import type { UserQuestion } from '../previews/askUserQuestions.ts';

export interface MarkdownOptions {
  /** Longer texts are cut. */
  maxLength?: number;
}

/** A question of the agent with its answers. */
export function renderQuestion(
  { header, question, options }: Omit<UserQuestion, 'raw'>,
  limits?: MarkdownOptions,
): string {
  const show = (text: string) => escapeMarkdownText(text, limits);
  const answers = options.map(({ label, description }) =>
    description ? `- ${show(label)} - ${show(description)}` : `- ${show(label)}`,
  );
  return [...(header ? [`**${show(header)}**`, ''] : []), show(question), '', ...answers].join(
    '\n',
  );
}

/** A code span that nothing in the text can end. */
export function inlineCode(raw: string, limits?: MarkdownOptions): string {
  const value = capLength(sanitizeTerminalText(raw), limits);
  const longest = Math.max(0, ...(value.match(/`+/g) ?? []).map(run => run.length));
  const delimiter = '`'.repeat(longest + 1);
  const edge = /^[` ]|[` ]$/.test(value) ? ' ' : '';
  return delimiter + edge + value + edge + delimiter;
}

/** The text means nothing but itself. */
export function escapeMarkdownText(text: string, limits?: MarkdownOptions): string {
  return capLength(sanitizeTerminalText(text), limits)
    .replaceAll(/[\\`*_[\]<>|~&]/g, '\\$&')
    .replaceAll(/^(\s*)([-+#])/gm, '$1\\$2')
    .replaceAll(/^(\s*\d+)([.)])/gm, '$1\\$2');
}

function capLength(text: string, { maxLength = Number.POSITIVE_INFINITY }: MarkdownOptions = {}) {
  return text.length > maxLength ? `${text.slice(0, maxLength)}…` : text;
}
