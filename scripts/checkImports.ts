/*
 * Collects the TypeScript sources below `packages`, has their imports judged together, prints each
 * fault and lets the process end with code 1 if there is one.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readSourceFile } from './importLines.ts';
import { findImportFaults } from './importRules.ts';

/**
 * Backslashes are replaced first, since the filters here and below look for forward slashes only.
 */
const files = readdirSync('packages', { recursive: true, encoding: 'utf8' })
  .map(file => file.replaceAll('\\', '/'))
  .filter(file => !file.includes('node_modules/'));

const folders = new Map(
  files
    .filter(file => file.endsWith('/package.json') && !file.includes('/src/'))
    .map(file => [JSON.parse(read(file)).name, dirname(file)]),
);
const sources = files
  .filter(file => /\/src\/.*\.tsx?$/.test(file))
  .map(file => readSourceFile(file, read(file), folders));

const faults = findImportFaults(sources);
for (const fault of faults) console.error(`${fault}\n`);
if (faults.length > 0) process.exitCode = 1;

function read(file: string): string {
  return readFileSync(join('packages', file), 'utf8');
}
