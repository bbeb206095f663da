/** How this copy came onto the machine decides how it gets a newer version. */
import { accessSync, constants, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import { getBootstrapPath, PACKAGE_NAME } from './managedInstallation.ts';
import { getStandaloneInstallInfo } from './standalone/installation.ts';
import { LATEST, SUDO_PREFIX } from './updateTexts.ts';

export type PackageManager =
  'npm' | 'yarn' | 'pnpm' | 'pnpx' | 'bun' | 'bunx' | 'homebrew' | 'standalone' | 'npx' | 'unknown';

export interface InstallationInfo {
  packageManager: PackageManager;
  isGlobal: boolean;
  isStandalone?: boolean;
  standaloneDir?: string;
  /** Both may hold the placeholder for the latest version. */
  updateMessage?: string;
  updateCommand?: string;
}

/** Whether this copy can install a new version by itself. */
export function canUpdateItself({
  packageManager,
  isGlobal,
  standaloneDir,
}: InstallationInfo): boolean {
  // The new version is put beside the old one, whose folder may belong to an administrator.
  if (standaloneDir !== undefined) return isWritable(dirname(standaloneDir));
  return packageManager === 'npm' && isGlobal;
}

export function getInstallationInfo(
  entryPath: string | undefined = getBootstrapPath(),
  isAutoUpdateOn = false,
): InstallationInfo {
  const realPath = resolveLinks(entryPath);
  if (!realPath) return { packageManager: 'unknown', isGlobal: false };
  return (
    getStandaloneInstallInfo(realPath, isAutoUpdateOn) ?? judgePath(realPath.replaceAll('\\', '/'))
  );
}

function resolveLinks(path: string | undefined): string | undefined {
  try {
    return path && realpathSync(path);
  } catch {
    return undefined;
  }
}

/** The first pattern that fits a path with slashes decides. */
const PLACES: ReadonlyArray<[RegExp, InstallationInfo]> = [
  [/\/_npx\//, runOnce('npx')],
  [/\/(?:pnpm\/dlx|dlx-\d+|\.pnpm\/_pnpx)/, runOnce('pnpx')],
  [/\/bunx-/, runOnce('bunx')],
  [
    /\/Cellar\/tarn-code\//,
    { packageManager: 'homebrew', isGlobal: true, updateCommand: 'brew upgrade tarn-code' },
  ],
  [/\/pnpm\/(?:global|\.pnpm)\//, installedGlobally('pnpm', 'pnpm add -g')],
  [/\/(?:yarn|\.yarn|Yarn\/Data)\/global\//, installedGlobally('yarn', 'yarn global add')],
  [/\/\.bun\/install\/global\//, installedGlobally('bun', 'bun add -g')],
  // Below `lib` or, on Windows, in a folder named after it lies what npm has installed for all projects.
  [/\/(?:lib|npm|nodejs)\/node_modules\//, installedGlobally('npm', 'npm install -g')],
  [
    /\/node_modules\//,
    {
      packageManager: 'npm',
      isGlobal: false,
      updateMessage: 'Tarn Code belongs to a project here. Update it with the packages there.',
    },
  ],
];

function runOnce(packageManager: PackageManager): InstallationInfo {
  const updateMessage = `The next start with ${packageManager} can get version ${LATEST}: ${packageManager} ${PACKAGE_NAME}@${LATEST}`;
  return { packageManager, isGlobal: false, updateMessage };
}

function installedGlobally(packageManager: PackageManager, install: string): InstallationInfo {
  const updateCommand = `${install} ${PACKAGE_NAME}@${LATEST}`;
  return { packageManager, isGlobal: true, updateCommand };
}

function judgePath(path: string): InstallationInfo {
  const info = PLACES.find(([pattern]) => pattern.test(path))?.[1];
  if (!info) return { packageManager: 'unknown', isGlobal: false };
  const { packageManager, isGlobal, updateCommand } = info;
  const isForRoot = packageManager === 'npm' && isGlobal && !isWritable(dirname(dirname(path)));
  if (!isForRoot || process.platform === 'win32') return info;
  return { packageManager, isGlobal, updateMessage: `${SUDO_PREFIX}sudo ${updateCommand}` };
}

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
