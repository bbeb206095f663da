/**
 * The skills that the agent has written itself. They lie in the repository, which may come from
 * somebody else: nothing here follows a link, and no file is read without a limit.
 */
import { constants, type Stats } from 'node:fs';
import { lstat, open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { normalizeContent } from '../../utils/text/sanitizeText.ts';
import { SKILL_FILE_NAME, SKILL_NAME_PATTERN } from '../skillConfig.ts';

export interface ManagedSkill {
  directoryName: string;
  skillName: string;
  directoryPath: string;
  manifestPath: string;
  /** When its text was last changed; ISO 8601. */
  modifiedAt: string;
}

export function isManagedDirectoryName(name: string): boolean {
  return name.startsWith('auto-skill-') && SKILL_NAME_PATTERN.test(name);
}

/** Nothing for the text of a skill that people have written. */
export function parseAutoSkillName(content: string): string | undefined {
  // Read like any skill: else its text could be one of the agent here, and another one when it is used.
  const { frontMatter } = splitFrontMatter(normalizeContent(content));
  if (frontMatter === undefined) return undefined;
  const { source, name } = parseFrontMatter(frontMatter);
  const isManaged = source === 'auto-skill' && typeof name === 'string';
  return isManaged && SKILL_NAME_PATTERN.test(name) ? name : undefined;
}

/** Nothing when it is no skill of the agent, or there is anything suspicious about it. */
export async function readManagedSkill(
  root: string,
  directoryName: string,
): Promise<ManagedSkill | undefined> {
  if (!isManagedDirectoryName(directoryName)) return undefined;
  const directoryPath = join(root, directoryName);
  const manifestPath = join(directoryPath, SKILL_FILE_NAME);
  try {
    if (!(await lstat(directoryPath)).isDirectory()) return undefined;
    const { text, status } = await readRegularFileNoFollow(manifestPath, MAX_MANIFEST_BYTES);
    const skillName = parseAutoSkillName(text);
    if (!skillName) return undefined;
    const modifiedAt = status.mtime.toISOString();
    return { directoryName, skillName, directoryPath, manifestPath, modifiedAt };
  } catch {
    return undefined;
  }
}

export async function scanManagedSkills(root: string): Promise<ManagedSkill[]> {
  const status = await lstatIfPresent(root);
  if (!status) return [];
  if (!status.isDirectory()) throw new UnsafePathError(root);
  const entries = await readdir(root, { withFileTypes: true });
  const skills = await Promise.all(
    entries.filter(entry => entry.isDirectory()).map(({ name }) => readManagedSkill(root, name)),
  );
  return skills
    .filter(skill => skill !== undefined)
    .sort((a, b) => a.directoryName.localeCompare(b.directoryName));
}

export async function readRegularFileNoFollow(
  filePath: string,
  maxBytes: number,
): Promise<{ text: string; status: Stats }> {
  // Windows has none of the flags. There a link shows itself before it is opened.
  if (NO_FOLLOW === 0 && (await lstat(filePath)).isSymbolicLink()) {
    throw new UnsafePathError(filePath);
  }
  const file = await open(filePath, constants.O_RDONLY | NO_FOLLOW | NO_WAIT);
  try {
    const status = await file.stat();
    if (!status.isFile()) throw new UnsafePathError(filePath, 'not a regular file');
    if (status.size > maxBytes) {
      throw new Error(`Auto-skill curator file too large at ${filePath}.`);
    }
    return { text: await file.readFile('utf8'), status };
  } finally {
    await file.close().catch(() => {});
  }
}

export class UnsafePathError extends Error {
  override name = 'UnsafePathError';

  constructor(path: string, reason?: string, options?: ErrorOptions) {
    const detail = reason ? ` (${reason})` : '';
    super(`Auto-skill curator refuses unsafe path ${path}${detail}.`, options);
  }
}

export async function lstatIfPresent(path: string): Promise<Stats | undefined> {
  try {
    return await lstat(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

const MAX_MANIFEST_BYTES = 256 * 1024;
const { O_NOFOLLOW: NO_FOLLOW = 0, O_NONBLOCK: NO_WAIT = 0 }: Partial<typeof constants> = constants;
