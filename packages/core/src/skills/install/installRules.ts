/** What holds for every way in which a skill comes from somewhere else. */
import { randomBytes } from 'node:crypto';

/** Of a skill as it is fetched, everything together. */
export const MAX_SKILL_DOWNLOAD_BYTES = 10 * 1024 * 1024;
export const MAX_FILE_BYTES = 5 * 1024 * 1024;

/** Of a skill as it lies on the disk. */
export const SKILL_FOLDER_LIMITS = { maxBytes: 50 * 1024 * 1024, maxEntries: 500 };

const MAX_PATH_LENGTH = 512;
const MAX_PATH_DEPTH = 12;

/** Its `code` and `status` are told to programs; its message to the user. */
export class SkillInstallError extends Error {
  override readonly name = 'SkillInstallError';
  readonly code: SkillInstallErrorCode;
  /** As in HTTP. */
  readonly status: number;

  constructor(code: SkillInstallErrorCode, message: string, status = 400, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    this.status = status;
  }
}

export type SkillInstallErrorCode =
  | 'invalid_skill_name'
  | 'invalid_skill_source'
  | 'skill_package_too_large'
  | 'invalid_skill_package'
  | 'invalid_skill_folder'
  | 'github_skill_download_failed'
  | 'unsafe_skill_path';

export interface SkillFile {
  /** From the folder of the skill, with slashes. */
  relativePath: string;
  content: Buffer;
}

/** It names the skill and its folder. Gives what is wrong with it. */
export function findSkillSlugFault(slug: string): string | undefined {
  // A dot at the end is lost on Windows, and with it the folder. The other names are those of the installer.
  const isFolderName = /^[a-z0-9](?:[a-z0-9._-]{0,62}[a-z0-9_-])?$/i.test(slug);
  if (isFolderName && !/\.(?:installing|backup)-/.test(slug)) return undefined;
  return `"${slug}" can't be the name of a skill: it has to begin with a letter or digit, and to hold only those, dots, hyphens and underscores`;
}

/** Begins with a dot, so that what is half there is not taken for a skill. */
export function createInstallerFolderName(name: string, step: 'installing' | 'backup'): string {
  return `.${name}.${step}-${randomBytes(4).toString('hex')}`;
}

/** Packages may come from Windows. What leads out of the folder is refused. */
export function normalizeRelativePath(path: string): string {
  const normalized = path.replaceAll('\\', '/').replace(/^\.\//, '');
  const segments = normalized.split('/');
  const isSafe =
    normalized !== '' &&
    normalized.length <= MAX_PATH_LENGTH &&
    segments.length <= MAX_PATH_DEPTH &&
    segments.every(segment => segment !== '' && segment !== '.' && segment !== '..');
  if (isSafe && !normalized.includes('\0')) return normalized;
  throw new SkillInstallError('invalid_skill_package', `Invalid skill file path: ${path}`);
}

/** Bytes and files count together, however they come. */
export class SkillBudget {
  private bytesLeft = SKILL_FOLDER_LIMITS.maxBytes;
  private filesLeft = SKILL_FOLDER_LIMITS.maxEntries;

  takeFile(path: string, size: number): void {
    if (size > MAX_FILE_BYTES) throw createTooLargeError(`The file ${path} is too large`);
    this.bytesLeft -= size;
    if (--this.filesLeft < 0) throw createTooLargeError('The skill has too many files');
    if (this.bytesLeft < 0) {
      throw createTooLargeError('Skill package exceeds the allowed size');
    }
  }
}

export function createTooLargeError(message: string): SkillInstallError {
  return new SkillInstallError('skill_package_too_large', message, 413);
}
