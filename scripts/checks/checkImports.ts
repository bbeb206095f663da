import { readdirSync, readFileSync } from 'node:fs';
import { listPackages } from '../packages.mjs';
import { readSourceFile } from './importLines.ts';
import { findImportFaults } from './importRules.ts';

const packages = listPackages();
const folders = new Map(packages.map(({ name, folder }) => [name, folder]));
const sources = packages
  .flatMap(({ folder }) => listFiles(`${folder}/src`))
  .filter(file => /\.tsx?$/.test(file))
  .map(file => readSourceFile(file, readFileSync(file, 'utf8'), folders));

const faults = [...findUnlistedPackages(), ...findImportFaults(sources)];
for (const fault of faults) console.error(`${fault}\n`);
if (faults.length > 0) process.exitCode = 1;

/** Type check, tests and this check would pass them over without a word. */
function findUnlistedPackages(): string[] {
  const known = new Set([...folders.values()].map(folder => `${folder}/package.json`));
  return ['packages', 'mcp', 'skills']
    .flatMap(listFiles)
    .filter(file => file.endsWith('/package.json') && !/\/(?:src|fixtures)\//.test(file))
    .filter(file => !known.has(file))
    .map(file => `${file} is no package of this workspace: list its folder in package.json.`);
}

function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .map(file => `${folder}/${file.replaceAll('\\', '/')}`)
      .filter(file => !file.includes('node_modules/'));
  } catch {
    // A package may begin without sources.
    return [];
  }
}
