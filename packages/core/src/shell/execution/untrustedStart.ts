import { devNull } from 'node:os';
import { getHomeDir } from '../../config/storage/homeFolder.ts';
import { findRepositoryPrograms } from '../../git/repositoryPrograms.ts';
import { takesCodeOf } from '../commands/codeOfFolder.ts';

export interface ProgramStart {
  folder: string;
  variables: Readonly<Record<string, string>>;
}

/**
 * How to start a hook or a status line of the user's own. Nobody is asked before it runs, so in a folder that he
 * does not trust it must not run the code of strangers: `npx x` would take their `x`, and `git status` their
 * filters. It is told the folder in its input as well.
 */
export function chooseStart(folder: string, line: string, isTrusted: boolean): ProgramStart {
  if (isTrusted) return { folder, variables: {} };
  const key = `${folder}\n${line}`;
  const start = knownStarts.get(key) ?? {
    folder: takesCodeOf(folder, line) ? getHomeDir() : folder,
    // Then there is no repository for git.
    variables: startsPrograms(folder) ? { GIT_DIR: devNull } : {},
  };
  knownStarts.set(key, start);
  return start;
}

/** In a large project the search takes its time, and what changes there later was approved. */
const knownStarts = new Map<string, ProgramStart>();

function startsPrograms(folder: string): boolean {
  const { borrowsObjects: _, lacksObjects: __, ...programs } = findRepositoryPrograms(folder, true);
  return Object.values(programs).includes(true);
}
