/*
 * Walks a folder on the disk depth first and gives its files with their contents in memory. One
 * budget is shared by all levels of the walk, so the limits hold for the package as a whole.
 */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFile } from '../../utils/files/regularFile.ts';
import {
  MAX_FILE_BYTES,
  normalizeRelativePath,
  SkillBudget,
  type SkillFile,
  SkillInstallError,
} from './installRules.ts';

/** Links are refused: they would copy other files of the user into a skill. */
export async function readSkillPackage(folder: string): Promise<SkillFile[]> {
  const budget = new SkillBudget();
  const files: SkillFile[] = [];
  const read = async (prefix: string): Promise<void> => {
    for (const { name } of await readdir(join(folder, prefix), { withFileTypes: true })) {
      const relativePath = prefix ? `${prefix}/${name}` : name;
      const path = join(folder, relativePath);
      const status = await lstat(path);
      if (name === '.git') continue;
      // Checked before going down, which also bounds the recursion: a folder at level 13 is
      // refused.
      if (status.isDirectory()) await read(normalizeRelativePath(relativePath));
      else if (status.isFile()) {
        // The size is counted before the content is read, so a file over the limit never gets into
        // memory.
        budget.takeFile(relativePath, status.size);
        files.push({ relativePath, content: readRegularFile(path, MAX_FILE_BYTES) });
      } else {
        throw new SkillInstallError(
          'invalid_skill_package',
          `The skill holds something that is no file: ${relativePath}`,
        );
      }
    }
  };
  await read('');
  return files;
}
