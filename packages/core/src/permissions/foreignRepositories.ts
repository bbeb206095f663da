import { hasOwnPrograms, hasOwnSettings } from '../git/repositoryPrograms.ts';
import { splitCommands } from '../shell/commands/commandSplitting.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { findNamedPlaces } from './namedPlaces.ts';

/**
 * Whether git may start hooks and programs of a repository that the line works in. In a folder that
 * nobody trusts, "git status" says nothing of them.
 */
export function mayStartRepositoryPrograms(line: string, directory: string): boolean {
  const programs = readStartedPrograms(line, directory);
  const placesOf = (names: RegExp) =>
    programs.filter(({ name }) => names.test(name)).flatMap(({ place }) => place.folders);
  // The steps of our own reviews run no hooks and filters, but they fetch.
  if (placesOf(/^(?:tarn|review)$/).some(hasOwnSettings)) return true;
  // GitHub's own program asks git, too.
  const places: Array<string | undefined> = placesOf(/^(?:git|gh)$/);
  if (places.length === 0) return false;
  places.push(...splitCommands(line).flatMap(command => findNamedPlaces(command, directory)));
  return places.some(place => place !== undefined && hasOwnPrograms(place));
}
