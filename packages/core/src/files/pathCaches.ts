/** Remembers answers about paths. When full, the oldest answer goes first. */
export class PathCache<Answer> {
  private readonly answers = new Map<string, Answer>();

  remember(path: string, find: () => Answer): Answer {
    const known = this.answers.get(path);
    if (known !== undefined) return known;
    const answer = find();
    if (this.answers.size >= RESOLVED_PATH_CACHE_MAX) {
      const oldest = this.answers.keys().next();
      if (!oldest.done) this.answers.delete(oldest.value);
    }
    this.answers.set(path, answer);
    return answer;
  }

  clear(): void {
    this.answers.clear();
  }
}

/** Which paths are folders; shared by all sessions of the process. */
export const directoryKinds = new PathCache<boolean>();

export const RESOLVED_PATH_CACHE_MAX = 1_000;
