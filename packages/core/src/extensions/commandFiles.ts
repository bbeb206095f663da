import { findDefinitionFiles } from '../files/definitionFiles.ts';

export interface CommandFile {
  /** "git:commit" for `git/commit.md`. */
  name: string;
  path: string;
}

/**
 * The files that people write as slash commands of their own, in the order of their names. Links that lead
 * out of `boundary` are not followed.
 */
export async function findCommandFiles(folder: string, boundary?: string): Promise<CommandFile[]> {
  const found = await findDefinitionFiles(folder, { ending: ENDING, boundary, isDeep: true });
  return found
    .map(({ path, names }) => ({ path, name: nameCommand(names) }))
    .sort((one, other) => (one.name < other.name ? -1 : 1));
}

function nameCommand(names: readonly string[]): string {
  return names
    .map(name => name.replaceAll(':', '_'))
    .join(':')
    .replace(ENDING, '');
}

// `.md` alone is no name.
const ENDING = /(?<=.)\.(?:md|toml)$/;
