/** What was made in the sandbox and may start programs outside of it. Not everything can be guarded. */
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { join, relative } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { findRepositoryPrograms } from '@tarn-code/core/git/repositoryPrograms';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { stripAnsiAndControl } from '@tarn-code/core/utils/text/sanitizeText';
import { SERVER_FILES } from './projectMounts.ts';

/** Gives a function that names what has come since. */
export function followNewPrograms(project: string): () => string[] {
  const start = Date.now();
  const isThere = (name: string) =>
    lstatSync(join(project, name), { throwIfNoEntry: false }) !== undefined;
  const missing = [...SERVER_FILES, '.git'].filter(name => !isThere(name));
  const hadPrograms = startsPrograms(project);
  const tasks = readScheduledTasks(project);
  return () => {
    const made = missing.filter(isThere);
    const inner = findInnerSettings(project, start);
    const isInner = !hadPrograms && !made.includes('.git') && startsPrograms(project);
    if (isInner && inner.length === 0) made.push('a repository inside of the project');
    made.push(...inner.slice(0, MAX_NAMED).map(stripAnsiAndControl));
    if (inner.length > MAX_NAMED) made.push('and more of the kind');
    if (readScheduledTasks(project) !== tasks) made.push('scheduled prompts');
    return made;
  };
}

const MAX_NAMED = 10;

/**
 * The trust in the project counts in its folders, too, where the user may start `tarn` or git next. Finds
 * their settings and hooks that were written since then.
 */
function findInnerSettings(project: string, start: number): string[] {
  const found: string[] = [];
  const folders = [project];
  for (let index = 0; index < folders.length && index < MAX_FOLDERS; index++) {
    const folder = folders[index] ?? '';
    for (const entry of listEntries(folder)) {
      const path = join(folder, entry.name);
      if (!INNER_SETTINGS.has(entry.name)) {
        if (entry.isDirectory() && entry.name !== 'node_modules') folders.push(path);
      } else if (folder !== project) {
        const isRepository = entry.name === '.git' && entry.isDirectory();
        const places = isRepository ? GIT_SETTINGS : ['.'];
        const isNew = places.some(place => wasWritten(join(path, place), start));
        if (isNew) found.push(relative(project, path));
      }
    }
  }
  if (folders.length > MAX_FOLDERS) found.unshift('more folders than could be looked at');
  return found;
}

const MAX_FOLDERS = 50_000;

const INNER_SETTINGS: ReadonlySet<string> = new Set(['.tarn', '.git', ...SERVER_FILES]);

/** The rest of a repository changes with each commit. */
const GIT_SETTINGS = ['config', 'config.worktree', 'commondir', 'hooks'];

function wasWritten(path: string, start: number): boolean {
  try {
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (!status) return false;
    // A folder that was moved here holds old files.
    if (status.ctimeMs >= start) return true;
    return (
      status.isDirectory() && listEntries(path).some(it => wasWritten(join(path, it.name), start))
    );
  } catch {
    // Its name may be too long for this, but not for a program that starts beside it.
    return true;
  }
}

function listEntries(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    // What the user can't read starts nothing either.
    return [];
  }
}

function startsPrograms(project: string): boolean {
  return Object.values(findRepositoryPrograms(project)).includes(true);
}

/** A session outside would work on them without its user. */
function readScheduledTasks(project: string): string {
  const path = new Storage(project).getScheduledTasksPath();
  try {
    return existsSync(path) ? readRegularText(path) : '';
  } catch (error) {
    // What is no file was not made by this program.
    return getErrorMessage(error);
  }
}
