/**
 * Orders names by their letters' codes, alike on every machine. `localeCompare` would load the rules of
 * the user's language first, which takes a fiftieth of a short run.
 */
export function compareNames(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
