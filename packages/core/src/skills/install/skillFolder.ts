/** Puts a skill into its place: there is the old one or the new one, never half of one. */
import { lstat, mkdir, readdir, rename, rm, unlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { createInstallerFolderName, type SkillFile, SkillInstallError } from './installRules.ts';

export interface SkillPlace {
  /** The folder that holds skills. */
  root: string;
  name: string;
  /** Fails when nothing may be written any more. Called before each step. */
  assertCanCommit?: () => void;
}

/** Gives the folder of the skill. One of the same name is replaced. */
export async function installSkillFolder(
  { root, name, assertCanCommit = () => {} }: SkillPlace,
  files: readonly SkillFile[],
): Promise<string> {
  await ensureDirectoryWithoutSymlinks(root, assertCanCommit);
  await removeInstallArtifacts(root, name, assertCanCommit);
  const target = join(root, name);
  const prepared = join(root, createInstallerFolderName(name, 'installing'));
  const replaced = join(root, createInstallerFolderName(name, 'backup'));
  let isReplaced = false;
  try {
    for (const { relativePath, content } of files) {
      assertCanCommit();
      const path = join(prepared, relativePath);
      await mkdir(dirname(path), { recursive: true });
      await atomicWriteFile(path, content);
    }
    assertCanCommit();
    isReplaced = await moveIfPresent(target, replaced);
    await rename(prepared, target);
  } catch (error) {
    if (isReplaced) await rename(replaced, target);
    throw error;
  } finally {
    await rm(prepared, { recursive: true, force: true });
  }
  await removeFolder(replaced);
  return target;
}

/** People may keep a skill elsewhere, and link it. Then only the link goes. */
export async function removeFolder(folder: string): Promise<void> {
  const status = await lstat(folder).catch(() => undefined);
  if (status?.isSymbolicLink()) await unlink(folder);
  else await rm(folder, { recursive: true, force: true });
}

async function moveIfPresent(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false;
    throw error;
  }
}

/** What an install has left that was ended in the middle. A skill that was only moved aside comes back. */
export async function removeInstallArtifacts(
  root: string,
  name: string,
  assertCanCommit: () => void,
): Promise<void> {
  const parent = dirname(root);
  for (const [folder, prefix] of [
    [root, `.${name}`],
    [parent, `.${basename(root)}-${name}`],
  ] as const) {
    const leftOvers = (await readdir(folder)).filter(
      entry => entry.startsWith(`${prefix}.installing-`) || entry.startsWith(`${prefix}.backup-`),
    );
    const backup = leftOvers.find(entry => entry.startsWith(`${prefix}.backup-`));
    const isMissing = !(await lstat(join(root, name)).catch(() => undefined));
    if (backup && isMissing) {
      assertCanCommit();
      await rename(join(folder, backup), join(root, name));
    }
    await Promise.all(
      leftOvers.map(async entry => {
        assertCanCommit();
        await removeFolder(join(folder, entry));
      }),
    );
  }
}

/** A project may have put a link to another place where its skills belong. */
export async function ensureDirectoryWithoutSymlinks(
  directory: string,
  assertCanCommit: () => void,
): Promise<void> {
  const missing: string[] = [];
  for (let path = resolve(directory); ; path = dirname(path)) {
    const status = await lstat(path).catch(error => {
      if (hasErrorCode(error, 'ENOENT') && dirname(path) !== path) return undefined;
      throw error;
    });
    if (!status) {
      missing.unshift(path);
      continue;
    }
    if (status.isDirectory()) break;
    throw new SkillInstallError('unsafe_skill_path', `Unsafe Skill directory: ${path}`);
  }
  for (const path of missing) {
    assertCanCommit();
    await mkdir(path);
  }
}
