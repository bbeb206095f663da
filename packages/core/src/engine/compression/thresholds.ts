/** The token levels of a context window. */
export interface CompactionThresholds {
  warn: number;
  /** Compaction starts here. */
  auto: number;
  /** Beyond it a prompt is not sent. */
  hard: number;
  /** The window without the room for the summary. */
  effectiveWindow: number;
}

// Small on purpose: with larger reserves, windows of some 20,000 tokens would be compacted every turn.
const SUMMARY_RESERVE_TOKENS = 2_000;
const AUTO_BUFFER_TOKENS = 1_000;
const WARN_BUFFER_TOKENS = 12_000;
const HARD_BUFFER_TOKENS = 500;
const DEFAULT_FRACTION = 0.8;

export function computeThresholds(window: number, fraction?: number): CompactionThresholds {
  const given = Number.isFinite(fraction) ? Number(fraction) : DEFAULT_FRACTION;
  const proportional = Math.min(1, Math.max(0, given)) * window;
  const effectiveWindow = Math.max(0, window - SUMMARY_RESERVE_TOKENS);
  const ceiling = effectiveWindow - AUTO_BUFFER_TOKENS;
  const auto = ceiling > 0 ? Math.min(proportional, ceiling) : proportional;
  return {
    warn: Math.max(0, auto - WARN_BUFFER_TOKENS),
    auto,
    hard: Math.min(
      window,
      Math.max(effectiveWindow - HARD_BUFFER_TOKENS, auto + HARD_BUFFER_TOKENS),
    ),
    effectiveWindow,
  };
}
