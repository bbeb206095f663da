// npm start: brings libraries and program up to date, then becomes `tarn` in the caller's folder.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { projectRoot } from './freshness.mjs';
import { installWhenNeeded } from './install.mjs';

installWhenNeeded();
const { buildWhenNeeded } = await import('./build.mjs');
await buildWhenNeeded();

// npm moves to the project folder before it runs a script, and leaves the former one here.
if (process.env.INIT_CWD) process.chdir(process.env.INIT_CWD);
const program = join(projectRoot, 'build', 'package', 'index.js');
process.argv[1] = program;
await import(pathToFileURL(program).href);
