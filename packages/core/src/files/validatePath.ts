import { statSync } from 'node:fs';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { directoryKinds } from './pathCaches.ts';
import type { WorkspaceContext } from './workspaceContext.ts';

export interface ValidatePathOptions {
  allowFiles?: boolean;
  /** Paths outside the workspace pass without a look at them. */
  allowExternalPaths?: boolean;
}

/** Refuses a path that a tool may not work on; takes an absolute one. */
export function validatePath(
  config: { getWorkspaceContext(): WorkspaceContext },
  file: string,
  { allowFiles = false, allowExternalPaths = false }: ValidatePathOptions = {},
): void {
  if (!config.getWorkspaceContext().isPathWithinWorkspace(file)) {
    if (allowExternalPaths) return;
    throw new Error('Path is not within workspace');
  }
  const isDirectory = directoryKinds.remember(file, () => readKind(file));
  if (!allowFiles && !isDirectory) throw new Error(`Path is not a directory: ${file}`);
}

function readKind(file: string): boolean {
  try {
    return statSync(file).isDirectory();
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) {
      throw new Error(`Path does not exist: ${file}`);
    }
    throw error;
  }
}
