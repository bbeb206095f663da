import { jsonrepair } from 'jsonrepair';
import { warn } from '../warnings.ts';

/** Parses JSON, mending near-JSON text. Never fails: what can't be read gives the fallback. */
export function safeJsonParse(text: unknown, fallback: unknown = {}): unknown {
  if (typeof text !== 'string' || text === '') return fallback;
  try {
    return JSON.parse(text);
  } catch (parseError) {
    try {
      return JSON.parse(jsonrepair(text));
    } catch (repairError) {
      warn(
        'JSON',
        `Neither parsing nor repair could read this text (${String(parseError)}; ${String(repairError)}): ${text}`,
      );
      return fallback;
    }
  }
}
