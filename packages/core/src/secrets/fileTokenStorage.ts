/** Keeps its entries in one file that only its user can read. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { atomicWriteFile, moveCorruptFileAside } from '../utils/files/atomicWrite.ts';
import { withFileLock } from '../utils/files/fileLock.ts';
import { readTextIfPresent } from '../utils/files/readTextIfPresent.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { BaseTokenStorage, type StoredEntry } from './baseTokenStorage.ts';

export interface FileTokenStorageOptions {
  path: string;
  /** Told when something is written that anybody with the file can read. */
  onPlaintext?: (path: string) => void;
  env?: NodeJS.ProcessEnv;
}

/** Set to `true`, nothing is written in plain text. */
export const FORCE_ENCRYPTED_FILE_ENV_VAR = 'TARN_CODE_FORCE_ENCRYPTED_FILE_STORAGE';

type Entries = Record<string, string>;

export class FileTokenStorage extends BaseTokenStorage {
  private readonly options: FileTokenStorageOptions;

  constructor(serviceName: string, options: FileTokenStorageOptions) {
    super(serviceName);
    this.options = options;
  }

  async readEntry(name: string): Promise<string | null> {
    const entries = this.read();
    return Object.hasOwn(entries, name) ? (entries[name] ?? null) : null;
  }

  async writeEntry(name: string, text: string): Promise<void> {
    await this.change(entries => ({ ...entries, [name]: text }));
  }

  async deleteEntry(name: string): Promise<boolean> {
    if ((await this.readEntry(name)) === null) return false;
    await this.change(({ [name]: _, ...rest }) => rest);
    return true;
  }

  async listEntries(): Promise<StoredEntry[]> {
    return Object.entries(this.read()).map(([name, text]) => ({ name, text }));
  }

  /** Other processes write too, so each change begins with what is there by now. */
  private async change(update: (entries: Entries) => Entries): Promise<void> {
    const { path, onPlaintext, env = process.env } = this.options;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    await withFileLock(path, async () => {
      const entries = update(this.readOrMoveAside());
      const isEncrypted = env[FORCE_ENCRYPTED_FILE_ENV_VAR] === 'true';
      const content = isEncrypted
        ? { encrypted: encrypt(JSON.stringify(entries), this.getKey(true)) }
        : { entries };
      await atomicWriteFile(path, `${JSON.stringify(content, null, 2)}\n`, {
        mode: 0o600,
        forceMode: process.platform !== 'win32',
        flush: true,
      });
      if (!isEncrypted) onPlaintext?.(path);
    });
  }

  private readOrMoveAside(): Entries {
    try {
      return this.read();
    } catch {
      moveCorruptFileAside(this.options.path);
      return {};
    }
  }

  private read(): Entries {
    const { path } = this.options;
    const text = readTextIfPresent(path);
    if (text === undefined) return {};
    const content = parseJson(text);
    const encrypted = isRecord(content) ? content['encrypted'] : undefined;
    const entries =
      typeof encrypted === 'string'
        ? parseJson(decrypt(encrypted, this.getKey(false)))
        : isRecord(content) && content['entries'];
    if (isEntries(entries)) return entries;
    throw new Error(`The stored secrets in ${path} can not be read.`);
  }

  /** A random one of its own, in a file beside the secrets. */
  private getKey(mayCreate: boolean): Buffer {
    const path = `${this.options.path}.key`;
    if (mayCreate) {
      try {
        writeFileSync(path, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600 });
      } catch (error) {
        if (!hasErrorCode(error, 'EEXIST')) {
          throw new Error(`Secrets must be encrypted, but there can be no key in ${path}.`, {
            cause: error,
          });
        }
      }
    }
    if (process.platform !== 'win32' && (statSync(path).mode & 0o077) !== 0) chmodSync(path, 0o600);
    const key = readFileSync(path);
    if (key.length === KEY_BYTES) return key;
    throw new Error(`${path} holds no key.`);
  }
}

function isEntries(value: unknown): value is Entries {
  return isRecord(value) && Object.values(value).every(text => typeof text === 'string');
}

function encrypt(text: string, key: Buffer): string {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const data = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([iv, cipher.getAuthTag(), data]).toString('base64');
}

function decrypt(encrypted: string, key: Buffer): string {
  const bytes = Buffer.from(encrypted, 'base64');
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, IV_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
  const data = bytes.subarray(IV_BYTES + TAG_BYTES);
  return Buffer.concat([decipher.update(data), decipher.final()]).toString('utf8');
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
