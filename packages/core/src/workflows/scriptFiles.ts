/** Where workflow scripts lie: those that people keep, and a copy of each that the model writes. */
import { lstat, mkdir, realpath, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import { findDefinitionFiles } from '../files/definitionFiles.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { atomicWriteFile } from '../utils/files/atomicWrite.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { isWithinRoot } from '../utils/paths/pathContainment.ts';

export interface WorkflowFilesHost {
  getStorage(): Storage;
}

export type WorkflowScope = 'project' | 'user';

export interface SavedWorkflow {
  name: string;
  scriptPath: string;
  source: WorkflowScope;
}

/**
 * Allows neither dots nor slashes, so a name with `.js` added stays a file directly in its folder.
 * The first character and up to 63 more make 64.
 */
const WORKFLOW_NAME_PATTERN = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;
/**
 * Checked before a run id is given to the storage to make a path from it.
 */
export const RUN_ID_PATTERN = /^wf_[0-9a-f]+$/;
const MAX_SCRIPT_BYTES = 4 * 1024 * 1024;

/** Of two with the same name the project's is listed. */
export async function listSavedWorkflows(config: WorkflowFilesHost): Promise<SavedWorkflow[]> {
  const found = new Map<string, SavedWorkflow>();
  // The scripts come with the project's first. Reversed, the project's are set last and replace
  // those of the user with the same name.
  for (const workflow of (await findSavedScripts(config)).reverse()) {
    if (WORKFLOW_NAME_PATTERN.test(workflow.name)) found.set(workflow.name, workflow);
  }
  return [...found.values()].sort((a, b) => a.name.localeCompare(b.name));
}

async function findSavedScripts(config: WorkflowFilesHost): Promise<SavedWorkflow[]> {
  // The folders are searched at the same time, but `Promise.all` keeps their order, on which the
  // precedence in `listSavedWorkflows` rests.
  const found = getSavedWorkflowDirs(config).map(async ({ dir, source }) => {
    // `<project>/.tarn/workflows`
    const boundary = source === 'project' ? dirname(dirname(dir)) : undefined;
    const files = await findDefinitionFiles(dir, { ending: /\.js$/, boundary });
    return files.map(({ path }) => ({ name: basename(path, '.js'), scriptPath: path, source }));
  });
  return (await Promise.all(found)).flat();
}

async function isSavedScript(path: string, config: WorkflowFilesHost): Promise<boolean> {
  // Compares the paths as they are written, without following links, so a link in a folder for
  // scripts counts under its own name.
  return (await findSavedScripts(config)).some(({ scriptPath }) => scriptPath === resolve(path));
}

export async function resolveSavedWorkflowNameForPath(
  scriptPath: string,
  config: WorkflowFilesHost,
): Promise<string | undefined> {
  const toName = (path: string) => {
    const name = basename(path, '.js');
    return WORKFLOW_NAME_PATTERN.test(name) ? name : undefined;
  };
  // It may be a link to a file with another name.
  if (await isSavedScript(scriptPath, config)) return toName(scriptPath);
  // From here on the real file decides: a path that leads into one of the folders by a link gets
  // the name of its target. Fails when the file doesn't exist.
  const script = await realpath(scriptPath);
  for (const { dir } of getSavedWorkflowDirs(config)) {
    // A folder that is a link or can't be resolved is passed over and doesn't end the search.
    const folder = (await isSymlinkedRoot(dir)) ? undefined : await realpath(dir).catch(() => {});
    if (folder && isWithinRoot(script, folder)) return toName(script);
  }
  return undefined;
}

/**
 * A bad name, an empty script and a file that is already there come back as values. Other failures
 * are thrown, that of a symlinked project folder among them.
 */
export type SaveResult =
  | { status: 'invalid-name' | 'empty-script'; error: string }
  | { status: 'exists' | 'saved'; name: string; scope: WorkflowScope; path: string };

export async function saveWorkflowScript(
  config: WorkflowFilesHost,
  request: { name: string; scope: WorkflowScope; script: string; overwrite?: boolean },
): Promise<SaveResult> {
  const { name, scope, script, overwrite = false } = request;
  if (!WORKFLOW_NAME_PATTERN.test(name)) {
    const error =
      'The name of a workflow has up to 64 letters, digits, hyphens and underscores, and begins with a letter or digit.';
    return { status: 'invalid-name', error };
  }
  if (!script.trim()) {
    return { status: 'empty-script', error: 'This run has no script source to save.' };
  }
  const isProject = scope === 'project';
  const dir = isProject
    ? config.getStorage().getProjectWorkflowsDir()
    : Storage.getUserWorkflowsDir();
  // Comes before the folder is made or anything is written. Only the project's folder is held to
  // this; that of the user may be a link.
  if (isProject && (await isSymlinkedRoot(dir))) {
    throw new Error(`refusing to save into a symlinked saved-workflow directory: '${dir}'.`);
  }
  const path = join(dir, `${name}.js`);
  await mkdir(dir, { recursive: true });
  try {
    // A cloned project may hold a link in its place, which leads to any file of the user.
    if (overwrite) await atomicWriteFile(path, script, { noFollow: isProject });
    else await writeFile(path, script, { flag: 'wx' });
    return { status: 'saved', name, scope, path };
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
    return { status: 'exists', name, scope, path };
  }
}

/** Fails for a file outside of the folders for scripts, unless it is one that the user has linked there. */
export async function readWorkflowFileSecurely(
  filePath: string,
  config: WorkflowFilesHost,
): Promise<string> {
  // Resolved first, so that the place where the file really lies is compared with the roots, and
  // not the path that was asked for.
  const file = await realpath(filePath);
  if (await isSavedScript(filePath, config)) return readRegularText(file, MAX_SCRIPT_BYTES);
  const roots: string[] = [];
  const refused: string[] = [];
  for (const root of getWorkflowScriptRoots(config)) {
    if (await isSymlinkedRoot(root)) refused.push(root);
    else roots.push(await realpath(root).catch(() => resolve(root)));
  }
  if (roots.some(root => isWithinRoot(file, root))) return readRegularText(file, MAX_SCRIPT_BYTES);
  const links =
    refused.length > 0 ? `; refused symlinked root${refused.length > 1 ? 's' : ''}: ` : '';
  throw new Error(
    `refusing to load a workflow file outside the workflow script roots (checked: ${roots.join(', ')}${links}${refused.join(', ')}): '${filePath}'.`,
  );
}

/** Gives the path of the copy, by which the run can be started again. */
export async function persistInlineWorkflowScript(
  config: WorkflowFilesHost,
  runId: string,
  script: string,
): Promise<string | null> {
  // A refused id, a symlinked folder or a failed write gives null and a warning instead of an
  // error, so callers must be ready to have no path.
  if (!RUN_ID_PATTERN.test(runId)) {
    logger.warn(`refusing to persist a script for run id: ${runId}`);
    return null;
  }
  const storage = config.getStorage();
  const path = storage.getInlineWorkflowScriptPath(runId);
  try {
    // Both the common folder and the one that holds the file are checked, and before `mkdir`, so
    // nothing is created behind a link.
    for (const root of [storage.getGeneratedWorkflowsDir(), dirname(path)]) {
      if (!(await isSymlinkedRoot(root))) continue;
      logger.warn(
        `refusing to persist an inline workflow script into a symlinked root: '${root}'.`,
      );
      return null;
    }
    await mkdir(dirname(path), { recursive: true });
    // Mode 0o600 lets only the owner read and write the copy.
    await atomicWriteFile(path, script, { mode: 0o600, forceMode: true, noFollow: true });
    return path;
  } catch (error) {
    logger.warn(`failed to persist inline workflow script for ${runId}:`, error);
    return null;
  }
}

export async function deleteInlineWorkflowScript(
  config: WorkflowFilesHost,
  runId: string,
): Promise<boolean> {
  if (!RUN_ID_PATTERN.test(runId)) return false;
  try {
    // With `force` a missing file is no error, so true means that no file is left, not that there
    // was one.
    await rm(config.getStorage().getInlineWorkflowScriptPath(runId), { force: true });
    return true;
  } catch (error) {
    logger.warn(`failed to delete inline workflow script for ${runId}:`, error);
    return false;
  }
}

/** False for a missing folder. */
export async function isSymlinkedRoot(dir: string): Promise<boolean> {
  // `lstat` looks at the entry itself, where `stat` would follow the link and never report one.
  return await lstat(dir).then(
    status => status.isSymbolicLink(),
    () => false,
  );
}

export function isGeneratedWorkflowScriptPath(
  scriptPath: string,
  config: WorkflowFilesHost,
): boolean {
  return isWithinRoot(scriptPath, config.getStorage().getGeneratedWorkflowsDir());
}

function getSavedWorkflowDirs(config: WorkflowFilesHost) {
  const project = { dir: config.getStorage().getProjectWorkflowsDir(), source: 'project' } as const;
  const user = { dir: Storage.getUserWorkflowsDir(), source: 'user' } as const;
  // In the home folder both are the same.
  return project.dir === user.dir ? [user] : [project, user];
}

function getWorkflowScriptRoots(config: WorkflowFilesHost): string[] {
  const saved = getSavedWorkflowDirs(config).map(({ dir }) => dir);
  return [...saved, config.getStorage().getGeneratedWorkflowsDir()];
}

const logger = createDebugLogger('WORKFLOW_FILES');
