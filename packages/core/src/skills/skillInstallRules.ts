/** What holds for every way in which a skill comes from somewhere else. */
import { randomBytes } from 'node:crypto';

export const MAX_SKILL_DOWNLOAD_BYTES = 10 * 1024 * 1024;

/** Of a skill as it lies on the disk. */
export const SKILL_FOLDER_LIMITS = { maxBytes: 50 * 1024 * 1024, maxEntries: 500 };

/** It names the skill and its folder. Gives what is wrong with it. */
export function findSkillSlugFault(slug: string): string | undefined {
  if (/^[a-z0-9][a-z0-9_-]{0,63}$/i.test(slug)) return undefined;
  return `"${slug}" can't be the name of a skill: it has to begin with a letter or digit, and to hold only those, hyphens and underscores`;
}

/** Begins with a dot, so that nobody takes what is half there for a skill. */
export function createInstallerFolderName(slug: string, step: 'installing' | 'replaced'): string {
  return `.${slug}.${step}-${randomBytes(4).toString('hex')}`;
}
