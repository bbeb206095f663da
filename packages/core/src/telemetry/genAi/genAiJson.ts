/** Contents go onto spans whole or not at all: half a JSON text is of no use to a collector. */
import { isRecord } from '../../utils/json/isRecord.ts';

export type JsonValue =
  null | string | boolean | number | JsonValue[] | { [key: string]: JsonValue };

/** Plain data that reads exactly as the value does, or nothing. */
export function jsonValue(value: unknown, path: readonly object[] = []): JsonValue | undefined {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  // JSON.stringify would write NaN and Infinity as null, which is a different value.
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  // The path holds only the objects above this one. An object inside itself is refused, while one
  // used twice side by side is fine.
  if (typeof value !== 'object' || path.includes(value)) return undefined;
  const inner = [...path, value];
  const { toJSON }: { toJSON?: unknown } = value;
  // This is how a Date becomes its ISO text. Passing `inner` stops a `toJSON` that returns its own
  // object from recursing forever.
  if (typeof toJSON === 'function') return jsonValue(toJSON.call(value), inner);
  if (Array.isArray(value)) {
    const items: JsonValue[] = [];
    for (const each of value) {
      const item = jsonValue(each, inner);
      // JSON.stringify would put null in this place, so the whole array is given up instead.
      if (item === undefined) return undefined;
      items.push(item);
    }
    return items;
  }
  const entries: Array<[string, JsonValue]> = [];
  for (const [key, each] of Object.entries(value)) {
    if (each === undefined) continue;
    const item = jsonValue(each, inner);
    if (item === undefined) return undefined;
    entries.push([key, item]);
  }
  return Object.fromEntries(entries);
}

export function stringifyGenAiJson(
  value: unknown,
  maxLength: number,
  isObjectRequired = false,
): string | undefined {
  const plain = jsonValue(value);
  if (plain === undefined || (isObjectRequired && !isRecord(plain))) return undefined;
  const text = JSON.stringify(plain);
  // Counts UTF-16 units of the finished text, with quotes and escapes, and the limit itself still
  // fits.
  return text.length <= maxLength ? text : undefined;
}
