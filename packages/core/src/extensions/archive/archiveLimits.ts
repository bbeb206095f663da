/** A small archive can fill a disk, so what comes out of one is counted. */
export interface ArchiveLimits {
  maxBytes: number;
  /**
   * Entries of any kind count here, so a flood of empty files or folders is stopped although it
   * adds no bytes.
   */
  maxEntries: number;
}

export const DEFAULT_ARCHIVE_LIMITS: ArchiveLimits = {
  maxBytes: 512 * 1024 * 1024,
  maxEntries: 50_000,
};

export class ArchiveCounter {
  private readonly limits: ArchiveLimits;
  private bytes = 0;
  private entries = 0;

  constructor(limits: ArchiveLimits = DEFAULT_ARCHIVE_LIMITS) {
    this.limits = limits;
  }

  /**
   * The totals grow before they are compared, so reaching a limit exactly still passes: with the
   * defaults the 50,000th entry is accepted and the 50,001st throws. Nothing resets them, so each
   * archive needs a counter of its own.
   */
  addEntry(size: number): void {
    const { maxBytes, maxEntries } = this.limits;
    this.entries++;
    this.bytes += size;
    if (this.entries > maxEntries) {
      throw new Error(`The archive holds more than ${maxEntries} entries.`);
    }
    if (this.bytes > maxBytes) {
      throw new Error(`The archive unpacks to more than ${Math.floor(maxBytes / MEGABYTE)} MB.`);
    }
  }
}

const MEGABYTE = 1024 * 1024;
