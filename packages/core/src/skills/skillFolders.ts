import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as letOthersWork } from 'node:timers/promises';
import { leadsOutOf } from '../files/strayLinks.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { parseSkillContent } from './parseSkill.ts';
import { SKILL_FILE_NAME, type SkillConfig, SkillError, type SkillLevel } from './skillConfig.ts';
import { validateSymlinkTarget } from './skillPaths.ts';

export interface FoundSkills {
  skills: SkillConfig[];
  /** Why a file is left out, by its path. */
  errors: Map<string, SkillError>;
}

/** Why a file must stay away from the model, if so. A link may give it the name of a skill. */
type ExplainClosed = (filePath: string) => string | undefined;

/** Reads each folder that holds a skill. A missing root has none; any other failure is thrown. */
export async function readSkillsFolder(
  root: string,
  level: SkillLevel,
  explainClosed?: ExplainClosed,
): Promise<FoundSkills> {
  const names = await listSkillFolders(root);
  const files = names.map(name => join(root, name, SKILL_FILE_NAME));
  if (level !== 'project') return readSkillFiles(files, level, explainClosed);
  // `<project>/.tarn/skills`
  const projectRoot = dirname(dirname(root));
  const own = files.filter(file => !leadsOutOf(projectRoot, file));
  const found = await readSkillFiles(own, level, explainClosed);
  for (const file of files.filter(each => !own.includes(each))) {
    const reason = 'The skill is a link to a place outside of the project.';
    found.errors.set(file, new SkillError(reason, 'FILE_ERROR'));
  }
  return found;
}

/** Folders, and links to folders. What begins with a dot is half there: an install is at work on it. */
export async function listSkillFolders(root: string): Promise<string[]> {
  const entries = (await readEntries(root)).filter(({ name }) => !name.startsWith('.'));
  const isFolder = await Promise.all(
    entries.map(async entry =>
      entry.isSymbolicLink()
        ? (await validateSymlinkTarget(join(root, entry.name))).isValid
        : entry.isDirectory(),
    ),
  );
  return entries
    .filter((_entry, index) => isFolder[index])
    .map(({ name }) => name)
    .sort();
}

/** One bad file costs only itself. */
export async function readSkillFiles(
  paths: readonly string[],
  level: SkillLevel,
  explainClosed: ExplainClosed = () => undefined,
): Promise<FoundSkills> {
  const found: FoundSkills = { skills: [], errors: new Map() };
  for (const [index, path] of paths.entries()) {
    // Small files are read much faster one by one. Key presses must get through all the same.
    if (index % BATCH_SIZE === BATCH_SIZE - 1) await letOthersWork();
    try {
      const reason = explainClosed(path);
      if (reason !== undefined) throw new SkillError(reason, 'FILE_ERROR');
      const skill = readSkillFile(path, level);
      if (skill) found.skills.push(skill);
    } catch (error) {
      if (!(error instanceof SkillError)) throw error;
      found.errors.set(path, error);
    }
  }
  return found;
}

const BATCH_SIZE = 20;

/** Nothing for a folder without such a file: it may hold anything. */
function readSkillFile(path: string, level: SkillLevel): SkillConfig | undefined {
  let text: string;
  try {
    text = readRegularText(path, MAX_SKILL_BYTES);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw new SkillError(`Failed to read skill file: ${getErrorMessage(error)}`, 'FILE_ERROR');
  }
  return parseSkillContent(text, path, level);
}

const MAX_SKILL_BYTES = 1024 * 1024;

async function readEntries(root: string): Promise<Dirent[]> {
  try {
    return await readdir(root, { withFileTypes: true });
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}
