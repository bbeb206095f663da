import { realpathSync } from 'node:fs';
import { normalize, resolve } from 'node:path';

/** The spellings under which a folder may appear in a rule: as given, and with links followed. */
export function getPathComparisonVariants(path: string): Set<string> {
  const variants = new Set([normalize(resolve(path))]);
  try {
    variants.add(normalize(realpathSync.native(path)));
  } catch {
    // What doesn't exist has only the one spelling.
  }
  return variants;
}

export function arePathsEquivalent(left: string, right: string): boolean {
  const variants = getPathComparisonVariants(right);
  return [...getPathComparisonVariants(left)].some(variant => variants.has(variant));
}
