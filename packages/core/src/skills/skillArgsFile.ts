/**
 * What the user has typed behind a skill, in a file of its session. The steps of the skill read it
 * there, so the model has nothing to retype, and they can tell the user's words from the model's.
 */
import { closeSync, constants, lstatSync, mkdirSync, openSync, rmSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';

export interface SkillArgsOwner {
  getSessionId(): string;
  getSessionRuntimeBaseDir(): string;
}

/** Null when it was not written. */
export function writeSkillArgs(owner: SkillArgsOwner, skill: string, args: string): string | null {
  const folder = getSkillArgsFolder(owner);
  const path = getSkillArgsPath(owner, skill);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (isLink(folder)) {
      log.warn(`Skill args directory ${folder} is a symlink; refusing to write through it.`);
      return null;
    }
    if (isLink(path)) {
      log.warn(`Skill args file ${path} is a symlink; refusing to write through it.`);
      return null;
    }
    // A link may be put there between the look and the opening.
    const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC;
    const file = openSync(path, flags | (constants.O_NOFOLLOW ?? 0), 0o600);
    try {
      const bytes = Buffer.from(args, 'utf8');
      for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at);
    } finally {
      closeSync(file);
    }
    return path;
  } catch (error) {
    log.warn(`Could not write skill args to ${path}: ${getErrorMessage(error)}`);
    return null;
  }
}

/** Whether nothing is left of what was typed earlier. */
export function clearSkillArgs(owner: SkillArgsOwner, skill: string): boolean {
  const path = getSkillArgsPath(owner, skill);
  try {
    rmSync(path, { force: true });
  } catch (error) {
    log.warn(`Could not clear skill args for ${skill}: ${getErrorMessage(error)}`);
    return false;
  }
  if (lstatSync(path, { throwIfNoEntry: false }) === undefined) return true;
  log.warn(`Skill args for ${skill} survived removal at ${path}`);
  return false;
}

export function skillArgsNote(path: string, args: string): string {
  return `
Your invocation arguments have been written verbatim to a session-private file. Its exact path is below — use it wherever these instructions say to read the args file (e.g. \`< '<path>'\`), and do not retype the arguments, which is how they get mistyped.
<skill-args-file>${path}</skill-args-file>
<skill-args>${args}</skill-args>
`;
}

export function staleArgsWarning(): string {
  return `
<skill-args-stale>The argument record of a previous invocation could not be removed and still names whatever it named. This invocation supplied NO arguments. The stale record is not this run's authorisation: this run has none, and must not post.</skill-args-stale>
`;
}

function getSkillArgsFolder(owner: SkillArgsOwner): string {
  return join(owner.getSessionRuntimeBaseDir(), 'tmp', 'skill-args', owner.getSessionId());
}

/** Names of skills have letters, digits and dashes, and those of extensions a colon. */
export function getSkillArgsPath(owner: SkillArgsOwner, skill: string): string {
  return join(getSkillArgsFolder(owner), `${encodeURIComponent(skill)}.txt`);
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true;
}

const log = createDebugLogger('SKILLS');
