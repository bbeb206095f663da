import { getEditDistance } from '@tarn-code/core/utils/text/editDistance';

/** The key that was probably meant, if one of them comes near enough. */
export function findClosestKey(input: string, keys: readonly string[]): string | undefined {
  const wanted = input.toLowerCase();
  let closest: { key: string; distance: number } | undefined;
  for (const key of keys) {
    // A stranger's key may be endless.
    if (Math.abs(wanted.length - key.length) > MAX_DISTANCE) continue;
    const distance = getEditDistance(wanted, key.toLowerCase());
    if (distance < (closest?.distance ?? MAX_DISTANCE + 1)) closest = { key, distance };
  }
  if (closest) return closest.key;
  // The right name in the wrong section.
  const inOtherSections = keys.filter(key => getName(key) === getName(input));
  return inOtherSections.length === 1 ? inOtherSections[0] : undefined;
}

const MAX_DISTANCE = 3;

function getName(key: string): string {
  return key.slice(key.lastIndexOf('.') + 1).toLowerCase();
}
