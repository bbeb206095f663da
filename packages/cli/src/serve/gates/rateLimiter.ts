/*
 * Counts requests per tier and key in fixed time windows and answers 429 once a window is over its
 * maximum. The middleware asks resolveTier whether a request counts at all, reads its key and lets
 * count decide; refusals go through the sampled logger, which also works on its own. The windows
 * lie in one map that the middleware shares with direct callers of count, until dispose empties
 * it.
 */
import type { RequestHandler } from 'express';
import { createKeyExtractor, type RateLimitTier, resolveTier } from './rateLimitTiers.ts';

export interface TierLimit {
  windowMs: number;
  max: number;
}

export interface RateLimiterOptions {
  tiers: Readonly<Record<RateLimitTier, TierLimit>>;
  hostname: string;
  workspaceQualifiedAcpEnabled: boolean;
  onLimitReached: (tier: RateLimitTier, key: string, suppressed: number) => void;
  onError: (error: unknown, path: string) => void;
}

/**
 * Slows clients down that run wild. It stops accidents and no attackers: who wants to can take another name
 * for each request.
 */
export function createRateLimiter(options: RateLimiterOptions) {
  const { tiers, workspaceQualifiedAcpEnabled, onError } = options;
  const readKey = createKeyExtractor(options.hostname);
  const refusals = createSampledLogger(options.onLimitReached);
  const windows = new Map<string, { startedAt: number; count: number }>();
  let isDisposed = false;

  const middleware: RequestHandler = (request, response, next) => {
    let retryAfterMs = 0;
    try {
      const { method, path } = request;
      const tier = isDisposed ? undefined : resolveTier(method, path, workspaceQualifiedAcpEnabled);
      if (tier) {
        const key = readKey(request);
        retryAfterMs = count(tier, key);
        if (retryAfterMs > 0) refusals.log(tier, key);
      }
    } catch (error) {
      onError(error, request.path);
    }
    // Outside of the try, so that an error of a later handler isn't taken for one of the limiter.
    // If resolveTier or count has thrown, the wait is still 0 and the request passes.
    if (retryAfterMs === 0) return next();
    // Rounded up: 200 ms that are left become 1 s, not 0.
    const seconds = Math.ceil(retryAfterMs / 1_000);
    response.set('Retry-After', String(seconds));
    const error = `Too many requests. Try again in ${seconds} s.`;
    response.status(429).json({ error, code: 'rate_limited' });
  };

  /** How long the caller has to wait; 0 lets it through. */
  function count(tier: RateLimitTier, key: string): number {
    const { windowMs, max } = tiers[tier];
    const now = performance.now();
    let name = `${tier}:${key}`;
    if (!windows.has(name) && windows.size >= MAX_KEYS) {
      forgetPast(now);
      // While the map stays full, newcomers of a tier share one window. Memory stays bounded, and
      // known keys keep their own count.
      if (windows.size >= MAX_KEYS) name = `${tier}:*`;
    }
    const known = windows.get(name);
    const current = known && now - known.startedAt < windowMs ? known : undefined;
    if (current) {
      current.count++;
      // With a max of 5, the sixth request gets the rest of the window, which is above 0 here.
      // Refused requests count too, but don't move the start.
      return current.count > max ? windowMs - (now - current.startedAt) : 0;
    }
    // Set anew, it is the youngest.
    windows.delete(name);
    windows.set(name, { startedAt: now, count: 1 });
    return 0;
  }

  function forgetPast(now: number): void {
    const longest = Math.max(...Object.values(tiers).map(({ windowMs }) => windowMs));
    for (const [name, { startedAt }] of windows) {
      // The map runs from the oldest to the youngest, so the first entry that is too young ends
      // the search. The longest window is the measure because all tiers share the map.
      if (now - startedAt < longest) return;
      windows.delete(name);
    }
  }

  return {
    middleware,
    count,
    /** The daemon is ending, and refuses by itself. */
    dispose() {
      isDisposed = true;
      windows.clear();
      refusals.clear();
    },
  };
}

/** Tells the first of many, and then each hundredth: a flood must not fill the log. */
export function createSampledLogger<Kind extends string>(
  onLog: (kind: Kind, key: string, suppressed: number) => void,
) {
  const entries = new Map<string, { count: number; suppressed: number }>();
  return {
    log(kind: Kind, key: string) {
      const name = `${kind}:${key}`;
      const entry = entries.get(name) ?? { count: 0, suppressed: 0 };
      // Starting over when full loses the numbers held back so far, but bounds the memory.
      if (entries.size >= MAX_KEYS && !entries.has(name)) entries.clear();
      entries.set(name, entry);
      entry.count++;
      if (entry.count === 1 || entry.count % SAMPLING_INTERVAL === 0) {
        onLog(kind, key, entry.suppressed);
        entry.suppressed = 0;
      } else entry.suppressed++;
    },
    clear: () => entries.clear(),
  };
}

const MAX_KEYS = 10_000;
const SAMPLING_INTERVAL = 100;
