import { join } from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import { isValidSessionId } from '../sessionId.ts';

export type ArchiveState = 'active' | 'archived';

export const ARCHIVE_STATES = ['active', 'archived'] as const satisfies readonly ArchiveState[];

/** What the operations on stored sessions need to know of their project. */
export interface ProjectStore {
  readonly storage: Storage;
  /** Tells the user, or the log, of what went wrong without stopping the work. */
  warn(message: string): void;
}

export function getChatsDirForState(
  storage: Pick<Storage, 'getProjectDir'>,
  state: ArchiveState,
): string {
  return join(storage.getProjectDir(), state === 'active' ? 'chats' : 'chats-archived');
}

export function getSessionFilePath(
  storage: Pick<Storage, 'getProjectDir'>,
  sessionId: string,
  state: ArchiveState = 'active',
): string {
  return join(getChatsDirForState(storage, state), `${sessionId}${TRANSCRIPT_ENDING}`);
}

/** Whether a transcript can have that name. Every id from outside is asked before it makes a path. */
export function isSessionFileName(name: string): boolean {
  return (
    name.endsWith(TRANSCRIPT_ENDING) && isValidSessionId(name.slice(0, -TRANSCRIPT_ENDING.length))
  );
}

/** The id in the name of a transcript. */
export function getSessionIdOfFile(name: string): string {
  return name.slice(0, -TRANSCRIPT_ENDING.length);
}

const TRANSCRIPT_ENDING = '.jsonl';

/** Files beside a transcript, which go where it goes. */
const SIDECARS = {
  worktree: '.worktree.json',
  pr: '.pr.json',
  promptLedger: '.prompt-ledger.ndjson',
} as const;

export type Sidecar = keyof typeof SIDECARS;

export const SIDECAR_KINDS = ['worktree', 'pr', 'promptLedger'] as const satisfies Sidecar[];

export function getSidecarPath(
  storage: Pick<Storage, 'getProjectDir'>,
  sidecar: Sidecar,
  sessionId: string,
  state: ArchiveState = 'active',
): string {
  return join(getChatsDirForState(storage, state), `${sessionId}${SIDECARS[sidecar]}`);
}

/** The session that a pull request file of that name belongs to. */
export function getSessionIdOfPrSidecar(name: string): string | undefined {
  const sessionId = name.endsWith(SIDECARS.pr) ? name.slice(0, -SIDECARS.pr.length) : '';
  return isValidSessionId(sessionId) ? sessionId : undefined;
}

/** Holds the files that clients of a daemon have sent into a session, also while it is archived. */
export function getAttachmentFolder(
  storage: Pick<Storage, 'getProjectDir'>,
  sessionId: string,
): string {
  return join(storage.getProjectDir(), 'attachments', `session-${encodeURIComponent(sessionId)}`);
}

/** Holds what the agents of a session have done. */
export function getAgentFolder(storage: Storage, sessionId: string): string {
  const name = sessionId.replace(/[^A-Za-z0-9_-]/g, '_');
  return join(storage.getProjectDir(), 'subagents', name);
}
