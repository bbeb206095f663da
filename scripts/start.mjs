// npm start: brings libraries and program up to date, then becomes `tarn` in the caller's folder.
import { existsSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { projectRoot } from './build/freshness.mjs';
import { installWhenNeeded } from './install.mjs';

installWhenNeeded();
const { buildWhenNeeded } = await import('./build/build.mjs');
await buildWhenNeeded();

tellOfCommand();

// npm moves to the project folder before it runs a script, and leaves the former one here.
if (process.env.INIT_CWD) process.chdir(process.env.INIT_CWD);
removeTracesOfNpm();
const program = join(projectRoot, 'build', 'package', 'index.js');
process.argv[1] = program;
await import(pathToFileURL(program).href);

/** Once, and only to somebody who looks. */
function tellOfCommand() {
  const mark = join(projectRoot, 'build', 'command-was-told');
  if (!process.stdout.isTTY || existsSync(mark)) return;
  writeFileSync(mark, '');
  const folders = process.env.PATH?.split(delimiter) ?? [];
  if (folders.some(folder => existsSync(join(folder, 'tarn')))) return;
  const folder = join(projectRoot, 'build', 'package');
  console.log(`To have the command "tarn" everywhere: npm install --global ${folder}\n`);
}

/**
 * Or the commands that `tarn` runs would find the programs of this workspace before all others, and
 * each `npm` among them would go by the settings of this one.
 */
function removeTracesOfNpm() {
  const { env } = process;
  for (const name of Object.keys(env)) {
    // How libraries are reached is up to the machine.
    const isOfMachine = /^npm_config_(registry|cafile|(https?_)?proxy)$/.test(name);
    if (/^(npm_|INIT_CWD$)/.test(name) && !isOfMachine) delete env[name];
  }
  const programs = join('node_modules', '.bin');
  const isAdded = (/** @type {string} */ folder) =>
    folder.endsWith('node-gyp-bin') ||
    (folder.endsWith(programs) && projectRoot.startsWith(folder.slice(0, -programs.length)));
  const folders = env.PATH?.split(delimiter) ?? [];
  env.PATH = folders.filter(folder => !isAdded(folder)).join(delimiter);
}
