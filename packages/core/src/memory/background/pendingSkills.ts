/**
 * Skills that the agent has written and that the user has not seen yet. They lie beside the project's
 * skills, so the model is not offered them, and one that he has accepted before stays as it was.
 */
import { randomUUID } from 'node:crypto';
import { cp, lstat, mkdir, readdir, realpath, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readManagedSkill } from '../../skills/curator/managedSkills.ts';
import { parseSkillContent } from '../../skills/parseSkill.ts';
import { SKILL_FILE_NAME, SKILL_NAME_PATTERN } from '../../skills/skillConfig.ts';
import {
  assertRealProjectSkillPath,
  getArchivedSkillsRoot,
  getPendingSkillsRoot,
  getProjectSkillsRoot,
} from '../../skills/skillPaths.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';

/**
 * Accepting and rejecting act on the folders around the two manifests, not on the name, which
 * comes from the manifest and may differ from the folder's.
 */
export interface PendingSkill {
  name: string;
  description: string;
  stagedManifestPath: string;
  /** Where it will lie. */
  finalManifestPath: string;
}

/** A copy of the agent's own skills, for one review to work on. */
export async function createWorkingCopy(projectRoot: string): Promise<string> {
  const pendingRoot = getPendingSkillsRoot(projectRoot);
  // The folder must exist before the check, since realpath fails on a missing one. The check in
  // turn must come before anything in it is deleted or written.
  await mkdir(pendingRoot, { recursive: true });
  await assertRealPendingRoot(projectRoot);
  await removeLeftCopies(pendingRoot);
  // A random name keeps reviews that run at the same time apart, and the prefix lets
  // removeLeftCopies recognise the folder later.
  const folder = join(pendingRoot, `${COPY_PREFIX}${randomUUID()}`);
  await mkdir(folder);
  const root = getProjectSkillsRoot(projectRoot);
  for (const name of await listExistingSkillDirNames(projectRoot)) {
    // Skills that readManagedSkill does not return are left out, so a review does not get them to
    // work on.
    if (!(await readManagedSkill(root, name))) continue;
    await cp(join(root, name), join(folder, name), {
      recursive: true,
      // A link would lead writes out of the copy.
      filter: async path => {
        // Asks about the link itself, which is neither folder nor file here. With stat, the answer
        // would describe its target, and the link would be copied.
        const status = await lstat(path);
        return status.isDirectory() || status.isFile();
      },
    });
  }
  return folder;
}

/** Keeps the skills of a finished review that can be used, and removes its folder. */
export async function stageReviewedSkills(
  workingCopy: string,
  touchedFiles: readonly string[],
  projectRoot: string,
): Promise<PendingSkill[]> {
  // The first part of the path below the copy is the skill's folder, so two files in "a" give "a"
  // once. Files outside give nothing. The separator in the comparison keeps a sibling folder whose
  // name merely begins alike from counting.
  const names = new Set(
    touchedFiles.flatMap(file =>
      file.startsWith(workingCopy + sep)
        ? (file.slice(workingCopy.length + 1).split(sep)[0] ?? [])
        : [],
    ),
  );
  const staged: string[] = [];
  for (const name of names) {
    const file = join(workingCopy, name, SKILL_FILE_NAME);
    // Each skill has its own try, so one that can't be used does not hold up the others.
    try {
      if (!(await readManagedSkill(workingCopy, name))) throw new Error('it is no automatic skill');
      parseSkillContent(readRegularText(file), file, 'project');
      const target = join(getPendingSkillsRoot(projectRoot), name);
      // A folder can't be renamed onto one that has contents, so an earlier pending version goes
      // first. That happens after the checks: a broken new version leaves the earlier one in
      // place.
      await rm(target, { recursive: true, force: true });
      await rename(join(workingCopy, name), target);
      staged.push(name);
    } catch (error) {
      log.warn(`A new skill can't be used: ${getErrorMessage(error)}`);
    }
  }
  // The list also holds skills of earlier reviews. The filter compares folder names, because those
  // are what was collected above.
  const pending = await listPendingSkills(projectRoot);
  return pending.filter(({ stagedManifestPath }) =>
    staged.includes(basename(dirname(stagedManifestPath))),
  );
}

/** Also those of earlier sessions. */
export async function listPendingSkills(projectRoot: string): Promise<PendingSkill[]> {
  const root = getPendingSkillsRoot(projectRoot);
  // A missing folder means that nothing is pending. Returning before the check is needed then,
  // because realpath would fail on it.
  const names = await readdir(root).catch(() => []);
  if (names.length === 0) return [];
  await assertRealPendingRoot(projectRoot);
  const skills = await Promise.all(names.sort().map(name => readManagedSkill(root, name)));
  return skills.flatMap(skill => {
    if (!skill) return [];
    const { directoryName, skillName: name, manifestPath: stagedManifestPath } = skill;
    const description = parseDescription(readRegularText(stagedManifestPath));
    // Built from the folder name, so that the skill replaces the one in the same folder.
    const finalManifestPath = join(
      getProjectSkillsRoot(projectRoot),
      directoryName,
      SKILL_FILE_NAME,
    );
    return { name, description, stagedManifestPath, finalManifestPath };
  });
}

