import { createHash } from 'node:crypto';
import { resolve } from 'node:path';
import { foldCase } from '@tarn-code/core/utils/paths/paths';

/** The same after each start, so that links to a workspace stay valid. */
export function workspaceRegistrationId(workspaceCwd: string): string {
  const hash = createHash('sha256').update(normalizedScopePath(workspaceCwd)).digest('hex');
  return hash.slice(0, ID_LENGTH);
}

/** Two paths mean the same workspace when this is equal. Links are followed before. */
export function normalizedScopePath(path: string): string {
  return foldCase(resolve(path));
}

const ID_LENGTH = 16;
