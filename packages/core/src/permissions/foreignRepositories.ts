import { hasOwnPrograms } from '../git/repositoryPrograms.ts';
import { splitCommands } from '../shell/commands/commandSplitting.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { findNamedPlaces } from './namedPlaces.ts';

/**
 * Whether git may start hooks and programs of a repository that the line works in. In a folder that
 * nobody trusts, "git status" says nothing of them.
 */
export function mayStartRepositoryPrograms(line: string, directory: string): boolean {
  // GitHub's own program asks git, too.
  const programs = readStartedPrograms(line, directory).filter(({ name }) =>
    /^(?:git|gh)$/.test(name),
  );
  if (programs.length === 0) return false;
  const named = splitCommands(line).flatMap(command => findNamedPlaces(command, directory));
  const places = [...programs.flatMap(({ place }) => place.folders), ...named];
  return places.some(place => place !== undefined && hasOwnPrograms(place));
}
