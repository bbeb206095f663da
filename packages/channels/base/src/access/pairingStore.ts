import { randomInt } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { toStateFileName } from '../state/channelPaths.ts';
import { readJsonFile, writeJsonFile } from '../state/jsonFile.ts';

/** Who wants to be let in. */
export interface PairingSubject {
  type: 'user' | 'group';
  id: string;
  name?: string;
}

export interface PairingRequest {
  senderId: string;
  senderName: string;
  subject: PairingSubject;
  code: string;
  createdAt: number;
}

export type PairingResult = { code: string } | { rejected: 'sender_pending' | 'cap_reached' };

/**
 * Who may talk to a channel, and who has asked. The operator approves while the service runs, so each
 * question reads the files anew and each change holds their lock.
 */
export class PairingStore {
  private readonly pendingPath: string;
  private readonly allowlistPaths: Readonly<Record<PairingSubject['type'], string>>;

  /** The folder is that of a workspace: `getWorkspaceChannelsFolder`. */
  constructor(channelName: string, folder: string) {
    const path = (suffix: string) => join(folder, toStateFileName(channelName, suffix));
    this.pendingPath = path('-pairing.json');
    this.allowlistPaths = { user: path('-allowlist.json'), group: path('-groups.json') };
    adoptGlobalState(channelName, folder);
  }

  /** Gives the code that the operator has to approve. */
  createSubjectRequest(
    subject: PairingSubject,
    senderId: string,
    senderName: string,
  ): PairingResult {
    return this.change(() => {
      const active = this.readActive();
      const known = active.find(
        ({ subject: { type, id } }) => type === subject.type && id === subject.id,
      );
      if (known) return { code: known.code };
      if (active.some(request => request.senderId === senderId)) {
        return { rejected: 'sender_pending' };
      }
      if (active.length >= MAX_PENDING) return { rejected: 'cap_reached' };
      const code = generateCode();
      const request = { senderId, senderName, subject, code, createdAt: Date.now() };
      writeJsonFile(this.pendingPath, [...active, request]);
      return { code };
    });
  }

  /** Nothing when no open request has this code. */
  approve(code: string): PairingRequest | undefined {
    return this.change(() => {
      const wanted = code.trim().toUpperCase();
      const request = this.readActive().find(each => each.code === wanted);
      if (!request) return undefined;
      const { type, id } = request.subject;
      const allowed = this.readStrictly(type);
      if (!allowed.includes(id)) writeJsonFile(this.allowlistPaths[type], [...allowed, id]);
      const others = this.readPending().filter(each => each.code !== wanted);
      writeJsonFile(this.pendingPath, others);
      return request;
    });
  }

  /** Whether the person or group had been let in. */
  revoke(id: string): boolean {
    return this.change(() => {
      const types = (['user', 'group'] as const).filter(type =>
        this.readStrictly(type).includes(id),
      );
      for (const type of types) {
        const others = this.readStrictly(type).filter(each => each !== id);
        writeJsonFile(this.allowlistPaths[type], others);
      }
      return types.length > 0;
    });
  }

  /** Also those that have expired. */
  readPending(): PairingRequest[] {
    try {
      const stored = readJsonFile(this.pendingPath);
      return Array.isArray(stored) ? stored.map(completeRequest).filter(isPairingRequest) : [];
    } catch {
      // The next request replaces it.
      return [];
    }
  }

  readActive(): PairingRequest[] {
    return this.readPending().filter(({ createdAt }) => Date.now() - createdAt < EXPIRY_MS);
  }

  isApproved({ type, id }: Pick<PairingSubject, 'type' | 'id'>): boolean {
    return this.readAllowlist(type).includes(id);
  }

  /** A list that can't be read lets nobody in. */
  readAllowlist(type: PairingSubject['type']): string[] {
    try {
      return this.readStrictly(type);
    } catch (error) {
      writeStderrLineSafe(
        `[PairingStore] nobody on that list is let in: ${getErrorMessage(error)}`,
      );
      return [];
    }
  }

  /** Before a change: one damaged file must not turn all approvals into a list of one. */
  private readStrictly(type: PairingSubject['type']): string[] {
    const path = this.allowlistPaths[type];
    const list = type === 'group' ? 'group allowlist' : 'sender allowlist';
    const fail = (reason: string): never => {
      throw new Error(`refusing to rewrite unreadable ${list} "${basename(path)}": ${reason}`);
    };
    let stored: unknown;
    try {
      stored = readJsonFile(path);
    } catch (error) {
      return fail(getErrorMessage(error));
    }
    if (stored === undefined) return [];
    if (!Array.isArray(stored) || !stored.every(id => typeof id === 'string')) {
      return fail('expected a list of ids');
    }
    return stored;
  }

  private change<Result>(run: () => Result): Result {
    mkdirSync(dirname(this.pendingPath), { recursive: true, mode: 0o700 });
    return withFileLockSync(this.pendingPath, run);
  }
}

/** The channels of a workspace's folder to which somebody has wanted to talk. */
export function listPairedChannels(folder: string): string[] {
  const names = readdirSync(folder).flatMap(file => PAIRING_FILE.exec(file)?.[1] ?? []);
  return [...new Set(names)].map(decodeURIComponent);
}

const PAIRING_FILE = /^(.+)-(?:pairing|allowlist|groups)\.json$/;

/** Earlier versions had one list for all workspaces. The first one that asks gets it, and once only. */
function adoptGlobalState(channelName: string, folder: string): void {
  const global = dirname(folder);
  const names = ['-pairing.json', '-allowlist.json', '-groups.json'].map(suffix =>
    toStateFileName(channelName, suffix),
  );
  const found = names.filter(name => existsSync(join(global, name)));
  const marker = join(folder, toStateFileName(channelName, '.migrated'));
  if (found.length === 0 || existsSync(marker)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (const name of found) {
    if (!existsSync(join(folder, name))) renameSync(join(global, name), join(folder, name));
  }
  writeJsonFile(marker, { migratedAt: new Date().toISOString() });
}

/** Earlier versions knew only people, and named them once. */
function completeRequest(stored: unknown): unknown {
  if (!isRecord(stored) || stored['subject'] !== undefined) return stored;
  const { senderId: id, senderName: name } = stored;
  return { ...stored, subject: { type: 'user', id, name } };
}

function isPairingRequest(value: unknown): value is PairingRequest {
  if (!isRecord(value) || !isRecord(value['subject'])) return false;
  const { senderId, senderName, code, createdAt, subject } = value;
  return (
    [senderId, senderName, code, subject['id']].every(each => typeof each === 'string') &&
    typeof createdAt === 'number' &&
    (subject['type'] === 'user' || subject['type'] === 'group')
  );
}

function generateCode(): string {
  return Array.from({ length: 8 }, () => CODE_ALPHABET[randomInt(CODE_ALPHABET.length)]).join('');
}

/** Nothing in it is taken for something else. */
const CODE_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const EXPIRY_MS = 60 * 60_000;
const MAX_PENDING = 10;
