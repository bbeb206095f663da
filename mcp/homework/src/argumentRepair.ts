import { isRecord } from '@tarn-code/mcp-shared/isRecord';

export interface WrapperRepair {
  unwrapped: boolean;
  /** What the wrapper was: "array", "object", "string" and so on. */
  rawType: string | null;
  /** How many fields were taken out of it. */
  promoted: number;
}

/** What a homework can't do without. */
export const REQUIRED_FIELDS = [
  'title',
  'content',
  'steps',
  'evaluation_criteria',
  'durationMinutes',
  'knowledge_points',
] as const;

/** Some models put the fields into a wrapper named `homeworks`. Takes them out, in the arguments themselves. */
export function unwrapHomeworksWrapper(args: unknown): WrapperRepair {
  if (!isRecord(args)) return { unwrapped: false, rawType: null, promoted: 0 };
  const { homeworks } = args;
  if (!isGiven(homeworks)) return { unwrapped: false, rawType: null, promoted: 0 };

  const rawType = Array.isArray(homeworks) ? 'array' : typeof homeworks;
  const inner = findInnerRecord(homeworks);
  if (!inner) return { unwrapped: false, rawType, promoted: 0 };

  const promoted = REQUIRED_FIELDS.filter(name => !isGiven(args[name]) && isGiven(inner[name]));
  for (const name of promoted) args[name] = inner[name];
  delete args['homeworks'];
  return { unwrapped: true, rawType, promoted: promoted.length };
}

export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function findInnerRecord(wrapper: unknown): Record<string, unknown> | undefined {
  const value = typeof wrapper === 'string' ? parse(wrapper) : wrapper;
  const inner = Array.isArray(value) ? value[0] : value;
  return isRecord(inner) ? inner : undefined;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
