export interface HookContextUsage {
  /** Above 1 when the input exceeds the window. */
  context_usage: number;
  context_limit: number;
  input_tokens: number;
}

/** How full the last request has made the model's context window; nothing while that is not known. */
export function buildContextUsage(
  windowSize: number | undefined,
  inputTokens: number | undefined,
): HookContextUsage | undefined {
  if (!isPositive(windowSize) || !isPositive(inputTokens)) return undefined;
  return {
    context_usage: inputTokens / windowSize,
    context_limit: windowSize,
    input_tokens: inputTokens,
  };
}

function isPositive(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}
