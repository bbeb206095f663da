// Short one-line summaries that a model writes on the side.
import { cutText } from '../utils/text/formatters.ts';

/** Shortens the long texts in a value, so that a model can be asked about it. */
export function preTruncate(value: unknown, maxLength: number, depth = 0): unknown {
  if (typeof value === 'string') return value.slice(0, maxLength);
  if (typeof value !== 'object' || value === null || depth >= MAX_DEPTH) return value;
  const truncate = (member: unknown) => preTruncate(member, maxLength, depth + 1);
  if (Array.isArray(value)) return value.map(truncate);
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, truncate(member)]));
}

const MAX_DEPTH = 4;

/** The summary in an answer; an empty text when the model has none to give. */
export function cleanSummary(raw: string): string {
  const [firstLine = ''] = raw.split(/\r?\n/);
  const text = firstLine
    .trim()
    .replace(/^[-*•]\s+/, '')
    .trim()
    .replace(/^[*_]{1,3}/, '')
    .replace(/[*_]{1,3}$/, '')
    .trim()
    .replace(/^["'`“”‘’«»]+|["'`“”‘’«»]+$/g, '')
    .trim()
    .replace(/^(?:label|summary|result|output)\s*[:：]\s*/i, '')
    .trim();
  return REFUSAL.test(text) ? '' : cutText(text, MAX_SUMMARY_LENGTH).trim();
}

const MAX_SUMMARY_LENGTH = 100;
const REFUSAL = /^(?:I['’]m sorry|I am sorry|Sorry|I can['’]t|I cannot|I['’]m unable|As an AI)\b/i;
