#!/usr/bin/env node
// The published `index.js`: settles what the whole program depends on, then starts it. That may be a
// newer version, which an update has put beside this one.
import './heapOption.ts';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  findActivePackage,
  findInstalledPackage,
  getBootstrapPath,
  getLauncherRoot,
  getUpdateRoot,
  noteRunningVersion,
  setBootstrapPath,
} from '../packages/cli/src/updates/managedInstallation.ts';
import { getCliVersion } from '../packages/cli/src/utils/version.ts';
import { getManagedNpmPin } from './managedInstallPin.ts';
import { preResolveTarnHome, resolveTarnHome } from './tarnHome.ts';

/** Loads this version and gives what runs it. Called by the launcher of an older one, too. */
export async function loadProgram(): Promise<() => Promise<void>> {
  const { loadChunk } = await import('./build/chunkLoader.ts');
  const { runCliEntryPoint } = loadChunk('#cli/cli') as typeof import('../packages/cli/src/cli.ts');
  return runCliEntryPoint;
}

const ownPath = fileURLToPath(import.meta.url);
// Else the launcher that loads this file does the rest.
if (getBootstrapPath() === undefined) {
  setBootstrapPath(ownPath);
  start();
}

function start(): void {
  preResolveTarnHome();
  const managed = chooseVersion();
  const [argument, ...otherArguments] = process.argv.slice(2);
  if ((argument === '--version' || argument === '-v') && otherArguments.length === 0) {
    printVersion(managed?.version ?? getCliVersion());
  } else {
    void runVersion(managed);
  }
}

interface ManagedVersion {
  version: string;
  folder: string;
  launcherRoot: string;
}

/** All processes that this one starts run the same version, whatever is installed meanwhile. */
function chooseVersion(): ManagedVersion | undefined {
  const pin = getManagedNpmPin(ownPath);
  const updateRoot = pin?.updateRoot ?? getUpdateRoot(resolveTarnHome());
  const launcherRoot = getLauncherRoot(updateRoot, ownPath);
  const findActive = () => findActivePackage(launcherRoot, ownPath, getCliVersion());
  // A terminal that was opened by a session may outlive it, and the version that the session ran.
  const found =
    pin?.version === null
      ? undefined
      : ((pin && findInstalledPackage(launcherRoot, pin.version)) ?? findActive());
  const version = found ? found.version : null;
  process.env['TARN_CODE_MANAGED_NPM_PIN'] = JSON.stringify({
    bootstrap: ownPath,
    updateRoot,
    version,
  });
  return found ? { ...found, launcherRoot } : undefined;
}

/** Scripts and editors ask this often, and loading anything more would take longer than the answer. */
function printVersion(version: string): void {
  process.stdout.on('error', (error: NodeJS.ErrnoException) => {
    // A reader that has left has what it wanted; a full disk has not.
    if (error.code !== 'EPIPE') process.exitCode = 1;
  });
  process.stdout.write(`${version}\n`);
}

async function runVersion(managed: ManagedVersion | undefined): Promise<void> {
  const run = (managed && (await loadManaged(managed))) ?? (await loadProgram());
  await run();
}

async function loadManaged({
  version,
  folder,
  launcherRoot,
}: ManagedVersion): Promise<(() => Promise<void>) | undefined> {
  const takeBackNote = noteRunningVersion(launcherRoot, version);
  try {
    const other: { loadProgram: typeof loadProgram } = createRequire(ownPath)(
      join(folder, 'index.js'),
    );
    return await other.loadProgram();
  } catch (error) {
    takeBackNote();
    const reason = error instanceof Error ? error.message.split('\n', 1)[0] : String(error);
    process.stderr.write(
      `Version ${version} can't be started (${reason}). This is version ${getCliVersion()}.\n`,
    );
    return undefined;
  }
}
