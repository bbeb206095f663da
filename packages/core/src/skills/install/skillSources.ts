/** The files of a skill, wherever they come from. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { extractZipArchive } from '../../extensions/archive/zip.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { parseSkillContent } from '../parseSkill.ts';
import { SKILL_FILE_NAME, type SkillLevel } from '../skillConfig.ts';
import { downloadGitHubSkill, type GitHubOptions } from './githubFolder.ts';
import {
  createTooLargeError,
  normalizeRelativePath,
  SKILL_FOLDER_LIMITS,
  type SkillFile,
  SkillInstallError,
  type SkillInstallErrorCode,
} from './installRules.ts';
import { readSkillPackage } from './skillPackage.ts';

export type SkillSource =
  | { type: 'github'; url: string }
  | { type: 'folder'; path: string }
  | { type: 'archive'; contentBase64: string };

/** All paths are safe, and a `SKILL.md` lies at the top. */
export async function filesFromSource(
  source: SkillSource,
  options: GitHubOptions = {},
): Promise<SkillFile[]> {
  try {
    // The `await` has to stand inside the `try`: a rejected read would otherwise pass by the
    // `catch` without getting a code. Paths are normalized here for every source, so the search
    // for `SKILL.md` compares their final form.
    const files = (await readSource(source, options)).map(({ relativePath, content }) => ({
      relativePath: normalizeRelativePath(relativePath),
      content,
    }));
    if (files.some(({ relativePath }) => relativePath === SKILL_FILE_NAME)) return files;
    throw new SkillInstallError(
      'invalid_skill_package',
      `The skill has no ${SKILL_FILE_NAME} at its top`,
    );
  } catch (error) {
    // An error that already has a code keeps it: an archive that is too large stays a 413 and does
    // not become the general 400 for archives.
    if (error instanceof SkillInstallError) throw error;
    const [code, status] = FAILURES[source.type];
    throw new SkillInstallError(code, getErrorMessage(error), status, error);
  }
}

/**
 * For failures that come without a code of their own, such as a folder that can't be listed. 502
 * tells that the fault arose while fetching from GitHub, not in the request.
 */
const FAILURES: Readonly<Record<SkillSource['type'], [SkillInstallErrorCode, number]>> = {
  github: ['github_skill_download_failed', 502],
  folder: ['invalid_skill_folder', 400],
  archive: ['invalid_skill_package', 400],
};

async function readSource(source: SkillSource, options: GitHubOptions): Promise<SkillFile[]> {
  switch (source.type) {
    case 'github':
      return await downloadGitHubSkill(source.url, options);
    case 'folder':
      return await readSkillPackage(source.path);
    case 'archive':
      return await readZip(decodeBase64(source.contentBase64));
  }
}

/** Fails when the model could not use it, or would know it by another name. */
export function checkSkillName(files: readonly SkillFile[], name: string, level: SkillLevel): void {
  const file = files.find(({ relativePath }) => relativePath === SKILL_FILE_NAME);
  const text = file?.content.toString('utf8') ?? '';
  let found: string;
  try {
    found = parseSkillContent(text, SKILL_FILE_NAME, level).name;
  } catch (error) {
    const message = `Invalid skill file: ${getErrorMessage(error)}`;
    throw new SkillInstallError('invalid_skill_package', message);
  }
  // Compared exactly, so `Tides` in the file does not pass for `tides`.
  if (found === name) return;
  throw new SkillInstallError(
    'invalid_skill_package',
    `Skill name "${found}" does not match requested slug "${name}"`,
  );
}

async function readZip(archive: Buffer): Promise<SkillFile[]> {
  // A fresh folder for each call, so two archives read at once don't meet. The `finally` removes
  // it on failure too.
  const place = await mkdtemp(join(tmpdir(), 'tarn-skill-zip-'));
  try {
    const file = join(place, 'skill.zip');
    await writeFile(file, archive, { mode: 0o600 });
    const folder = join(place, 'skill');
    await extractZipArchive(file, folder, undefined, SKILL_FOLDER_LIMITS);
    // Read like any folder, so links and oversized files from an archive are refused as well. The
    // `await` finishes the reading before `finally` deletes the folder; the contents live on in
    // buffers.
    return takeOffTopFolder(await readSkillPackage(folder));
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

/** Many archives hold one folder with everything in it. */
function takeOffTopFolder(files: SkillFile[]): SkillFile[] {
  // With `tides/SKILL.md` and `tides/data/a.csv` the top is `tides/`, and `SKILL.md` and
  // `data/a.csv` remain. If `SKILL.md` comes first at the top, the prefix is `SKILL.md/`, which
  // fits no file, and all stays as it is. Only one level is taken off, and an empty list is given
  // back unchanged.
  const [first] = files;
  const top = `${first?.relativePath.split('/')[0]}/`;
  if (!first || !files.every(({ relativePath }) => relativePath.startsWith(top))) return files;
  return files.map(({ relativePath, content }) => ({
    relativePath: relativePath.slice(top.length),
    content,
  }));
}

export function decodeBase64(text: string): Buffer {
  // `Buffer.from` does not throw on characters that are no base64, so they are refused here. Empty
  // text, line breaks and the URL alphabet with `-` and `_` fail too.
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(text)) {
    throw new SkillInstallError('invalid_skill_source', 'Invalid base64 skill content');
  }
  const bytes = Buffer.from(text, 'base64');
  if (bytes.length <= MAX_SENT_BYTES) return bytes;
  throw createTooLargeError('Skill package exceeds the allowed size');
}

/** In base64, a body of 10 MB holds no more. */
const MAX_SENT_BYTES = 7 * 1024 * 1024;
