/** How much a model thinks before it answers, in rising order. */
export const REASONING_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const;
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number];

/** Reads what people type, such as "Extra High" or "x-high". */
export function normalizeReasoningEffort(value: unknown): ReasoningEffort | undefined {
  if (typeof value !== 'string') return undefined;
  return SPELLINGS.get(value.toLowerCase().replace(/[\s_-]+/g, ''));
}

/** An unsupported tier goes up to the next one that the model accepts, or else to its highest. */
export function clampReasoningEffort(
  requested: ReasoningEffort,
  supported?: readonly ReasoningEffort[],
): ReasoningEffort {
  const accepted = supported?.length ? supported : REASONING_EFFORTS;
  const byRank = REASONING_EFFORTS.filter(effort => accepted.includes(effort));
  return byRank.find(effort => rank(effort) >= rank(requested)) ?? byRank.at(-1) ?? requested;
}

function rank(effort: ReasoningEffort): number {
  return REASONING_EFFORTS.indexOf(effort);
}

const SPELLINGS = new Map<string, ReasoningEffort>([
  ['low', 'low'],
  ['medium', 'medium'],
  ['med', 'medium'],
  ['high', 'high'],
  ['xhigh', 'xhigh'],
  ['extrahigh', 'xhigh'],
  ['max', 'max'],
  ['maximum', 'max'],
]);
