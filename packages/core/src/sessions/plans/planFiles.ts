/** A session's plan is a file, so that it outlives the conversation and people can read it. */
import { constants } from 'node:fs';
import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode, isNodeError } from '../../utils/errors/errors.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';

/** What the plans ask of a session. */
export interface PlanningSession {
  /** Inside the project. Without it plans lie in the user's own folder. */
  plansDirectory: string | undefined;
  /** Texts for the user. */
  warnings: string[];
  getTargetDir(): string;
  getSessionId(): string;
  getPlanFilePath(): string;
}

/** The project whose plans these are: also for a subagent that works in a folder of its own. */
export function getPlansAnchorTargetDir(config: PlanningSession): string {
  let owner = config;
  while (!Object.hasOwn(owner, 'plansDirectory')) owner = Object.getPrototypeOf(owner);
  return owner.getTargetDir();
}

export function getPlansDir(config: PlanningSession): string {
  return Storage.getPlansDir(getPlansAnchorTargetDir(config), config.plansDirectory);
}

export function getPlanFilePath(config: PlanningSession): string {
  const sessionId = config.getSessionId();
  assertSafePathSegment(sessionId);
  return join(getPlansDir(config), `${sessionId}.md`);
}

export async function savePlan(config: PlanningSession, text: string): Promise<void> {
  const path = config.getPlanFilePath();
  assertInsideProject(config, dirname(path));
  assertInsideProject(config, path);
  await mkdir(dirname(path), { recursive: true });
  await writePlan(path, text);
  try {
    // Another program may have put a link in place of a folder meanwhile.
    assertInsideProject(config, path);
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

/** Nothing when there is no plan. */
export async function loadPlan(config: PlanningSession): Promise<string | undefined> {
  const path = config.getPlanFilePath();
  assertInsideProject(config, dirname(path));
  assertInsideProject(config, path);
  try {
    return readRegularText(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/** Tells a user who has only now set the folder that his earlier plans are elsewhere. */
export async function addLegacyPlanLocationWarning(config: PlanningSession): Promise<void> {
  if (!config.plansDirectory?.trim()) return;
  try {
    const legacyDir = Storage.getPlansDir();
    const legacyNames = await getPlanFileNames(config, legacyDir);
    if (legacyNames.length === 0) return;
    const plansDir = getPlansDir(config);
    const names = new Set(await getPlanFileNames(config, plansDir));
    if (legacyNames.every(name => names.has(name))) return;
    config.warnings.push(
      `Warning: Saved plan files exist at ${legacyDir}, but plansDirectory is configured to use ${plansDir}. Move existing plan files to ${plansDir} if you want to keep using them.`,
    );
  } catch (error) {
    const message = `Failed to check legacy plan directory migration warning: ${getErrorMessage(error)}`;
    config.warnings.push(message);
    debugLogger.warn(message, error);
  }
}

export async function getPlanFileNames(config: PlanningSession, folder: string): Promise<string[]> {
  try {
    return (await readdir(folder)).filter(name => name.endsWith('.md'));
  } catch (error) {
    if (!isNodeError(error)) throw error;
    if (error.code === 'ENOENT') return [];
    if (error.code !== 'EACCES' && error.code !== 'EPERM') throw error;
    const message = `Failed to read plan directory ${folder}: ${getErrorMessage(error)}`;
    config.warnings.push(message);
    debugLogger.warn(message, error);
    return [];
  }
}

/** The user's own folder lies outside of every project. */
function assertInsideProject(config: PlanningSession, path: string): void {
  if (!config.plansDirectory?.trim()) return;
  if (Storage.isPathWithinDirectory(path, getPlansAnchorTargetDir(config))) return;
  throw new FatalConfigError(`Plan files must stay inside the project folder: ${path}`);
}

/** Never through a link: a cloned repository can bring one. */
async function writePlan(path: string, text: string): Promise<void> {
  try {
    await atomicWriteFile(path, text, { noFollow: true });
  } catch (error) {
    if (!hasErrorCode(error, 'EXDEV')) throw error;
    // A single file can be a mount of its own, as in containers. Nothing can take its place.
    const { O_WRONLY, O_CREAT, O_TRUNC, O_NOFOLLOW = 0 } = constants;
    const file = await open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW);
    try {
      await file.writeFile(text);
    } finally {
      await file.close();
    }
  }
}

const debugLogger = createDebugLogger('CONFIG');
