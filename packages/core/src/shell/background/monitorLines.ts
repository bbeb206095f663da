import { hideUsedKeys } from '../../secrets/usedKeys.ts';

/** Keeps a monitored command from flooding the model: some lines at once, then one a second. */
export class LineGate {
  droppedLines = 0;
  private readonly pass: (line: string) => void;
  private readonly now: () => number;
  private credit = BURST_LINES;
  private lastRefill: number;
  private unreported = 0;

  constructor(pass: (line: string) => void, now: () => number = Date.now) {
    this.pass = pass;
    this.now = now;
    this.lastRefill = now();
  }

  take(line: string): void {
    const time = this.now();
    const earned = Math.floor((time - this.lastRefill) / REFILL_MS);
    this.credit = Math.min(BURST_LINES, this.credit + earned);
    this.lastRefill += earned * REFILL_MS;
    if (this.credit < 1) {
      this.droppedLines++;
      this.unreported++;
      return;
    }
    this.credit--;
    const gap = this.unreported > 0 ? `[${this.unreported} lines left out] ` : '';
    this.unreported = 0;
    this.pass(gap + hideUsedKeys(sanitizeMonitorLine(line)));
  }
}

const BURST_LINES = 20;
const REFILL_MS = 1_000;

/** A line can neither steer a terminal nor close the frame in which it reaches the model. */
export function sanitizeMonitorLine(line: string): string {
  return line
    .replace(/[\x00-\x08\x0a-\x1f\x80-\x9f]/g, '')
    .replace(/<\/?(?=([a-z][\w-]*))/gi, (opening, name: string) =>
      ENVELOPE_TAGS.has(name.toLowerCase()) ? `${opening}\u200b` : opening,
    );
}

const ENVELOPE_TAGS: ReadonlySet<string> = new Set([
  'task-notification',
  'task-id',
  'tool-use-id',
  'kind',
  'status',
  'event-count',
  'summary',
  'result',
  'system-reminder',
  'user_prompt_submit_context',
  'analysis',
]);

/**
 * Cuts a stream of text into lines. Of one that does not end only the beginning is given, and it takes no more memory:
 * the next piece could begin inside of a key, which would not be found any more.
 */
export class LineSplitter {
  private rest = '';
  private isInCutLine = false;
  private readonly onLine: (line: string) => void;

  constructor(onLine: (line: string) => void) {
    this.onLine = onLine;
  }

  push(text: string): void {
    const lines = (this.rest + text).split('\n');
    if (this.isInCutLine) {
      if (lines.length === 1) return;
      lines.shift();
      this.isInCutLine = false;
    }
    this.rest = lines.pop() ?? '';
    for (const line of lines) this.onLine(line);
    if (this.rest.length <= MAX_LINE) return;
    this.onLine(this.rest);
    this.rest = '';
    this.isInCutLine = true;
  }

  end(): void {
    if (this.rest) this.onLine(this.rest);
    this.rest = '';
  }
}

const MAX_LINE = 64 * 1024;

/** A command that prints without end would take the whole processor: it has to wait now and then. */
export class FlowLimit {
  private readonly source: { pause(): unknown; resume(): unknown };
  private windowStart = 0;
  private size = 0;

  constructor(source: FlowLimit['source']) {
    this.source = source;
  }

  note(bytes: number): void {
    const now = performance.now();
    if (now - this.windowStart >= WINDOW_MS) {
      this.windowStart = now;
      this.size = 0;
    }
    this.size += bytes;
    if (this.size < MAX_WINDOW_BYTES) return;
    this.size = 0;
    this.source.pause();
    setTimeout(() => this.source.resume(), WINDOW_MS);
  }
}

const WINDOW_MS = 100;
/** No build prints more than 10 MB a second. */
const MAX_WINDOW_BYTES = 1024 * 1024;
