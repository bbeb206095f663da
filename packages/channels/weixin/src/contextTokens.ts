import { readJsonFile, writeJsonFile } from '@tarn-code/channel-base/state/jsonFile';

/**
 * Each message to a person needs the token of the last one from there. They are kept on the disk: a loop
 * writes first after a restart.
 */
export class ContextTokens {
  private readonly path: string;
  /** By bot and person, the oldest first. */
  private readonly tokens: Map<string, string>;

  constructor(path: string) {
    this.path = path;
    this.tokens = new Map(readEntries(path));
  }

  getContextToken(botId: string, userId: string): string | undefined {
    return this.tokens.get(makeKey(botId, userId));
  }

  note(botId: string, userId: string, token: string): void {
    const key = makeKey(botId, userId);
    if (this.tokens.get(key) === token) return;
    this.tokens.delete(key);
    this.tokens.set(key, token);
    const [oldest] = this.tokens.keys();
    if (this.tokens.size > MAX_TOKENS && oldest !== undefined) this.tokens.delete(oldest);
    writeJsonFile(this.path, [...this.tokens]);
  }
}

function makeKey(botId: string, userId: string): string {
  return `${botId} ${userId}`;
}

function readEntries(path: string): Array<[string, string]> {
  try {
    const stored = readJsonFile(path);
    return Array.isArray(stored) ? stored.filter(isEntry) : [];
  } catch {
    return [];
  }
}

function isEntry(value: unknown): value is [string, string] {
  return (
    Array.isArray(value) && value.length === 2 && value.every(each => typeof each === 'string')
  );
}

const MAX_TOKENS = 1_000;
