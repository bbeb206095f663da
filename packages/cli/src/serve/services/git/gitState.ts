/**
 * How the work trees of a workspace stand. In a large one git takes seconds to tell, so clients get the last
 * answer at once, and hear when it has changed.
 */
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { watchRepoIndex } from '@tarn-code/core/git/repository';
import {
  type GitWorkingTreeStatus,
  getGitWorkingTreeStatus,
} from '@tarn-code/core/git/workingTreeStatus';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { hostedService } from '../hostedService.ts';

export interface GitStatusDocument {
  v: 1;
  workspaceCwd: string;
  /** False outside of a repository, and while nothing is known yet. */
  available: boolean;
  status: GitWorkingTreeStatus | null;
  /** When git was asked last, in milliseconds since 1970. */
  checkedAt: number | null;
}

export const gitState = hostedService(
  'git state',
  (runtime: WorkspaceRuntime) => new GitState(runtime),
  state => state.close(),
);

class GitState {
  private readonly runtime: WorkspaceRuntime;
  private readonly folders = new Map<string, FolderState>();
  /** One `git status` at a time, also where there are several repositories. */
  private lastCheck: Promise<unknown> = Promise.resolve();

  constructor(runtime: WorkspaceRuntime) {
    this.runtime = runtime;
  }

  /** With `wait`, git is asked after this call has come. */
  async getStatus(folder: string, wait: boolean): Promise<GitStatusDocument> {
    const state = this.folders.get(folder) ?? this.addFolder(folder);
    this.watch(state);
    if (wait) await this.check(state);
    // To start a process takes longer than the answer.
    else setImmediate(() => void this.check(state).catch(() => {}));
    return state.document;
  }

  close(): void {
    for (const { stopWatching } of this.folders.values()) stopWatching?.();
    this.folders.clear();
  }

  private addFolder(folder: string): FolderState {
    const document = {
      v: 1,
      workspaceCwd: folder,
      available: false,
      status: null,
      checkedAt: null,
    } as const;
    const state: FolderState = { folder, document };
    this.folders.set(folder, state);
    const oldest = [...this.folders.values()].find(({ stopWatching }) => !stopWatching);
    if (this.folders.size > MAX_FOLDERS && oldest) this.folders.delete(oldest.folder);
    return state;
  }

  /** Callers that come before git has been started share its answer. */
  private check(state: FolderState): Promise<void> {
    if (state.nextCheck) return state.nextCheck;
    const check = this.lastCheck.then(() => {
      state.nextCheck = undefined;
      return this.askGit(state);
    });
    state.nextCheck = check;
    this.lastCheck = check.catch(() => {});
    return check;
  }

  private async askGit(state: FolderState): Promise<void> {
    const { trusted, generationGuard, bridge } = this.runtime;
    if (!generationGuard.isOpen) return;
    const status = await getGitWorkingTreeStatus(state.folder, { isTrusted: trusted });
    const { document: before } = state;
    state.document = { ...before, available: status !== null, status, checkedAt: Date.now() };
    if (sameWorkingTreeStatus(before.status, status) || !generationGuard.isOpen) return;
    bridge.publishWorkspaceEvent({ type: WORKSPACE_EVENTS.gitStatusChanged, data: state.document });
  }

  private watch(state: FolderState): void {
    clearTimeout(state.watchTimer);
    state.stopWatching ??= this.startWatching(state);
    state.watchTimer = setTimeout(() => state.stopWatching?.(), WATCH_MS);
    state.watchTimer.unref();
  }

  private startWatching(state: FolderState): () => void {
    let timer: NodeJS.Timeout | undefined;
    const stop = watchRepoIndex(state.folder, () => {
      // Git changes both files several times for one commit.
      clearTimeout(timer);
      timer = setTimeout(() => void this.check(state).catch(() => {}), SETTLING_MS);
      timer.unref();
    });
    return () => {
      stop?.();
      clearTimeout(timer);
      clearTimeout(state.watchTimer);
      state.stopWatching = undefined;
    };
  }
}

interface FolderState {
  readonly folder: string;
  document: GitStatusDocument;
  nextCheck?: Promise<void> | undefined;
  stopWatching?: (() => void) | undefined;
  watchTimer?: NodeJS.Timeout | undefined;
}

export function sameWorkingTreeStatus(
  one: GitWorkingTreeStatus | null,
  other: GitWorkingTreeStatus | null,
): boolean {
  return STATUS_FIELDS.every(name => one?.[name] === other?.[name]);
}

const STATUS_FIELDS = [
  'branch',
  'detached',
  'hasUpstream',
  'ahead',
  'behind',
  'staged',
  'unstaged',
  'untracked',
  'conflicted',
  'stashCount',
  'operation',
] as const satisfies ReadonlyArray<keyof GitWorkingTreeStatus>;

const WATCH_MS = 60_000;
const SETTLING_MS = 100;
const MAX_FOLDERS = 20;
