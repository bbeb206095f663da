import { realpathSync } from 'node:fs';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getArtifactType, type WorkspaceArtifactKind } from './artifactKinds.ts';
import { isRecordableDerivedChild, shouldSkipDirectoryArtifactName } from './directoryExpansion.ts';
import { type LocatingSession, toCanonicalWorkspaceArtifactPath } from './workspaceLocator.ts';

export type ArtifactConfig = LocatingSession & Pick<Config, 'isRecordArtifactEnabled'>;

/** A type, not an interface: it has to fit where any record with a kind is taken. */
export type WorkspaceArtifact = {
  title: string;
  kind: WorkspaceArtifactKind | 'file';
  storage: 'workspace';
  workspacePath: string;
  mimeType?: string;
  sizeBytes: number;
  description?: string;
  managedId?: string;
  metadata?: Record<string, unknown>;
};

/** A written file becomes an artifact without being asked for, when it is one to look at. */
export function buildWorkspaceArtifactMetadata(
  config: ArtifactConfig,
  filePath: string,
  sizeBytes: number,
): WorkspaceArtifact | undefined {
  const file = resolveRecordedWorkspaceFile(config, filePath);
  if (!file) return undefined;
  const artifact = describeWorkspaceFile(file.filePath, file.workspacePath, sizeBytes);
  if (isRecordableDerivedChild(artifact.title, artifact.workspacePath)) return artifact;
  log.debug('workspace artifact skipped (safety checks)', filePath);
  return undefined;
}

export function resolveRecordedWorkspaceFile(
  config: ArtifactConfig,
  filePath: string,
): { filePath: string; workspacePath: string } | undefined {
  if (!config.isRecordArtifactEnabled()) return undefined;
  const [realFile, targetDir, projectRoot] = resolveAll(
    filePath,
    config.getTargetDir(),
    config.getStorage?.().getProjectRoot() ?? config.getTargetDir(),
  );
  if (!getArtifactType(realFile)) return undefined;
  const workspacePath = toCanonicalWorkspaceArtifactPath(realFile, targetDir, projectRoot);
  if (!workspacePath) return undefined;
  const isSkipped = workspacePath.split('/').slice(0, -1).some(shouldSkipDirectoryArtifactName);
  return isSkipped ? undefined : { filePath: realFile, workspacePath };
}

export function describeWorkspaceFile(
  filePath: string,
  workspacePath: string,
  sizeBytes: number,
): WorkspaceArtifact {
  const { kind = 'file', mimeType } = getArtifactType(filePath) ?? {};
  const title = path.basename(filePath);
  return {
    title,
    kind,
    storage: 'workspace',
    workspacePath,
    ...(mimeType && { mimeType }),
    sizeBytes,
  };
}

/** Compares like with like: when one path can't be resolved, none is. */
function resolveAll(...paths: [string, string, string]): [string, string, string] {
  try {
    const [file, targetDir, projectRoot] = paths;
    const resolve = realpathSync.native;
    return [resolve(file), resolve(targetDir), resolve(projectRoot)];
  } catch {
    return paths;
  }
}

const log = createDebugLogger('ARTIFACTS');
