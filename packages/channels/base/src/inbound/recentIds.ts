/** Platforms tell some messages twice, most of all after a lost connection. */
export class RecentIds {
  /** By when each was seen, the oldest first. */
  private readonly seen = new Map<string, number>();

  isDuplicate(id: string, now = Date.now()): boolean {
    for (const [old, seenAt] of this.seen) {
      if (now - seenAt <= SEEN_MS) break;
      this.seen.delete(old);
    }
    if (this.seen.has(id)) return true;
    this.seen.set(id, now);
    return false;
  }
}

const SEEN_MS = 10 * 60_000;
