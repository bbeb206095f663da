import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { getEditDistance } from '../utils/text/editDistance.ts';

/** What a colleague would say about a path that leads nowhere. Empty when there is nothing to say. */
export async function hintAtNeighbours(missing: string): Promise<string> {
  const folder = path.dirname(missing);
  const names = await readdir(folder).catch(() => undefined);
  if (!names) {
    const parent = await findExistingFolder(folder);
    return ` There is no folder ${folder}; the path ends at ${parent}.`;
  }
  const wanted = path.basename(missing).toLowerCase();
  const near = names
    .map(name => ({ name, distance: getEditDistance(wanted, name.toLowerCase()) }))
    .filter(({ name, distance }) => distance <= 2 || isSameStem(wanted, name.toLowerCase()))
    .sort((one, other) => one.distance - other.distance)
    .slice(0, MAX_NAMES)
    .map(({ name }) => name);
  const place = ` It was looked for in ${folder}`;
  return near.length > 0 ? `${place}, where there is: ${near.join(', ')}.` : `${place}.`;
}

function isSameStem(one: string, other: string): boolean {
  return path.parse(one).name === path.parse(other).name;
}

async function findExistingFolder(folder: string): Promise<string> {
  const parent = path.dirname(folder);
  const exists = await readdir(parent).then(
    () => true,
    () => false,
  );
  return exists || parent === folder ? parent : findExistingFolder(parent);
}

const MAX_NAMES = 3;
