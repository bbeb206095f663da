import { existsSync } from 'node:fs';
import { join } from 'node:path';

export const DEFAULT_CONTEXT_FILENAME = 'TARN.md';

/**
 * Without a choice of the user, each folder's first one of these counts: many projects have written down
 * for all agents how they work. Names that the user has chosen count all.
 */
export const DEFAULT_CONTEXT_FILENAMES: readonly string[] = [DEFAULT_CONTEXT_FILENAME, 'AGENTS.md'];

/** Lies in a project's `.tarn` folder, for one user's eyes and not for the repository. */
export const LOCAL_CONTEXT_FILENAME = 'TARN.local.md';

/** The session, as far as it is asked here. */
export interface ContextFileNamesSource {
  getContextFileNames(): readonly string[];
}

/**
 * The names of a session's context files, the preferred one first. Without a session: the names of
 * all sessions of this process, for whoever has to protect such files or can't tell whose they are.
 */
export function getAllMemoryFilenames(session?: ContextFileNamesSource): string[] {
  return session ? cleanNames(session.getContextFileNames()) : cleanNames([...namesInUse]);
}

/** Called when a session begins to read its context files. */
export function rememberContextFileNames(names: readonly string[]): void {
  for (const name of cleanNames(names)) namesInUse.add(name);
}

/** The context file that a folder has, else the one to create there. */
export function resolvePreferredMemoryFile(
  folder: string,
  fallback: string,
  names: readonly string[] = getAllMemoryFilenames(),
): string {
  const existing = names.find(name => existsSync(join(folder, name)));
  return join(folder, existing ?? fallback);
}

const namesInUse = new Set<string>();

function cleanNames(names: readonly string[]): string[] {
  const cleaned = [...new Set(names.map(name => name.trim()).filter(Boolean))];
  return cleaned.length > 0 ? cleaned : [DEFAULT_CONTEXT_FILENAME];
}
