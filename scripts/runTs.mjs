// Runs one TypeScript program of this workspace: node scripts/runTs.mjs <file.ts> [arguments...]
import { pathToFileURL } from 'node:url';
import { bundleScript } from './build/bundle.mjs';

const [file, ...programArguments] = process.argv.slice(2);
if (!file) throw new Error('Name the TypeScript file to run.');

const program = await bundleScript(file);
process.argv = [process.execPath, program, ...programArguments];
await import(pathToFileURL(program).href);
