/** Tokens of servers and other secrets, wherever a storage keeps its entries. */
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { parseJson } from '../utils/json/parseJson.ts';

export interface StoredToken {
  accessToken: string;
  tokenType: string;
  refreshToken?: string;
  scope?: string;
  /** Milliseconds since 1970. Without it, the token never expires. */
  expiresAt?: number;
}

export interface TokenRecord {
  serverName: string;
  token: StoredToken;
  /** Milliseconds since 1970, set on every store. */
  updatedAt?: number;
  [member: string]: unknown;
}

export interface StoredEntry {
  name: string;
  text: string;
}

export abstract class BaseTokenStorage {
  protected readonly serviceName: string;

  constructor(serviceName: string) {
    this.serviceName = serviceName;
  }

  abstract readEntry(name: string): Promise<string | null>;
  abstract writeEntry(name: string, text: string): Promise<void>;
  /** Whether there was one. */
  abstract deleteEntry(name: string): Promise<boolean>;
  abstract listEntries(): Promise<StoredEntry[]>;

  // Tokens

  /** For display: nothing for a token that has run out. It stays stored. */
  async getCredentials(serverName: string): Promise<TokenRecord | null> {
    const record = await this.getRecord(serverName);
    return record && !this.isTokenExpired(record) ? record : null;
  }

  /** Also one that has run out: it may hold what a new one is made of. */
  async getRecord(serverName: string): Promise<TokenRecord | null> {
    const text = await this.readEntry(this.sanitizeServerName(serverName));
    if (text === null) return null;
    const record = parseJson(text);
    if (isTokenRecord(record)) return record;
    throw new Error(`Failed to parse stored credentials for ${serverName}`);
  }

  async setCredentials(record: TokenRecord): Promise<void> {
    this.validateCredentials(record);
    const name = this.sanitizeServerName(record.serverName);
    await this.writeEntry(name, JSON.stringify({ ...record, updatedAt: Date.now() }));
  }

  async deleteCredentials(serverName: string): Promise<void> {
    if (await this.deleteEntry(this.sanitizeServerName(serverName))) return;
    throw new Error(`No credentials found for ${serverName}`);
  }

  async listServers(): Promise<string[]> {
    return (await this.listTokenEntries()).map(({ name }) => name);
  }

  async getAllCredentials(): Promise<Map<string, TokenRecord>> {
    const records = new Map<string, TokenRecord>();
    for (const { name, text } of await this.listTokenEntries()) {
      const record = parseJson(text);
      if (!isTokenRecord(record)) log.error(`Failed to parse stored credentials for ${name}`);
      else if (!this.isTokenExpired(record)) records.set(name, record);
    }
    return records;
  }

  /** Every entry goes under the name that it has: a changed one would never be found. */
  async clearAll(): Promise<void> {
    let entries: StoredEntry[];
    try {
      entries = await this.listEntries();
    } catch (error) {
      throw new Error(`Failed to list servers for clearing: ${getErrorMessage(error)}`);
    }
    const failures: string[] = [];
    for (const { name } of entries) {
      try {
        await this.deleteEntry(name);
      } catch (error) {
        failures.push(getErrorMessage(error));
      }
    }
    if (failures.length > 0) {
      throw new Error(`Failed to clear some credentials: ${failures.join(', ')}`);
    }
  }

  // Other secrets

  async setSecret(key: string, value: string): Promise<void> {
    await this.writeEntry(SECRET_PREFIX + key, value);
  }

  getSecret(key: string): Promise<string | null> {
    return this.readEntry(SECRET_PREFIX + key);
  }

  async deleteSecret(key: string): Promise<void> {
    if (await this.deleteEntry(SECRET_PREFIX + key)) return;
    throw new Error(`No secret found for key: ${key}`);
  }

  async listSecrets(): Promise<string[]> {
    return (await this.listOrNothing())
      .filter(({ name }) => name.startsWith(SECRET_PREFIX))
      .map(({ name }) => name.slice(SECRET_PREFIX.length));
  }

  // What all storages share

  validateCredentials({ serverName, token }: TokenRecord): void {
    if (!serverName) throw new Error('Server name is required');
    if (!token) throw new Error('Token is required');
    if (!token.accessToken) throw new Error('Access token is required');
    if (!token.tokenType) throw new Error('Token type is required');
  }

  /** Early enough for the requests that are about to be sent. */
  isTokenExpired({ token: { expiresAt } }: TokenRecord): boolean {
    return expiresAt !== undefined && Date.now() + EXPIRY_MARGIN_MS >= expiresAt;
  }

  sanitizeServerName(name: string): string {
    return name.replace(/[^A-Za-z0-9_.-]/g, '_');
  }

  private async listTokenEntries(): Promise<StoredEntry[]> {
    return (await this.listOrNothing()).filter(
      ({ name }) => !name.startsWith(SECRET_PREFIX) && !name.startsWith(PROBE_PREFIX),
    );
  }

  private async listOrNothing(): Promise<StoredEntry[]> {
    try {
      return await this.listEntries();
    } catch (error) {
      log.error(`The entries of ${this.serviceName} could not be listed:`, error);
      return [];
    }
  }
}

function isTokenRecord(value: unknown): value is TokenRecord {
  return isRecord(value) && typeof value['serverName'] === 'string' && isRecord(value['token']);
}

/** No name of a server holds a colon, once it is an entry. */
const SECRET_PREFIX = 'secret:';
export const PROBE_PREFIX = 'probe:';
const EXPIRY_MARGIN_MS = 300_000;

const log = createDebugLogger('SECRETS');
