import { randomUUID } from 'node:crypto';
import { parseLineTolerant, writeLine } from '../../utils/files/jsonl.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import type { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import { computeUniqueBranchTitle } from '../recording/sessionTitle.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { isTranscriptConversationRecord, type TitleSource } from '../records/recordKinds.ts';
import { validateTranscriptRecord } from '../replay/transcriptChain.ts';
import {
  findSessionTitlesByPrefixInState,
  normalizeName,
  readSessionDisplayNameFromFile,
} from './sessionLabels.ts';
import { acquireMaintenanceLease, acquireWriterLease } from './sessionLeases.ts';
import { readProjectSessionHead } from './sessionLocation.ts';
import { type ArchiveState, getSessionFilePath, type ProjectStore } from './sessionPaths.ts';

export interface NewTitle {
  title: string;
  source: TitleSource;
}

/**
 * Gives a session that is not open another title; a running one is renamed by its recorder. False
 * when there is no such session.
 */
export async function renameSession(
  store: ProjectStore,
  sessionId: string,
  title: NewTitle,
  state: ArchiveState = 'active',
): Promise<boolean> {
  const path = getSessionFilePath(store.storage, sessionId, state);
  if (!(await readProjectSessionHead(store, sessionId, path))) return false;
  const lease = await (state === 'active' ? acquireWriterLease : acquireMaintenanceLease)(
    store,
    sessionId,
  );
  try {
    await appendTitle(path, title, state === 'active' ? lease : undefined);
    return true;
  } finally {
    await lease.release();
  }
}

/** For callers that have the session to themselves. Only an active transcript is the lease's own. */
async function appendTitle(
  path: string,
  { title, source }: NewTitle,
  lease?: SessionWriterLease,
): Promise<void> {
  const leaf = await readLeaf(path);
  if (!leaf) throw new Error(`The transcript ${path} holds no record that could be continued.`);
  const { uuid, sessionId, cwd, version, gitBranch } = leaf;
  const record: ChatRecord = {
    uuid: randomUUID(),
    parentUuid: uuid,
    sessionId,
    timestamp: new Date().toISOString(),
    type: 'system',
    provenance: 'system',
    cwd,
    version,
    ...(gitBranch && { gitBranch }),
    subtype: 'custom_title',
    systemPayload: { customTitle: title, titleSource: source },
  };
  await (lease ? lease.appendJsonLine(record) : writeLine(path, record));
}

/** How the sessions of a project are called. Read once for all that come back together. */
export interface NamesInUse {
  active: string[];
  archived: string[];
}

export async function readNamesInUse(store: ProjectStore): Promise<NamesInUse> {
  return {
    active: await findSessionTitlesByPrefixInState(store, '', 'active'),
    archived: await findSessionTitlesByPrefixInState(store, '', 'archived'),
  };
}

/**
 * An archived session that comes back must not have the name of an active one: it gets the next free
 * number. The caller holds the session's lease.
 */
export async function retitleIfCollidesWithActive(
  store: ProjectStore,
  archivedPath: string,
  names: NamesInUse,
): Promise<void> {
  const name = await readNameIfReadable(store, archivedPath);
  if (!name) return;
  const wanted = normalizeName(name);
  if (!names.active.some(other => normalizeName(other) === wanted)) {
    names.active.push(name);
    return;
  }
  const title = await computeUniqueBranchTitle(normalizeDerivedBranchTitle(name), {
    async findSessionTitlesByPrefix(prefix) {
      const start = normalizeName(prefix);
      return [...names.active, ...names.archived].filter(it => normalizeName(it).startsWith(start));
    },
  });
  names.active.push(title);
  await appendTitle(archivedPath, { title, source: 'auto' });
}

async function readNameIfReadable(store: ProjectStore, path: string): Promise<string | undefined> {
  try {
    return await readSessionDisplayNameFromFile(store, path);
  } catch {
    return undefined;
  }
}

/** A title without the number that keeps it apart from others. */
export function normalizeDerivedBranchTitle(title: string): string {
  return title.replace(/(?<!\s)\s*\(\d{1,13}\)$/, '').trim() || title;
}

/** The newest record, from the end of the file. The window grows until it holds one. */
async function readLeaf(path: string): Promise<ChatRecord | undefined> {
  const file = await openRegularFile(path);
  try {
    const { size } = await file.stat();
    for (let length = FIRST_WINDOW_BYTES; ; length *= 4) {
      const start = Math.max(0, size - length);
      const bytes = Buffer.alloc(size - start);
      const { bytesRead } = await file.read(bytes, 0, bytes.length, start);
      const lines = bytes.toString('utf8', 0, bytesRead).split('\n');
      // The first line of a window is a part of one.
      if (start > 0) lines.shift();
      for (const line of lines.reverse()) {
        const records = line.trim() ? parseLineTolerant(line.trim(), path) : [];
        const valid: ChatRecord[] = records.filter(record => validateTranscriptRecord(record));
        const leaf = valid.findLast(isTranscriptConversationRecord);
        if (leaf) return leaf;
      }
      if (start === 0) return undefined;
    }
  } finally {
    await file.close();
  }
}

const FIRST_WINDOW_BYTES = 256 * 1024;
