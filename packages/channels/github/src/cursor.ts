import { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** Up to where GitHub's notifications were read, and what of it has been taken. */
export interface GithubCursor extends DedupeKeys {
  lastProcessedAt: string;
  /** The time of the first start, by GitHub's clock. What is older is nobody's request. */
  metaFloor?: string;
}

/** By them the same text, comment or event is taken once, however often GitHub tells of it. */
export interface DedupeKeys {
  /** "<owner>/<repository>|<thread id>" */
  dispatchedBodies?: readonly string[];
  dispatchedComments?: readonly string[];
  dispatchedEvents?: readonly string[];
}

export function validateCursor(stored: unknown): GithubCursor | undefined {
  if (!isRecord(stored) || !isTime(stored['lastProcessedAt'])) return undefined;
  const { lastProcessedAt, metaFloor } = stored;
  const keys = KEY_KINDS.filter(kind => stored[kind] !== undefined).map(kind => {
    const list = stored[kind];
    return [kind, Array.isArray(list) ? list.filter(key => typeof key === 'string') : []];
  });
  return {
    lastProcessedAt,
    ...(isTime(metaFloor) && { metaFloor }),
    ...Object.fromEntries(keys),
  };
}

/** The cursor while the channel runs. */
export class CursorKeeper {
  lastProcessedAt: string;
  readonly metaFloor: string;
  private readonly store: CursorStore<GithubCursor>;
  private readonly keys: Record<keyof DedupeKeys, Set<string>>;
  private isChanged = false;

  /** `now`: the time at GitHub, from which a first start begins. */
  constructor(path: string, now: number) {
    this.store = new CursorStore(path, validateCursor);
    const stored = this.store.read();
    const begin = toGithubTime(now);
    this.lastProcessedAt = stored?.lastProcessedAt ?? begin;
    this.metaFloor = stored?.metaFloor ?? this.lastProcessedAt;
    this.keys = {
      dispatchedBodies: new Set(stored?.dispatchedBodies),
      dispatchedComments: new Set(stored?.dispatchedComments),
      dispatchedEvents: new Set(stored?.dispatchedEvents),
    };
    this.isChanged = !stored;
  }

  /** Notifications arrive late and out of order, so some time is read again and again. */
  get windowSince(): string {
    const since = Date.parse(this.lastProcessedAt) - LATE_MS;
    return toGithubTime(Math.max(since, Date.parse(this.metaFloor)));
  }

  has(kind: keyof DedupeKeys, key: string): boolean {
    return this.keys[kind].has(key);
  }

  apply(dedupe: DedupeKeys): void {
    for (const kind of KEY_KINDS) {
      const keys = this.keys[kind];
      for (const key of dedupe[kind] ?? []) {
        if (keys.has(key)) continue;
        addRecent(keys, key);
        this.isChanged = true;
      }
    }
  }

  moveTo(time: string): void {
    if (Date.parse(time) <= Date.parse(this.lastProcessedAt)) return;
    this.lastProcessedAt = time;
    this.isChanged = true;
  }

  /** A quiet time writes nothing. */
  save(): void {
    if (!this.isChanged) return;
    const { lastProcessedAt, metaFloor, keys } = this;
    const lists = KEY_KINDS.map(kind => [kind, [...keys[kind]]]);
    this.store.write({ lastProcessedAt, metaFloor, ...Object.fromEntries(lists) });
    this.isChanged = false;
  }
}

/** Keeps the last ones only. */
export function addRecent(keys: Set<string>, key: string): void {
  keys.add(key);
  const [oldest = ''] = keys;
  if (keys.size > MAX_KEYS) keys.delete(oldest);
}

/** As GitHub writes it. */
export function toGithubTime(time: number): string {
  return `${new Date(time).toISOString().slice(0, 19)}Z`;
}

function isTime(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}

const KEY_KINDS = ['dispatchedBodies', 'dispatchedComments', 'dispatchedEvents'] as const;
const LATE_MS = 5 * 60_000;
/** Of each kind. */
const MAX_KEYS = 5_000;
