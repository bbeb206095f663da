/** A folder is recorded as the files that a reader may want to open in it. */
import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import {
  ARTIFACT_TITLE_MAX_LENGTH,
  ARTIFACT_WORKSPACE_PATH_MAX_LENGTH,
  hasControlCharacter,
  hasUnsafeDisplayPayload,
} from './artifactText.ts';

export interface DirectoryExpansion {
  /** Canonical workspace paths. */
  files: string[];
  /**
   * Set by the first recordable file beyond the limit. A folder with exactly 200 of them leaves it
   * false.
   */
  truncated: boolean;
  depthLimited: boolean;
  /**
   * Also set when the top folder itself can't be read; `files` is then empty and no error is
   * thrown.
   */
  unreadable: boolean;
  skippedUnrecordable: number;
}

type PathPredicate = (relativePath: string) => boolean;

/**
 * Walks depth first in the order of names, with files and folders mixed, so an unchanged folder
 * gives the same list again. The inner functions add to the one `expansion` object, through which
 * a full list also stops the outer loops.
 */
export async function expandDirectory(
  folder: string,
  workspacePath: string,
  signal: AbortSignal,
): Promise<DirectoryExpansion> {
  const expansion: DirectoryExpansion = {
    files: [],
    truncated: false,
    depthLimited: false,
    unreadable: false,
    skippedUnrecordable: 0,
  };
  await collect(folder, workspacePath, 0);
  return expansion;

  async function collect(directory: string, canonical: string, depth: number): Promise<void> {
    // Stands outside the catch for the listing, so an abort rejects the entire call and isn't
    // mistaken for an unreadable folder.
    signal.throwIfAborted();
    const entries = await listFolder(directory).catch(() => undefined);
    if (!entries) expansion.unreadable = true;
    const isRecordable: PathPredicate = it => isRecordableDerivedChild(path.basename(it), it);
    for (const entry of entries ?? []) {
      if (expansion.truncated) return;
      // Recorded paths are joined with `/` on every platform, while `inner` follows the platform
      // because it is used for reading.
      const child = `${canonical}/${entry.name}`;
      if (isWantedFile(entry)) addFile(child);
      else if (isWantedFolder(entry)) {
        const inner = path.join(directory, entry.name);
        // The top folder has depth 0, so `a/b/c/d/e/x.md` is still recorded, its folder having
        // depth 5. A folder `f` inside `e` is only probed, and the limit is reported if it may
        // hold something worth recording.
        if (depth < MAX_DIRECTORY_ARTIFACT_DEPTH) await collect(inner, child, depth + 1);
        else if (await hasRecordableDescendant(inner, child, DEPTH_BELOW_LIMIT, isRecordable)) {
          expansion.depthLimited = true;
        }
      }
    }
  }

  function addFile(file: string): void {
    // Names that can't be recorded are counted before the limit is looked at, so they neither use
    // up places nor mark the list as truncated.
    if (!isRecordableDerivedChild(path.basename(file), file)) expansion.skippedUnrecordable++;
    else if (expansion.files.length < MAX_DIRECTORY_ARTIFACTS) expansion.files.push(file);
    else expansion.truncated = true;
  }
}

/** What can't be looked into, or lies too deep, counts as holding something. */
export async function hasRecordableDescendant(
  directory: string,
  relativeDirectory: string,
  remainingDepth: number,
  accepts?: PathPredicate,
): Promise<boolean> {
  // Bounds the probing. Starting with 5, six levels are listed, and a wanted folder below them
  // counts as a hit without being read.
  if (remainingDepth < 0) return true;
  const entries = await listFolder(directory).catch(() => undefined);
  if (!entries) return true;
  for (const entry of entries) {
    const child = relativeDirectory ? `${relativeDirectory}/${entry.name}` : entry.name;
    if (isWantedFile(entry)) {
      // A file that `accepts` turns down doesn't end the search; a later one may still count.
      if (!accepts || accepts(child)) return true;
    } else if (isWantedFolder(entry)) {
      const inner = path.join(directory, entry.name);
      if (await hasRecordableDescendant(inner, child, remainingDepth - 1, accepts)) return true;
    }
  }
  return false;
}

/**
 * Blanks at either end lead to a refusal, not to trimming, because the trimmed text would no
 * longer be the path of that file.
 */
export function isRecordableDerivedChild(title: string, workspacePath: string): boolean {
  return (
    title !== '' &&
    title.length <= ARTIFACT_TITLE_MAX_LENGTH &&
    workspacePath.length <= ARTIFACT_WORKSPACE_PATH_MAX_LENGTH &&
    [title, workspacePath].every(
      text => text === text.trim() && !hasControlCharacter(text) && !hasUnsafeDisplayPayload(text),
    )
  );
}

export function shouldSkipDirectoryArtifactName(name: string): boolean {
  return name.startsWith('.') || SKIPPED_FOLDERS.has(name);
}

export function formatDirectoryExpansion(
  { workspacePath, resolvedPath }: { workspacePath: string; resolvedPath: string },
  expansion: DirectoryExpansion,
): string {
  const { files, truncated, depthLimited, unreadable, skippedUnrecordable } = expansion;
  // A note whose condition doesn't hold leaves `false` in the list, which the filter removes
  // before joining.
  return [
    `Expanded directory "${workspacePath}" into ${files.length} artifacts.`,
    'status: available',
    `workspacePath: ${workspacePath}`,
    `resolvedPath: ${resolvedPath}`,
    'files:',
    ...files.map(file => `- ${file}`),
    truncated && `Recorded the first ${files.length} files.`,
    depthLimited && `Skipped files deeper than ${MAX_DIRECTORY_ARTIFACT_DEPTH} directory levels.`,
    unreadable && 'Skipped subdirectories that could not be read.',
    skippedUnrecordable > 0 &&
      `Skipped ${skippedUnrecordable} files whose names cannot be recorded as artifact titles.`,
  ]
    .filter(line => line !== false)
    .join('\n');
}

async function listFolder(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  // Compares code units and not by locale, so the order, and with it which files fit under the
  // limit, doesn't depend on language settings. Names within a folder differ, so no case for
  // equality is needed.
  return entries.toSorted((a, b) => (a.name < b.name ? -1 : 1));
}

/**
 * Leaves out hidden files and the `~$` files that office programs keep beside an open document.
 */
function isWantedFile(entry: Dirent): boolean {
  return entry.isFile() && !/^(?:\.|~\$)/.test(entry.name);
}

/** Links are neither files nor folders here, so nothing leads out of the folder. */
function isWantedFolder(entry: Dirent): boolean {
  return entry.isDirectory() && !shouldSkipDirectoryArtifactName(entry.name);
}

export const MAX_DIRECTORY_ARTIFACT_DEPTH = 5;
export const MAX_DIRECTORY_ARTIFACTS = 200;
const DEPTH_BELOW_LIMIT = 5;
const SKIPPED_FOLDERS: ReadonlySet<string> = new Set([
  'node_modules',
  'dist',
  'build',
  'target',
  '__pycache__',
  'venv',
]);
