import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Installs the program in an empty folder as its users do, but without network and so without its
 * optional libraries. Gives the path of the command.
 */
export function installPackedProgram(folder: string): string {
  const home = join(folder, 'installed');
  mkdirSync(home, { recursive: true });
  writeFileSync(join(home, 'package.json'), '{}');
  npm(['pack', '--pack-destination', folder], join('build', 'package'));
  const archive = readdirSync(folder).find(name => name.endsWith('.tgz'));
  if (!archive) throw new Error('npm pack left no archive.');
  const offline = ['--offline', '--omit=optional', '--cache', join(folder, 'npm-cache')];
  npm(['install', ...offline, join(folder, archive)], home);
  return join(home, 'node_modules', '.bin', 'tarn');
}

function npm(npmArguments: string[], cwd: string): void {
  execFileSync('npm', npmArguments, { cwd, stdio: 'pipe', shell: process.platform === 'win32' });
}
