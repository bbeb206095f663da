export interface CachedResults {
  files: readonly string[];
  /** These are the results. Otherwise they hold them all, and have to be searched. */
  isExactMatch: boolean;
}

/** Keeps what was found in one list, so that a longer pattern is looked for in less. */
export class ResultCache {
  hits = 0;
  misses = 0;
  private readonly allFiles: readonly string[];
  private readonly results = new Map<string, readonly string[]>();

  constructor(allFiles: readonly string[]) {
    this.allFiles = allFiles;
  }

  get(pattern: string): CachedResults {
    const exact = this.results.get(pattern);
    if (exact) {
      this.hits++;
      return { files: exact, isExactMatch: true };
    }
    this.misses++;
    return { files: this.findBase(pattern), isExactMatch: false };
  }

  /** Only for complete results. */
  set(pattern: string, results: readonly string[]): void {
    this.results.set(pattern, results);
  }

  private findBase(pattern: string): readonly string[] {
    if (hasGlobSyntax(pattern)) return this.allFiles;
    let base = '';
    for (const known of this.results.keys()) {
      if (known.length > base.length && pattern.startsWith(known) && !hasGlobSyntax(known)) {
        base = known;
      }
    }
    return this.results.get(base) ?? this.allFiles;
  }
}

/** Brackets alone are none: folders are called `[id]` or `{{name}}`. */
export function hasGlobSyntax(pattern: string): boolean {
  return /[*?]|\{[^{},]*,[^{}]*\}/.test(pattern);
}
