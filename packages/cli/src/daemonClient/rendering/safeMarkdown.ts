import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import type { UserQuestion } from '../previews/askUserQuestions.ts';

export interface MarkdownOptions {
  /** In characters. What is longer is cut. */
  maxLength?: number;
}

/** What the agent wants to know, with its answers as a list. */
export function renderQuestion(
  { header, question, options }: Omit<UserQuestion, 'raw'>,
  limits: MarkdownOptions = {},
): string {
  const quote = (text: string) => escapeMarkdownText(text, limits);
  const answers = options.map(
    ({ label, description }) => `- ${quote(label)}${description ? ` - ${quote(description)}` : ''}`,
  );
  return `${header ? `**${quote(header)}**\n\n` : ''}${quote(question)}\n\n${answers.join('\n')}`;
}

/** Nothing in the text can end the span: its marks are longer than any within. */
export function inlineCode(raw: string, limits: MarkdownOptions = {}): string {
  const value = capLength(sanitizeTerminalText(raw), limits);
  const runs = value.match(/`+/g) ?? [];
  const delimiter = '`'.repeat(Math.max(0, ...runs.map(run => run.length)) + 1);
  // One blank on each side belongs to the marks.
  const edge = /^[` ]|[` ]$/.test(value) ? ' ' : '';
  return `${delimiter}${edge}${value}${edge}${delimiter}`;
}

/** Words of others stay words, also where they look like a link or a heading. */
function escapeMarkdownText(text: string, limits: MarkdownOptions): string {
  return capLength(sanitizeTerminalText(text), limits)
    .replace(/[\\`*[\]<>~|]|(?<!\w)_|_(?!\w)/g, '\\$&')
    .replace(/^([^\S\r\n]*)([#+-]|\d+(?=[.)]))/gm, (_all, space: string, mark: string) =>
      /\d/.test(mark) ? `${space}${mark}\\` : `${space}\\${mark}`,
    );
}

function capLength(text: string, { maxLength = MAX_LENGTH }: MarkdownOptions): string {
  return text.length > maxLength ? `${text.slice(0, maxLength)}…` : text;
}

const MAX_LENGTH = 4_000;
