/** How large values are as JSON, without writing it. Each count stops at its limit. */
import {
  JSON_STRING_DELIMITER_BYTES,
  jsonStringPayloadByteLength,
} from '@tarn-code/core/utils/json/jsonByteBudget';

/** Exact, quotation marks included. Gives `limit + 1` for all that is larger. */
export function estimateJsonStringBytes(text: string, limit: number): number {
  // Escaping only adds to this.
  const plainBytes = Buffer.byteLength(text) + JSON_STRING_DELIMITER_BYTES;
  if (plainBytes > limit) return limit + 1;
  if (!NEEDS_COUNTING.test(text)) return plainBytes;
  const bytes = jsonStringPayloadByteLength(text, limit) + JSON_STRING_DELIMITER_BYTES;
  return Math.min(bytes, limit + 1);
}

// Quotation marks, backslashes, control characters and halves of pairs.
const NEEDS_COUNTING = /["\\\u0000-\u001f\ud800-\udfff]/;

/** Never less than what the parameters of a request take. A part that occurs twice is too large. */
export function estimateAcpHandlerBytes(value: unknown, limit: number): number {
  const bytes = countBytes(value, limit, {
    measureText: text => Buffer.byteLength(text) + 2,
    mayRepeat: false,
  });
  return Math.max(1, bytes);
}

/** For what this process sends. */
export function estimateSerializedBytes(value: unknown, limit: number): number {
  return countBytes(value, limit, { measureText: estimateJsonStringBytes, mayRepeat: true });
}

interface Measure {
  measureText: (text: string, limit: number) => number;
  /** Whether one object may stand in several places. A circle is always too large. */
  mayRepeat: boolean;
}

function countBytes(root: unknown, limit: number, { measureText, mayRepeat }: Measure): number {
  const open = new Set<unknown>();
  // A container is closed when its members, which lie above it, have been counted.
  const stack: Array<{ value: unknown; isClosing?: boolean }> = [{ value: root }];
  let total = 0;
  for (let item = stack.pop(); item; item = stack.pop()) {
    const { value, isClosing } = item;
    if (isClosing) {
      open.delete(value);
      continue;
    }
    if (typeof value === 'object' && value !== null) {
      if (open.has(value)) return limit + 1;
      open.add(value);
      if (mayRepeat) stack.push({ value, isClosing: true });
      const members: unknown[] = Array.isArray(value) ? value : Object.values(value);
      total += 2 + Math.max(0, members.length - 1);
      if (total + members.length > limit) return limit + 1;
      for (const member of members) stack.push({ value: member });
      if (!Array.isArray(value)) {
        for (const name of Object.keys(value)) total += measureText(name, limit) + 1;
      }
    } else if (typeof value === 'string') total += measureText(value, limit);
    else total += SCALAR_BYTES[typeof value] ?? 4;
    if (total > limit) return limit + 1;
  }
  return total;
}

const SCALAR_BYTES: Partial<Record<string, number>> = { number: 24, boolean: 5 };
