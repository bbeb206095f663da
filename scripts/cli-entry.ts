#!/usr/bin/env node
// The published `index.js`: settles what the whole program depends on, then starts it.
import { fileURLToPath } from 'node:url';
import { getCliVersion } from '../packages/cli/src/utils/version.ts';
import { getManagedNpmPin } from './managedInstallPin.ts';
import { preResolveTarnHome } from './tarnHome.ts';

const [argument, ...otherArguments] = process.argv.slice(2);
if ((argument === '--version' || argument === '-v') && otherArguments.length === 0) {
  // Scripts and editors ask this often, and loading anything more would take longer than the answer.
  process.stdout.on('error', (error: NodeJS.ErrnoException) => {
    // A reader that has left has what it wanted; a full disk has not.
    if (error.code !== 'EPIPE') process.exitCode = 1;
  });
  process.stdout.write(`${getCliVersion()}\n`);
} else {
  void start();
}

async function start(): Promise<void> {
  preResolveTarnHome();
  const pin = getManagedNpmPin(fileURLToPath(import.meta.url));
  // This copy can't start another installation. Whoever asked for one should learn what runs instead.
  if (pin?.version && process.env['DEBUG']) {
    process.stderr.write(
      `tarn ${pin.version} is pinned below ${pin.updateRoot}, but not started.\n`,
    );
  }
  const { loadChunk } = await import('./build/chunkLoader.ts');
  const { runCliEntryPoint } = loadChunk('#cli/cli') as typeof import('../packages/cli/src/cli.ts');
  await runCliEntryPoint();
}
