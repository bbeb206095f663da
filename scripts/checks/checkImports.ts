/*
 * Parses the project's sources into their import lines and has the rules judge them all together.
 * Package files without a known package are reported first, in the same list.
 */
import { readSourceFile } from './importLines.ts';
import { findImportFaults } from './importRules.ts';
import { listFiles, packageFolders, readSources } from './projectSources.ts';

const sources = readSources().map(({ file, text }) => readSourceFile(file, text, packageFolders));
const faults = [...findUnlistedPackages(), ...findImportFaults(sources)];
for (const fault of faults) console.error(`${fault}\n`);
// Setting the exit code instead of calling `process.exit` lets pending output finish first.
if (faults.length > 0) process.exitCode = 1;

/** Tests, bundle and this check would pass them over without a word. */
function findUnlistedPackages(): string[] {
  const known = new Set([...packageFolders.values()].map(folder => `${folder}/package.json`));
  return ['packages', 'mcp', 'skills']
    .flatMap(listFiles)
    .filter(file => file.endsWith('/package.json') && !/\/(?:src|fixtures)\//.test(file))
    .filter(file => !known.has(file))
    .map(file => `${file} is no package of this workspace: list its folder in package.json.`);
}
