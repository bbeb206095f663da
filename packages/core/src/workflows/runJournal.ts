/** What the agents of a run have found, so that a later run need not ask them again. */
import { createHash } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import { read, writeSerializedLine } from '../utils/files/jsonl.ts';
import { canonicalJsonStringify } from '../utils/json/safeJson.ts';
import type { AgentCall } from './sandboxMessages.ts';

type JournalEntry = { at: number } & (
  | ({ type: 'begin' } & RunStart)
  | { type: 'started'; key: string; subagentId: string }
  | { type: 'result'; key: string; value: unknown }
  | { type: 'failed'; key: string; error: string }
  /** What the script itself has returned. */
  | { type: 'end'; status: string; value: unknown }
);

/** The first line: with it a run can be started again, also when the program was killed. */
export interface RunStart {
  runId: string;
  name: string;
  scriptPath?: string | undefined;
  args?: unknown;
  pid: number;
  /** Tells the process from a later one with the same id. */
  processToken: string | null;
  place?: string | undefined;
}

export interface ReplayState {
  /** What came out of each call that was finished. */
  results: ReadonlyMap<string, unknown>;
  /** Calls that were begun. */
  started: ReadonlySet<string>;
  /** Calls whose last attempt has failed. */
  failed: ReadonlySet<string>;
}

export const NO_REPLAY: ReplayState = { results: new Map(), started: new Set(), failed: new Set() };

export async function readReplay(journalPath: string): Promise<ReplayState> {
  return buildReplay(await read(journalPath));
}

/** In the order of the journal. */
export function buildReplay(entries: ReadonlyArray<Record<string, unknown>>): ReplayState {
  const results = new Map<string, unknown>();
  const started = new Set<string>();
  const failed = new Set<string>();
  for (const { type, key, value } of entries) {
    if (typeof key !== 'string') continue;
    if (type === 'result') results.set(key, value ?? null);
    if (type === 'failed') failed.add(key);
    if (type !== 'started') continue;
    started.add(key);
    failed.delete(key);
  }
  return { results, started, failed };
}

/** Equal calls are told apart by their order. */
export class CallKeys {
  private readonly counts = new Map<string, number>();

  next({ prompt, options }: Pick<AgentCall, 'prompt' | 'options'>): string {
    const text = JSON.stringify([prompt, canonicalizeAgentOpts(options)]);
    const hash = createHash('sha256').update(text).digest('hex');
    const ordinal = (this.counts.get(hash) ?? 0) + 1;
    this.counts.set(hash, ordinal);
    return `${hash}-${ordinal}`;
  }
}

/** Only what changes the answer. */
export function canonicalizeAgentOpts(options: Readonly<Record<string, unknown>>): string {
  const { schema, model, isolation, agentType, workingDir } = options;
  const counted = { schema, model, isolation, agentType, workingDir };
  return canonicalJsonStringify(JSON.parse(JSON.stringify(counted)));
}

/** Goes silent with the first line that can't be written: the run is worth more than its journal. */
export class RunJournal {
  readonly path: string;
  private readonly onFailure: (error: unknown) => void;
  private isBroken = false;
  /** Lines that came while others were written. They go to the disk together. */
  private waiting = '';
  private writing: Promise<void> | undefined;

  constructor(path: string, onFailure: (error: unknown) => void) {
    this.path = path;
    this.onFailure = onFailure;
  }

  add(entry: JournalEntry): void {
    if (this.isBroken) return;
    this.waiting += `${JSON.stringify(entry)}\n`;
    this.writing ??= this.write();
  }

  async flush(): Promise<void> {
    await this.writing;
  }

  private async write(): Promise<void> {
    try {
      while (this.waiting) {
        const lines = this.waiting;
        this.waiting = '';
        await writeSerializedLine(this.path, lines);
      }
      this.writing = undefined;
    } catch (error) {
      this.isBroken = true;
      logger.warn(`The journal ${this.path} can't be written:`, error);
      this.onFailure(error);
    }
  }
}

const logger = createDebugLogger('WORKFLOW');
