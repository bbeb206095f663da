import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import {
  describeTranscript,
  listTranscriptsByTime,
  type SessionListItem,
  type StoredTranscript,
} from '@tarn-code/core/sessions/store/sessionList';
import {
  type ArchiveState,
  getChatsDirForState,
} from '@tarn-code/core/sessions/store/sessionPaths';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { storedSessions } from './storedSessions.ts';

/** The transcripts of a workspace, for clients that ask for them every few seconds. */
export const sessionFiles = hostedService(
  'lists of transcripts',
  (runtime: WorkspaceRuntime) =>
    new SessionFiles(storedSessions(runtime), () => runtime.bridge.catalogRevision),
);

export interface TranscriptList {
  /** The newest first; of one moment, by id. */
  files: readonly StoredTranscript[];
  byId: ReadonlyMap<string, StoredTranscript>;
  /** Another one as soon as any session has changed. */
  version: string;
  /** Unlike that of any other list of the workspace. */
  readAt: number;
  folderTime: number;
  revision: number;
}

/** A session that has gone up in the list. */
interface Move {
  /** The first list in which it stands in its new place. */
  seenAt: number;
  from: number;
}

export class SessionFiles {
  private readonly store: SessionService;
  private readonly getRevision: () => number;
  private readonly lists = new Map<ArchiveState, TranscriptList>();
  private readonly readings = new Map<
    ArchiveState,
    { revision: number; list: Promise<TranscriptList> }
  >();
  private readonly moves = new Map<string, Move[]>();
  private readonly descriptions = new Map<string, SessionListItem>();

  constructor(store: SessionService, getRevision: () => number) {
    this.store = store;
    this.getRevision = getRevision;
  }

  /** One reading serves all who ask meanwhile, unless the daemon has changed something since it began. */
  list(state: ArchiveState): Promise<TranscriptList> {
    const revision = this.getRevision();
    const running = this.readings.get(state);
    if (running?.revision === revision) return running.list;
    const reading = {
      revision,
      list: this.refresh(state, revision).finally(() => {
        if (this.readings.get(state) === reading) this.readings.delete(state);
      }),
    };
    this.readings.set(state, reading);
    return reading.list;
  }

  /** Sessions that have changed their place in the list since then. */
  listMovedSince(readAt: number): string[] {
    const hasMoved = (moves: readonly Move[]) => moves.some(({ seenAt }) => seenAt > readAt);
    return [...this.moves].flatMap(([sessionId, moves]) => (hasMoved(moves) ? [sessionId] : []));
  }

  /** When the session was last active, as a list has shown it that was read earlier. */
  timeInList({ sessionId, mtime }: StoredTranscript, readAt: number): number {
    return this.moves.get(sessionId)?.find(({ seenAt }) => seenAt > readAt)?.from ?? mtime;
  }

  async describe(file: StoredTranscript): Promise<SessionListItem | undefined> {
    const known = this.descriptions.get(file.path);
    if (known?.mtime === file.mtime) return known;
    this.descriptions.delete(file.path);
    const item = await describeTranscript(this.store, file);
    if (!item) return undefined;
    this.descriptions.set(file.path, item);
    for (const oldest of this.descriptions.keys()) {
      if (this.descriptions.size <= MAX_DESCRIPTIONS) break;
      this.descriptions.delete(oldest);
    }
    return item;
  }

  private async refresh(state: ArchiveState, revision: number): Promise<TranscriptList> {
    const folderTime = await this.readFolderTime(state);
    const known = this.lists.get(state);
    const isFresh =
      known?.folderTime === folderTime &&
      known.revision === revision &&
      Date.now() - known.readAt < KEPT_MS;
    if (known && isFresh) return known;
    const files = await listTranscriptsByTime(this.store, state);
    files.sort((a, b) => b.mtime - a.mtime || (a.sessionId < b.sessionId ? -1 : 1));
    const previous = this.lists.get(state);
    const readAt = Math.max(Date.now(), (previous?.readAt ?? 0) + 1);
    if (previous) this.noteMoves(previous, files, readAt);
    const byId = new Map(files.map(file => [file.sessionId, file]));
    const version = createVersion(files, folderTime, revision);
    const list = { files, byId, version, readAt, folderTime, revision };
    this.lists.set(state, list);
    return list;
  }

  private noteMoves(
    before: TranscriptList,
    after: readonly StoredTranscript[],
    seenAt: number,
  ): void {
    for (const [sessionId, moves] of this.moves) {
      const recent = moves.filter(move => seenAt - move.seenAt < REMEMBERED_MS);
      if (recent.length > 0) this.moves.set(sessionId, recent);
      else this.moves.delete(sessionId);
    }
    for (const { sessionId, mtime } of after) {
      const from = before.byId.get(sessionId)?.mtime;
      if (from === undefined || from === mtime) continue;
      this.moves.set(sessionId, [...(this.moves.get(sessionId) ?? []), { seenAt, from }]);
    }
  }

  private async readFolderTime(state: ArchiveState): Promise<number> {
    try {
      return (await stat(getChatsDirForState(this.store.storage, state))).mtimeMs;
    } catch {
      return 0;
    }
  }
}

function createVersion(
  files: readonly StoredTranscript[],
  folderTime: number,
  revision: number,
): string {
  const hash = createHash('sha256').update(`${folderTime} ${revision}`);
  hash.update(files.map(({ sessionId, mtime }) => `${sessionId}${mtime}`).join());
  return hash.digest('base64url');
}

/** Terminals write to their sessions, too, and tell nobody. */
const KEPT_MS = 10_000;
/** Whoever reads the list page by page is done by then. */
const REMEMBERED_MS = 10 * 60_000;
const MAX_DESCRIPTIONS = 2_000;
