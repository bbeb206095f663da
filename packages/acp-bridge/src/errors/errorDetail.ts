import { readMember, readText } from '@tarn-code/core/utils/json/members';

/** The most telling text of a failure, whatever was thrown. */
export function extractErrorMessage(error: unknown): string {
  const detail = extractJsonRpcErrorDetail(readMember(error, 'data'));
  return detail ?? readText(error, 'message') ?? String(error);
}

/** From the `data` of an agent's error. */
export function extractJsonRpcErrorDetail(data: unknown): string | undefined {
  // A data that contains itself would never end.
  let level = data;
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    if (typeof level === 'string') return level || undefined;
    const text = readText(level, 'details') || readText(level, 'message');
    if (text) return text;
    level = readMember(level, 'error');
  }
  return undefined;
}

const MAX_DEPTH = 8;
