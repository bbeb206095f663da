import { createDebugLogger } from '../../log/debugLogger.ts';

const DEFAULT_MAX = 10;
const VARIABLE = 'TARN_CODE_MAX_BACKGROUND_AGENTS';

export function resolveMaxConcurrentBackgroundAgents(value = process.env[VARIABLE]): number {
  const text = value?.trim();
  if (!text) return DEFAULT_MAX;
  const count = Number(text);
  if (/^\d+$/.test(text) && Number.isSafeInteger(count) && count > 0) return count;
  logger.warn(`Invalid ${VARIABLE}=${JSON.stringify(value)}, using default (${DEFAULT_MAX})`);
  return DEFAULT_MAX;
}

/** What the settings say of single models. A value that is no such number limits nothing. */
export function normalizePerModelConcurrency(
  limits: Readonly<Record<string, unknown>> = {},
): ReadonlyMap<string, number> {
  const normalized = new Map<string, number>();
  for (const [key, value] of Object.entries(limits)) {
    const model = key.trim();
    if (!model) continue;
    if (typeof value === 'number' && Number.isInteger(value) && value >= 1) {
      normalized.set(model, value);
      continue;
    }
    logger.warn(
      `Invalid maxParallelAgentsByModel[${JSON.stringify(key)}]=${JSON.stringify(value)}; ignoring (must be a positive integer).`,
    );
  }
  return normalized;
}

interface Waiter {
  number: number;
  model: string;
  start: () => void;
}

/** Lets so many agents work at once, and the next ones in the order in which they came. */
export class BackgroundSlots {
  private readonly max: number;
  private readonly maxByModel: ReadonlyMap<string, number>;
  private readonly taken: string[] = [];
  private waiters: Waiter[] = [];
  private lastNumber = 0;

  constructor(max: number, maxByModel: Readonly<Record<string, number>> = {}) {
    this.max = max;
    this.maxByModel = normalizePerModelConcurrency(maxByModel);
  }

  hasRoom(model: string): boolean {
    const limit = this.maxByModel.get(model) ?? Number.POSITIVE_INFINITY;
    const isFull = this.taken.filter(name => name === model).length >= limit;
    return this.taken.length < this.max && !isFull;
  }

  /** For an agent that has still to be prepared: with it, a later one that was quicker stays behind it. */
  takeNumber(): number {
    return ++this.lastNumber;
  }

  isWaiting(number: number): boolean {
    return this.waiters.some(waiter => waiter.number === number);
  }

  /** Runs the work as soon as there is room. Its place is free again however it ends. */
  async run<Result>(
    model: string,
    signal: AbortSignal,
    work: () => Promise<Result>,
    number = this.takeNumber(),
  ): Promise<Result> {
    await this.wait(model, signal, number);
    try {
      return await work();
    } finally {
      this.taken.splice(this.taken.indexOf(model), 1);
      this.serve();
    }
  }

  private wait(model: string, signal: AbortSignal, number: number): Promise<void> {
    return new Promise((resolve, reject) => {
      signal.throwIfAborted();
      const waiter: Waiter = {
        number,
        model,
        start: () => {
          signal.removeEventListener('abort', leave);
          resolve();
        },
      };
      const leave = () => {
        this.waiters = this.waiters.filter(other => other !== waiter);
        reject(signal.reason);
      };
      signal.addEventListener('abort', leave, { once: true });
      this.waiters = [...this.waiters, waiter].sort((a, b) => a.number - b.number);
      this.serve();
    });
  }

  /** An agent that waits for a model without room holds back no agent with another model. */
  private serve(): void {
    for (const waiter of [...this.waiters]) {
      if (!this.hasRoom(waiter.model)) continue;
      this.waiters = this.waiters.filter(other => other !== waiter);
      this.taken.push(waiter.model);
      waiter.start();
    }
  }
}

const logger = createDebugLogger('BACKGROUND_AGENTS');
