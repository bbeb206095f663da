import type { AcpSessionBridge } from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import type { WorkspaceFileSystemFactory } from '../files/workspaceFileSystem.ts';
import type { WorkspaceGenerationGuard } from './generationGuard.ts';

/** One workspace, as the daemon serves it at the moment. */
export interface WorkspaceRuntime {
  readonly workspaceId: string;
  /** The canonical path. */
  readonly workspaceCwd: string;
  /** The one that the daemon was started for. */
  readonly primary: boolean;
  readonly removable: boolean;
  displayName?: string | undefined;
  registrationIds: readonly string[];
  readonly provenance: WorkspaceProvenance;
  readonly trusted: boolean;
  readonly bridge: AcpSessionBridge;
  readonly generationGuard: WorkspaceGenerationGuard;
  /** In which programs for the workspace are started. */
  readonly env: NodeJS.ProcessEnv;
  /** As clients read and change them. */
  readonly files: WorkspaceFileSystemFactory;
  /** Below it lie the transcripts of its sessions. */
  readonly sessionRuntimeBaseDir: string;
}

/** "live-conversation" belongs to no project and hosts conversations that have none. */
export type WorkspaceProvenance = 'boot' | 'registered' | 'live-conversation';

export function isInternalWorkspaceRuntime({
  provenance,
}: Pick<WorkspaceRuntime, 'provenance'>): boolean {
  return provenance === 'live-conversation';
}