/** Moves a skill to those that are used, in the place of an older one. */
export async function acceptPendingSkill(skill: PendingSkill, projectRoot: string): Promise<void> {
  const { name } = skill;
  const staged = dirname(skill.stagedManifestPath);
  const final = dirname(skill.finalManifestPath);
  // Without a staged folder, an existing final one is taken as accepted already, so a second call
  // does no harm. If both are missing, there is nothing to accept.
  if (!(await exists(staged))) {
    if (!(await exists(final))) {
      throw new Error(
        `Cannot accept "${name}": staged directory is missing and it is not in the skills root.`,
      );
    }
    log.debug(`Accept no-op "${name}": already in the skills library.`);
    return;
  }
  // Checked before the first folder is made or moved.
  await assertRealProjectSkillPath(final, projectRoot);
  await mkdir(dirname(final), { recursive: true });
  // The older version waits in the pending folder, outside the skills in use, until the new one is
  // in its place.
  const former = join(dirname(staged), `.former-${randomUUID()}`);
  const wasThere = await rename(final, former).then(
    () => true,
    error => {
      // No older version: a first acceptance, with nothing to put back later.
      if (hasErrorCode(error, 'ENOENT')) return false;
      throw error;
    },
  );
  try {
    await rename(staged, final);
  } catch (error) {
    // If the new skill can't be moved in, the older one returns to its place, and the caller still
    // gets the error.
    if (wasThere) await rename(former, final);
    throw error;
  }
  // Only now is the older version no longer needed for going back.
  await rm(former, { recursive: true, force: true });
  log.debug(`Accepted "${name}" into the skills library.`);
}

/**
 * Removes the whole staged folder, not just the manifest. Rejecting twice raises no error.
 */
export async function rejectPendingSkill({ stagedManifestPath }: PendingSkill): Promise<void> {
  await rm(dirname(stagedManifestPath), { recursive: true, force: true });
}

/** The names that the library holds. */
export async function listExistingSkillDirNames(projectRoot: string): Promise<string[]> {
  const root = getProjectSkillsRoot(projectRoot);
  const names = await readdir(root).catch(() => []);
  // A folder counts only if it has a manifest. Promise.all keeps the order, so the answers can be
  // matched to the names by index.
  const hasManifest = await Promise.all(
    names.map(name => exists(join(root, name, SKILL_FILE_NAME))),
  );
  return names.filter((_name, index) => hasManifest[index]).sort();
}

/** The names that the archive has taken. */
export async function listArchivedSkillDirNames(projectRoot: string): Promise<string[]> {
  const root = getArchivedSkillsRoot(projectRoot);
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  // A link takes a name just as a folder does. Names that don't fit the pattern for skills are
  // left out.
  return entries
    .filter(entry => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => name)
    .filter(name => SKILL_NAME_PATTERN.test(name))
    .sort();
}

/**
 * Reads one line of the header without a YAML parser. From `description: "Runs tests"` it takes
 * the part after the colon, trims it and drops the quotes, which gives Runs tests. Without a
 * header or such a line the result is empty.
 */
export function parseDescription(manifest: string): string {
  const header = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/.exec(manifest)?.[1] ?? '';
  const line = header.split(/\r?\n/).find(each => each.startsWith('description:'));
  const value = line?.slice('description:'.length).trim() ?? '';
  // The quotes must be the same at both ends; otherwise the value stays as written.
  return /^(["'])(.*)\1$/.exec(value)?.[2] ?? value;
}

/** Of reviews whose process was killed. Those of other sessions are younger. */
async function removeLeftCopies(pendingRoot: string): Promise<void> {
  for (const name of await readdir(pendingRoot)) {
    if (!name.startsWith(COPY_PREFIX)) continue;
    const path = join(pendingRoot, name);
    // Goes by the time of the folder itself. A younger one may belong to a review that is still
    // running.
    const isOld = Date.now() - (await lstat(path)).mtimeMs > LEFT_AFTER_MS;
    if (isOld) await rm(path, { recursive: true, force: true });
  }
}

const COPY_PREFIX = '.review-';
const LEFT_AFTER_MS = 24 * 60 * 60 * 1000;

/** What is done there is done unasked, and the repository may have brought a link. */
async function assertRealPendingRoot(projectRoot: string): Promise<void> {
  // The project's own path is resolved too, so a project that is reached through a link passes.
  // What must not be a link is the way from there to the pending folder.
  const expected = join(await realpath(projectRoot), TARN_DIR, basename(getPendingSkillsRoot('')));
  if ((await realpath(getPendingSkillsRoot(projectRoot))) !== expected) {
    throw new Error(`${getPendingSkillsRoot(projectRoot)} leads to another place.`);
  }
}

/**
 * Follows links, and takes any failure as absence, so a link to nothing does not exist here.
 */
async function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

const log = createDebugLogger('MEMORY');
