import { mkdirSync } from 'node:fs';
import { devNull } from 'node:os';
import { join } from 'node:path';
import { resolveTarnHome } from '../../config/storage/homeFolder.ts';
import { findRepositoryPrograms } from '../../git/repositoryPrograms.ts';
import { checksFiles, followsInputToCode, takesCodeOf } from '../commands/codeOfFolder.ts';

export interface ProgramStart {
  folder: string;
  variables: Readonly<Record<string, string>>;
}

/**
 * How to start a hook or a status line of the user's own. Nobody is asked before it runs, so in a folder that he
 * does not trust it must not run the code of strangers: `npx x` would take their `x`, and `git status` their
 * filters. It is told the folder in its input as well. Nothing for one that would run that code wherever it starts.
 */
export function chooseStart(
  folder: string,
  line: string,
  isTrusted: boolean,
): ProgramStart | undefined {
  if (isTrusted) return { folder, variables: {} };
  const key = `${folder}\n${line}`;
  const start = knownStarts.has(key) ? knownStarts.get(key) : judgeStart(folder, line);
  knownStarts.set(key, start);
  return start;
}

/** In a large project the search takes its time, and what changes there later was approved. */
const knownStarts = new Map<string, ProgramStart | undefined>();

function judgeStart(folder: string, line: string): ProgramStart | undefined {
  if (checksFiles(folder, line) || followsInputToCode(folder, line)) return undefined;
  const hasPrograms = startsPrograms(folder);
  if (hasPrograms && NAMES_REPOSITORY.test(line)) return undefined;
  // Then there is no repository for git.
  const noRepository = { GIT_DIR: devNull };
  if (takesCodeOf(folder, line)) return { folder: makeEmptyFolder(), variables: noRepository };
  return { folder, variables: hasPrograms ? noRepository : {} };
}

/** Or forgets that there is none, as `env -i git status` does. */
const NAMES_REPOSITORY = /--git-dir|GIT_DIR|\benv (?:-\S+ ){0,9}-(?:\w*[iu]|-[iu]|(?= ))|\bsudo\b/;

/** In any other, such as the home folder, `npx x --fix .` would change files that the user never meant. */
function makeEmptyFolder(): string {
  const folder = join(resolveTarnHome(), 'tmp', 'elsewhere');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

function startsPrograms(folder: string): boolean {
  const { borrowsObjects: _, lacksObjects: __, ...programs } = findRepositoryPrograms(folder, true);
  return Object.values(programs).includes(true);
}
