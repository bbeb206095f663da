/** A standalone installation is one folder with the program, a runtime of its own and a command. */
import { lstatSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { InstallationInfo } from '../installKind.ts';
import { PACKAGE_NAME } from '../managedInstallation.ts';

/**
 * The keys are the values of `process.platform`, so a platform finds its list directly. Windows
 * lists both kinds although `detectTarget` picks only `win-x64`: an installation that holds the
 * ARM runtime is still recognised.
 */
const TARGETS = {
  darwin: ['darwin-arm64', 'darwin-x64'],
  linux: ['linux-arm64', 'linux-x64'],
  win32: ['win-arm64', 'win-x64'],
} as const;

export type StandaloneTarget = (typeof TARGETS)[keyof typeof TARGETS][number];

/**
 * `target` is unknown because it comes straight from a parsed manifest. A platform without an
 * entry, such as `freebsd`, gives false instead of failing.
 */
export function isStandaloneTargetForCurrentPlatform(
  target: unknown,
  platform: NodeJS.Platform = process.platform,
): boolean {
  // A map holds only its own entries, so no inherited property of an object can be taken for a
  // platform.
  const fitting: ReadonlyMap<string, readonly unknown[]> = new Map(Object.entries(TARGETS));
  return fitting.get(platform)?.includes(target) ?? false;
}

/** Which release runs here. */
export function detectTarget(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): StandaloneTarget {
  // Every Mac that is not `arm64` counts as x64, and Windows ignores the architecture. Linux has
  // to match exactly, so `linux` with `ia32` reaches the error at the end.
  if (platform === 'darwin') return arch === 'arm64' ? 'darwin-arm64' : 'darwin-x64';
  if (platform === 'win32') return 'win-x64';
  if (platform === 'linux' && arch === 'arm64') return 'linux-arm64';
  if (platform === 'linux' && arch === 'x64') return 'linux-x64';
  throw new Error(`Unsupported platform: ${platform}-${arch}`);
}

export function isWindowsTarget(target: string): boolean {
  return target.startsWith('win');
}

export function getRuntimePath(folder: string, target: string): string {
  return isWindowsTarget(target)
    ? join(folder, 'node', 'node.exe')
    : join(folder, 'node', 'bin', 'node');
}

export function getEntryPath(folder: string): string {
  return join(folder, 'lib', 'cli.js');
}

function getWrapperPath(folder: string, target: string): string {
  return join(folder, 'bin', isWindowsTarget(target) ? 'tarn.cmd' : 'tarn');
}

/**
 * The manifest must name this package and a target that fits the platform, and both the command
 * and the runtime must lie where that target puts them. Unreadable JSON or a missing file throws
 * inside the `try` and counts as no installation.
 */
export function isStandaloneInstallDir(folder: string): boolean {
  try {
    const { name, target } = JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'));
    if (name !== PACKAGE_NAME || !isStandaloneTargetForCurrentPlatform(target)) return false;
    return [getWrapperPath(folder, target), getRuntimePath(folder, target)].every(isRuntimeFile);
  } catch (error) {
    logger.debug('Standalone detection failed:', folder, error);
    return false;
  }
}

/** A link would lead to a runtime that the update does not replace. */
function isRuntimeFile(path: string): boolean {
  // `lstatSync` looks at the link itself, so a link is no regular file here. Outside Windows one
  // executable bit is enough: mode 0o755 passes, and 0o644 leaves 0 and fails.
  const status = lstatSync(path);
  return status.isFile() && (process.platform === 'win32' || (status.mode & 0o111) !== 0);
}

/** Nothing when the running script does not belong to such an installation. */
export function getStandaloneInstallInfo(
  entryRealPath: string,
  isAutoUpdateOn: boolean,
): InstallationInfo | undefined {
  // The script lies in `lib`.
  const folder = dirname(dirname(entryRealPath));
  // For `/opt/tarn/lib/cli.js` the folder is `/opt/tarn`. A script in `/opt/tarn/dist` gives the
  // same folder but fails the check for `lib`. Asking for the manifest first keeps other kinds of
  // installation from logging a failed detection.
  if (!isSamePathOrInside(entryRealPath, join(folder, 'lib')) || !hasManifest(folder)) {
    return undefined;
  }
  if (!isStandaloneInstallDir(folder)) return undefined;
  return {
    packageManager: 'standalone',
    isGlobal: true,
    isStandalone: true,
    standaloneDir: folder,
    updateMessage: isAutoUpdateOn
      ? 'Standalone install detected. Attempting to automatically update now...'
      : `Standalone install detected. Please rerun the standalone installer to update: ${getInstallerCommand()}`,
  };
}

function hasManifest(folder: string): boolean {
  // Only a missing entry gives undefined; other errors, such as a denied folder, still reach the
  // caller.
  return lstatSync(join(folder, 'manifest.json'), { throwIfNoEntry: false }) !== undefined;
}

export function getInstallerCommand(platform: NodeJS.Platform = process.platform): string {
  return platform === 'win32'
    ? `powershell -ExecutionPolicy Bypass -c "irm ${INSTALLER_URL}.ps1 | iex"`
    : `curl -fsSL ${INSTALLER_URL}.sh | bash`;
}

const INSTALLER_URL = 'https://download.lumeri.example/tarn-code/install';

export function isSamePathOrInside(candidate: string, parent: string): boolean {
  // The lookbehind lets a match start only at the first of several trailing separators, so a long
  // run of them is not tried again from each position. The root `/` becomes an empty string.
  const [inner, outer] = [candidate, parent].map(path => path.replace(/(?<![\\/])[\\/]+$/, ''));
  if (!outer) return candidate.startsWith('/');
  // The added slash keeps `/opt/tarn-old` from counting as inside `/opt/tarn`. The comparison is
  // purely textual: `..` is not resolved and letter case matters.
  return (
    inner === outer ||
    Boolean(inner?.replaceAll('\\', '/').startsWith(`${outer.replaceAll('\\', '/')}/`))
  );
}

const logger = createDebugLogger('UPDATE');
