import type { UsageMetadata } from '../contentGenerator/contentGenerator.ts';

export interface TokenCounts {
  /** Tokens of the last prompt. */
  promptTokenCount: number;
  promptTokenCountIsEstimated: boolean;
  outputTokenCount: number;
  /** How many entries of the history these figures cover, answer included. */
  historyLength: number;
}

interface RetainedTokenCounts extends TokenCounts {
  cachedContentTokenCount: number;
}

export const MAX_RETAINED_ROUTE_COUNTS = 16;

/**
 * What the providers counted for the last request. Each model counts differently, so the figures
 * belong to a route, and those of other routes are kept for the way back.
 */
export class RouteTokenCounts {
  private readonly readCachedTokenCount: () => number;
  private counts: TokenCounts = { ...NOTHING_COUNTED };
  private routeKey: string | undefined;
  private readonly retained = new Map<string, RetainedTokenCounts>();

  constructor(readCachedTokenCount: () => number) {
    this.readCachedTokenCount = readCachedTokenCount;
  }

  read(routeKey: string): Readonly<TokenCounts> {
    if (routeKey !== this.routeKey) {
      // Taken out first, or keeping the current figures could push out the very ones asked for.
      const kept = this.retained.get(routeKey);
      this.retained.delete(routeKey);
      this.retainCurrent();
      this.routeKey = routeKey;
      this.counts = kept ?? { ...NOTHING_COUNTED };
    }
    return this.counts;
  }

  update(routeKey: string, counts: Partial<TokenCounts>): void {
    this.counts = { ...this.read(routeKey), ...counts };
  }

  retainCurrent(): void {
    const { routeKey, counts } = this;
    if (routeKey === undefined) return;
    if (counts.promptTokenCount === 0 && counts.outputTokenCount === 0) return;
    const [oldest] = this.retained.keys();
    if (this.retained.size >= MAX_RETAINED_ROUTE_COUNTS && oldest !== undefined) {
      this.retained.delete(oldest);
    }
    const cachedContentTokenCount = this.readCachedTokenCount();
    this.retained.set(routeKey, { ...counts, cachedContentTokenCount });
  }

  /** Figures from a transcript, which supersede whatever is known of the route. */
  seed(routeKey: string, counts: TokenCounts): void {
    this.retained.delete(routeKey);
    this.routeKey = routeKey;
    this.counts = {
      ...counts,
      promptTokenCount: toCount(counts.promptTokenCount),
      outputTokenCount: toCount(counts.outputTokenCount),
    };
  }

  /** For a history that was cut: figures that cover more of it speak of what is gone. */
  forgetBeyond(historyLength: number): void {
    if (this.counts.historyLength > historyLength) this.counts = { ...NOTHING_COUNTED };
    for (const [key, counts] of this.retained) {
      if (counts.historyLength > historyLength) this.retained.delete(key);
    }
  }

  /** For a history that was replaced by another one: what other models counted says nothing of it. */
  forgetOtherRoutes(): void {
    this.retained.clear();
  }
}

/** Everything that the model wrote, thoughts included: the next prompt holds it again. */
export function getOutputTokenCount(usage: UsageMetadata): number {
  const { promptTokenCount = 0, totalTokenCount } = usage;
  if (totalTokenCount !== undefined) return Math.max(0, totalTokenCount - promptTokenCount);
  return (usage.candidatesTokenCount ?? 0) + (usage.thoughtsTokenCount ?? 0);
}

const NOTHING_COUNTED: Readonly<TokenCounts> = {
  promptTokenCount: 0,
  promptTokenCountIsEstimated: false,
  outputTokenCount: 0,
  historyLength: 0,
};

function toCount(value: number): number {
  return Number.isFinite(value) ? Math.max(0, value) : 0;
}
