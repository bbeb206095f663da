import {
  createWorkspaceGenerationGuard,
  type WorkspaceGenerationGuard,
} from './generationGuard.ts';
import { isInternalWorkspaceRuntime, type WorkspaceRuntime } from './workspaceRuntime.ts';

/** A workspace that the daemon manages. It outlives the runtimes that serve it one after the other. */
export interface WorkspaceRegistryEntry {
  readonly workspaceId: string;
  readonly workspaceCwd: string;
  readonly primary: boolean;
  readonly internal: boolean;
  displayName?: string | undefined;
  registrationIds: readonly string[];
  state: WorkspaceState;
  current?: WorkspaceGeneration | undefined;
  /** Numbers of generations are never used again. */
  lastGenerationId: number;
  /** Of the trust policy that the workspace is meant to run under, and of the one that it does. */
  configuredRevision: string;
  appliedRevision: string;
  applyError?: Error | undefined;
}

/**
 * "transitioning": a new runtime is being built. "draining": the workspace is being removed, and what
 * runs in it may come to its end. "blocked": no runtime could be built.
 */
export type WorkspaceState = 'active' | 'transitioning' | 'draining' | 'blocked';

export interface WorkspaceGeneration {
  readonly generationId: number;
  readonly policyRevision: string;
  readonly runtime: WorkspaceRuntime;
  readonly guard: WorkspaceGenerationGuard;
}

export class WorkspaceRegistry {
  private readonly entries = new Map<string, WorkspaceRegistryEntry>();

  /** The first runtime of a workspace. */
  add(runtime: WorkspaceRuntime, policyRevision: string): WorkspaceRegistryEntry {
    const { workspaceId, workspaceCwd, primary, displayName, registrationIds } = runtime;
    if (this.entries.has(workspaceId))
      throw new Error(`Workspace ${workspaceId} is there already.`);
    const entry: WorkspaceRegistryEntry = {
      workspaceId,
      workspaceCwd,
      primary,
      internal: isInternalWorkspaceRuntime(runtime),
      displayName,
      registrationIds,
      state: 'transitioning',
      lastGenerationId: 0,
      configuredRevision: policyRevision,
      appliedRevision: policyRevision,
    };
    this.activateReplacementRuntime(entry, runtime, policyRevision);
    this.entries.set(workspaceId, entry);
    return entry;
  }

  remove({ workspaceId }: WorkspaceRegistryEntry): void {
    this.entries.delete(workspaceId);
  }

  activateReplacementRuntime(
    entry: WorkspaceRegistryEntry,
    runtime: WorkspaceRuntime,
    policyRevision: string,
  ): WorkspaceGeneration {
    if (entry.state !== 'transitioning') {
      throw new Error('Replacement runtime can only activate a transitioning entry.');
    }
    const isSame =
      runtime.workspaceId === entry.workspaceId &&
      runtime.workspaceCwd === entry.workspaceCwd &&
      runtime.primary === entry.primary &&
      isInternalWorkspaceRuntime(runtime) === entry.internal;
    if (!isSame) throw new Error('Replacement runtime identity does not match entry.');

    runtime.displayName = entry.displayName;
    runtime.registrationIds = [...entry.registrationIds];
    const generation: WorkspaceGeneration = {
      generationId: entry.lastGenerationId + 1,
      policyRevision,
      runtime,
      guard: runtime.generationGuard ?? createWorkspaceGenerationGuard(),
    };
    entry.lastGenerationId = generation.generationId;
    entry.current = generation;
    entry.configuredRevision = policyRevision;
    entry.appliedRevision = policyRevision;
    entry.state = 'active';
    entry.applyError = undefined;
    return generation;
  }

  get primaryEntry(): WorkspaceRegistryEntry {
    const primary = this.listManagedEntries().find(entry => entry.primary);
    if (!primary) throw new Error('The daemon has no workspace yet.');
    return primary;
  }

  // Workspaces of the user, in any state

  listEntries(): WorkspaceRegistryEntry[] {
    return this.listManagedEntries().filter(({ internal }) => !internal);
  }

  getEntryByWorkspaceId(workspaceId: string): WorkspaceRegistryEntry | undefined {
    return this.listEntries().find(entry => entry.workspaceId === workspaceId);
  }

  getEntryByWorkspaceCwd(workspaceCwd: string): WorkspaceRegistryEntry | undefined {
    return this.listEntries().find(entry => entry.workspaceCwd === workspaceCwd);
  }

  // What serves them now

  getByWorkspaceId(workspaceId: string): WorkspaceRuntime | undefined {
    return this.list().find(runtime => runtime.workspaceId === workspaceId);
  }

  getByWorkspaceCwd(workspaceCwd: string): WorkspaceRuntime | undefined {
    return this.list().find(runtime => runtime.workspaceCwd === workspaceCwd);
  }

  list(): WorkspaceRuntime[] {
    return this.listEntries().flatMap(getActiveRuntime);
  }

  /** The conversations without a project included. */
  listAll(): WorkspaceRuntime[] {
    return this.listManagedEntries().flatMap(getActiveRuntime);
  }

  // All that the daemon has to look after, also while it ends

  listManagedEntries(): WorkspaceRegistryEntry[] {
    return [...this.entries.values()];
  }

  listManaged(): WorkspaceRuntime[] {
    return this.listManagedEntries().flatMap(({ current }) => current?.runtime ?? []);
  }

  getManagedEntryByWorkspaceId(workspaceId: string): WorkspaceRegistryEntry | undefined {
    return this.entries.get(workspaceId);
  }

  getManagedEntryByWorkspaceCwd(workspaceCwd: string): WorkspaceRegistryEntry | undefined {
    return this.listManagedEntries().find(entry => entry.workspaceCwd === workspaceCwd);
  }

  getManagedByWorkspaceId(workspaceId: string): WorkspaceRuntime | undefined {
    return this.entries.get(workspaceId)?.current?.runtime;
  }

  getManagedByWorkspaceCwd(workspaceCwd: string): WorkspaceRuntime | undefined {
    return this.getManagedEntryByWorkspaceCwd(workspaceCwd)?.current?.runtime;
  }

  /** The runtime in which a session is live. */
  resolveLiveSessionOwner(sessionId: string): WorkspaceRuntime | undefined {
    return this.listManaged().find(({ bridge }) => bridge.hasSession(sessionId));
  }
}

export function getActiveRuntime({ state, current }: WorkspaceRegistryEntry): WorkspaceRuntime[] {
  return state === 'active' && current ? [current.runtime] : [];
}
