import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { findGitRoot } from '@tarn-code/core/git/gitFolders';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

/** Where a project lies and what is in it, so that the voice model knows what the user talks about. */
export async function buildWorkspaceSection(cwd: string): Promise<string> {
  const gitRoot = findGitRoot(cwd);
  const lines = [
    `Current working directory: ${sanitizeLine(cwd)}`,
    `Working directory name: ${sanitizeLine(basename(cwd) || cwd)}`,
  ];
  if (gitRoot !== undefined) {
    lines.push(`Git root: ${sanitizeLine(gitRoot)}`);
    lines.push(`Git project: ${sanitizeLine(basename(gitRoot) || gitRoot)}`);
  }
  const trees = [['Working directory tree:', cwd]];
  if (gitRoot !== undefined && gitRoot !== cwd) trees.push(['Git root tree:', gitRoot]);
  for (const [heading = '', folder = ''] of trees) {
    const tree: string[] = [];
    await collectTreeLines(folder, 0, tree);
    if (tree.length > 0) lines.push('', heading, ...tree);
  }
  return lines.join('\n');
}

/** A folder that can't be read has no lines. Links are named and not followed. */
export async function collectTreeLines(
  folder: string,
  depth: number,
  lines: string[],
): Promise<void> {
  if (depth >= TREE_MAX_DEPTH) return;
  const found = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const entries = found
    .filter(({ name }) => !NOISY_NAMES.has(name))
    .sort(
      (one, other) =>
        Number(other.isDirectory()) - Number(one.isDirectory()) ||
        one.name.localeCompare(other.name),
    );
  const indent = '  '.repeat(depth);
  for (const entry of entries.slice(0, DIR_ENTRY_LIMIT)) {
    const isFolder = entry.isDirectory();
    lines.push(`${indent}- ${sanitizeLine(entry.name)}${isFolder ? '/' : ''}`);
    if (isFolder) await collectTreeLines(join(folder, entry.name), depth + 1, lines);
  }
  const rest = entries.length - DIR_ENTRY_LIMIT;
  if (rest > 0) lines.push(`${indent}- ... ${rest} more entries`);
}

const TREE_MAX_DEPTH = 3;
const DIR_ENTRY_LIMIT = 20;
const NOISY_NAMES: ReadonlySet<string> = new Set([
  '.DS_Store',
  '.cache',
  '.git',
  '.venv',
  '__pycache__',
  'build',
  'coverage',
  'dist',
  'node_modules',
  'target',
  'venv',
]);
