/** Counts what is held for clients that don't read, so that it can't fill the memory. */
export class FrameBudget {
  private frames = 0;
  private bytes = 0;
  private readonly limits: { frames: number; bytes: number };
  private readonly parent: FrameBudget | undefined;

  constructor(limits: { frames: number; bytes: number }, parent?: FrameBudget) {
    this.limits = limits;
    this.parent = parent;
  }

  /** Gives what frees the place again; nothing when there is none. */
  reserve(bytes: number): (() => void) | undefined {
    // A single frame may be larger than all that is allowed to wait: it could never be sent otherwise.
    const fits = this.frames < this.limits.frames && this.bytes + bytes <= this.limits.bytes;
    if (this.frames > 0 && !fits) return undefined;
    const release = this.parent?.reserve(bytes);
    if (this.parent && !release) return undefined;
    this.frames++;
    this.bytes += bytes;
    return () => {
      this.frames--;
      this.bytes -= bytes;
      release?.();
    };
  }
}

/** Of one connection, and of all. */
export const CONNECTION_BUDGET = { frames: 1_024, bytes: 16 * 1024 * 1024 };
export const DAEMON_BUDGET = { frames: Number.POSITIVE_INFINITY, bytes: 64 * 1024 * 1024 };
