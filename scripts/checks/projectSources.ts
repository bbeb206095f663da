import { readdirSync, readFileSync } from 'node:fs';
import { listPackages } from '../packages.mjs';

export interface Source {
  /** Relative to the project. */
  file: string;
  text: string;
}

const packages = listPackages();

/** The folder of each package by its name. */
export const packageFolders: ReadonlyMap<string, string> = new Map(
  packages.map(({ name, folder }) => [name, folder]),
);

const packageSources = packages.map(({ folder }) => `${folder}/src`);

/** The TypeScript in some folders, by default that of all packages. Declarations alone are no program. */
export function readSources(...folders: string[]): Source[] {
  return (folders.length > 0 ? folders : packageSources)
    .flatMap(listFiles)
    .filter(file => /\.tsx?$/.test(file) && !file.endsWith('.d.ts'))
    .map(file => ({ file, text: readFileSync(file, 'utf8') }));
}

/** Files and folders at any depth. */
export function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .map(file => `${folder}/${file.replaceAll('\\', '/')}`)
      .filter(file => !file.includes('node_modules/'));
  } catch {
    // A package may begin without sources.
    return [];
  }
}
