import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The root of this repository, found from the sources as well as from a bundle in its `build` folder. */
export const projectFolder = findProjectFolder(dirname(fileURLToPath(import.meta.url)));

/** The built program's entry file; `node` runs it. */
export const tarnProgram = join(projectFolder, 'build', 'package', 'index.js');

function findProjectFolder(folder: string): string {
  if (existsSync(join(folder, 'packages', 'testkit', 'package.json'))) return folder;
  const parent = dirname(folder);
  if (parent === folder) throw new Error('The testkit works only inside of its repository.');
  return findProjectFolder(parent);
}
