/** What the members of a team write to each other lies in one file for each of them. */

import { existsSync } from 'node:fs';
import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readText } from '../../utils/json/members.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { getTeamDir } from './teamFile.ts';
import { waitForFolder, withTeamFileLock } from './teamFileLocks.ts';

export type TeamMessageType = 'message' | 'report' | 'shutdown_request';

export interface TeamInboxMessage {
  from: string;
  type: TeamMessageType;
  text: string;
  /** Shown to the user in place of the text. */
  summary?: string;
  timestamp: string;
  /** The member has taken it. */
  read: boolean;
}

export type NewTeamMessage = Pick<TeamInboxMessage, 'from' | 'type' | 'text' | 'summary'>;

/** How long a message stays in the file after it was read. */
export const READ_RETENTION_MS = 24 * 60 * 60 * 1_000;

export function getInboxesDir(team: string): string {
  return join(getTeamDir(team), 'inboxes');
}

export function getInboxPath(team: string, member: string): string {
  assertSafePathSegment(member);
  return join(getInboxesDir(team), `${member}.json`);
}

export async function writeMessage(
  team: string,
  recipient: string,
  message: NewTeamMessage,
): Promise<void> {
  const path = getInboxPath(team, recipient);
  await withInboxLock(path, async () => {
    const kept = (await readInboxRaw(path)).filter(isWorthKeeping);
    const timestamp = new Date().toISOString();
    const text = limitText(message.text);
    await save(path, [...kept, { ...message, text, timestamp, read: false }]);
  });
}

/** A report goes whole into the conversation of the one who gets it. */
function limitText(text: string): string {
  if (text.length <= MAX_TEXT_CHARS) return text;
  return `${cutText(text, MAX_TEXT_CHARS)}\n[The rest was left out. Long texts belong into a file.]`;
}

const MAX_TEXT_CHARS = 40_000;

/** Marks what it gives as read. */
export async function consumeUnread(
  team: string,
  member: string,
  type?: TeamMessageType,
): Promise<TeamInboxMessage[]> {
  const path = getInboxPath(team, member);
  return withInboxLock(path, async () => {
    const messages = await readInboxRaw(path);
    const isMeant = (message: TeamInboxMessage) =>
      !message.read && (type === undefined || message.type === type);
    const unread = messages.filter(isMeant);
    if (unread.length === 0) return [];
    await save(
      path,
      messages.map(message => (isMeant(message) ? { ...message, read: true } : message)),
    );
    return unread;
  });
}

/** Without a lock: a writer replaces the whole file at once. Fails when the file is corrupt. */
export async function readInbox(team: string, member: string): Promise<TeamInboxMessage[]> {
  return parseInbox(await readFile(getInboxPath(team, member), 'utf8').catch(emptyIfMissing));
}

/** Moves a corrupt file aside, and goes on without it. */
export async function readInboxRaw(path: string): Promise<TeamInboxMessage[]> {
  try {
    return parseInbox(await readFile(path, 'utf8').catch(emptyIfMissing));
  } catch (error) {
    if (!(await quarantine(path, 'corrupt inbox', error))) throw error;
    return [];
  }
}

export async function quarantine(path: string, what: string, reason: unknown): Promise<boolean> {
  logger.warn(`Quarantining ${what} at ${path}: ${getErrorMessage(reason)}`);
  try {
    await rename(path, `${path}.corrupt-${Date.now()}`);
    return true;
  } catch (error) {
    logger.warn(`Failed to quarantine ${path}: ${getErrorMessage(error)}`);
    return false;
  }
}

export function withInboxLock<Result>(
  path: string,
  action: () => Promise<Result>,
): Promise<Result> {
  return withTeamFileLock(path, async () => {
    await ensureInboxFile(path);
    return action();
  });
}

/** After this, nothing is being written into the inboxes of a team that is about to be deleted. */
export function disposeInboxLocks(team: string): Promise<void> {
  return waitForFolder(getInboxesDir(team));
}

async function ensureInboxFile(path: string): Promise<void> {
  if (!existsSync(path)) await save(path, []);
}

async function save(path: string, messages: readonly TeamInboxMessage[]): Promise<void> {
  await atomicWriteJSON(path, messages, { mode: 0o600 });
}

function parseInbox(text: string): TeamInboxMessage[] {
  const messages: unknown = JSON.parse(text);
  if (!Array.isArray(messages) || !messages.every(isMessage))
    throw new Error('no list of messages');
  return messages;
}

function isMessage(value: unknown): value is TeamInboxMessage {
  return readText(value, 'from') !== undefined && readText(value, 'text') !== undefined;
}

function isWorthKeeping({ read, timestamp }: TeamInboxMessage): boolean {
  return !(read && Date.now() - Date.parse(timestamp) > READ_RETENTION_MS);
}

function emptyIfMissing(error: unknown): string {
  if (hasErrorCode(error, 'ENOENT')) return '[]';
  throw error;
}

const logger = createDebugLogger('AGENT_TEAM');
