import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The packages of this workspace: name and folder of each. Everything that goes through them asks here;
 * the list itself is `workspaces` in the manifest of the project, where npm reads it, too.
 *
 * @returns {{ name: string, folder: string }[]}
 */
export function listPackages(projectRoot = '.') {
  const { workspaces } = readManifest(projectRoot, '.');
  return workspaces.flatMap(pattern => {
    const parent = pattern.replace(/\/\*$/, '');
    if (parent === pattern) return [describe(projectRoot, pattern)];
    if (!existsSync(join(projectRoot, parent))) return [];
    return readdirSync(join(projectRoot, parent))
      .map(name => `${parent}/${name}`)
      .filter(folder => existsSync(join(projectRoot, folder, 'package.json')))
      .map(folder => describe(projectRoot, folder));
  });
}

/**
 * @param {string} projectRoot
 * @param {string} folder
 */
function describe(projectRoot, folder) {
  return { name: readManifest(projectRoot, folder).name, folder };
}

/**
 * @param {string} projectRoot
 * @param {string} folder
 * @returns {{ name: string, workspaces: string[] }}
 */
function readManifest(projectRoot, folder) {
  return JSON.parse(readFileSync(join(projectRoot, folder, 'package.json'), 'utf8'));
}
