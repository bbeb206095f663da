// Needs nothing but Node.js and npm, so it works in a folder where nothing was ever installed.
import { execSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { projectRoot } from './build/freshness.mjs';

/** Installs the libraries if there are none, or if others are installed than the lock file names. */
export function installWhenNeeded() {
  const folder = join(projectRoot, 'node_modules');
  const stamp = join(folder, '.installed-lock-file');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lockFileHash()) return;

  console.error('Installing libraries...');
  // `ci` refuses a lock file that doesn't fit the manifests; `install` adds only what is missing.
  const command = existsSync(folder) ? 'install' : 'ci';
  // Where `NODE_ENV` says "production", npm leaves out what builds and tests the program.
  execSync(`npm ${command} --include=dev --include=optional`, {
    cwd: projectRoot,
    stdio: ['ignore', process.stderr, process.stderr],
  });
  writeFileSync(stamp, lockFileHash());
}

function lockFileHash() {
  const content = readFileSync(join(projectRoot, 'package-lock.json'));
  return createHash('sha256').update(content).digest('hex');
}

if (process.argv[1] === fileURLToPath(import.meta.url)) installWhenNeeded();
