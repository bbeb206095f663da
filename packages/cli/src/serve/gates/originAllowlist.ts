/** The origins whose pages may use the daemon from a browser. */
export interface AllowedOrigins {
  allowAny: boolean;
  origins: ReadonlySet<string>;
}

/**
 * The star is never parsed as a URL. Any other pattern that is malformed throws, even next to a
 * star, so there is no partial list.
 */
export function parseAllowOriginPatterns(patterns: readonly string[]): AllowedOrigins {
  const origins = new Set<string>();
  for (const pattern of patterns) if (pattern !== '*') origins.add(readOrigin(pattern));
  return { allowAny: patterns.includes('*'), origins };
}

function readOrigin(pattern: string): string {
  let url: URL;
  try {
    url = new URL(pattern);
  } catch {
    throw new InvalidAllowOriginPatternError(pattern, 'not a parseable URL');
  }
  const canonical = url.origin === 'null' ? `${url.protocol}//${url.host}` : url.origin;
  if (pattern === canonical) return canonical.toLowerCase();
  throw new InvalidAllowOriginPatternError(
    pattern,
    `expected the canonical origin ${JSON.stringify(canonical)} without trailing slash, path, userinfo, or query`,
  );
}

export class InvalidAllowOriginPatternError extends Error {
  override readonly name = 'InvalidAllowOriginPatternError';
  readonly pattern: string;

  constructor(pattern: string, reason: string) {
    super(
      `Invalid --allow-origin pattern ${JSON.stringify(pattern)}: ${reason}. Expected \`*\` or a URL origin of the form \`<scheme>://<host>[:<port>]\` (no trailing slash, no path, no userinfo, no query).`,
    );
    this.pattern = pattern;
  }
}

/** Also knows origins that come and go, such as that of a paired device's page. */
export class MutableOriginAllowlist {
  private readonly fixed: AllowedOrigins;
  /**
   * From a key to its origin in lower case. Adding under a known key replaces the origin; if two
   * keys hold the same one, it stays allowed until both are removed.
   */
  private readonly dynamic = new Map<string, string>();

  constructor(fixed: AllowedOrigins) {
    this.fixed = fixed;
  }

  get allowsAny(): boolean {
    return this.fixed.allowAny;
  }

  allows(origin: string): boolean {
    const name = origin.toLowerCase();
    return (
      this.allowsAny || this.fixed.origins.has(name) || [...this.dynamic.values()].includes(name)
    );
  }

  add(key: string, origin: string): void {
    this.dynamic.set(key, origin.toLowerCase());
  }

  remove(key: string): void {
    this.dynamic.delete(key);
  }
}
