/** What a model has answered is cleaned here before it is counted or shown. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export type CountRecord = Record<string, number>;

export function hasMeaningfulInsightValue(value: unknown): boolean {
  switch (typeof value) {
    case 'string':
      return value.trim() !== '';
    case 'number':
      return Number.isFinite(value) && value !== 0;
    case 'boolean':
      return value;
    case 'object':
      return value !== null && Object.values(value).some(hasMeaningfulInsightValue);
    default:
      return false;
  }
}

/** The entries with a real count. */
export function normalizeInsightCountRecord(value: unknown): CountRecord {
  if (!isRecord(value)) return {};
  const counts = Object.entries(value).filter(
    (entry): entry is [string, number] => Number.isFinite(entry[1]) && Number(entry[1]) > 0,
  );
  return Object.fromEntries(counts);
}

/** The label in its own spelling, however the model has written it. */
export function normalizeInsightEnum<Label extends string>(
  value: unknown,
  labels: readonly Label[],
  fallback: Label,
): Label {
  const text = typeof value === 'string' ? value.trim() : value;
  const label =
    typeof text === 'string' && labels.find(known => known.toLowerCase() === text.toLowerCase());
  if (label) return label;
  logger.debug(`Normalized unknown insight enum value "${String(text)}" to fallback "${fallback}"`);
  return fallback;
}

const logger = createDebugLogger('INSIGHTS');
