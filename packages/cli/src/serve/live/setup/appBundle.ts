/** The companion program on the disk: whether it is the maker's own, and how it gets there. */
import { lstat, mkdtemp, readdir, readlink, rename, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';
import { VERSION_PATTERN } from '../../../updates/managedInstallation.ts';
import { LIVE_HOST_BUNDLE_ID } from '../host/hostFrames.ts';

/** Programs of macOS. */
export const APP_TOOLS = {
  codesign: '/usr/bin/codesign',
  spctl: '/usr/sbin/spctl',
  plutil: '/usr/bin/plutil',
  ditto: '/usr/bin/ditto',
  open: '/usr/bin/open',
};

export interface AppChecks {
  /** Who has to have signed it: "Developer ID Application: Tarn (ABCDE12345)". */
  identity: string | undefined;
  tools?: typeof APP_TOOLS;
}

/** Others may have changed it since it was installed, so this comes before each start as well. */
export async function inspectApp(
  appPath: string,
  { identity, tools = APP_TOOLS }: AppChecks,
): Promise<{ version: string }> {
  const found = await lstat(appPath);
  if (!found.isDirectory()) {
    throw new Error('Tarn Live Host installation is not a regular app bundle.');
  }
  const infoFile = join(appPath, 'Contents', 'Info.plist');
  const info = parseJson(await run(tools.plutil, ['-convert', 'json', '-o', '-', infoFile]));
  if (readText(info, 'CFBundleIdentifier') !== LIVE_HOST_BUNDLE_ID) {
    throw new Error('Tarn Live Host bundle identity is invalid.');
  }
  const version = readText(info, 'CFBundleShortVersionString') ?? '';
  if (!VERSION_PATTERN.test(version)) throw new Error('Tarn Live Host version is invalid.');
  await run(tools.codesign, ['--verify', '--deep', '--strict', '--verbose=2', appPath]);
  const details = await run(tools.codesign, ['-dv', '--verbose=4', appPath]);
  if (!isSignedBy(details, identity)) {
    throw new Error('Tarn Live Host signing identity is invalid.');
  }
  await run(tools.spctl, ['-a', '-t', 'exec', appPath]);
  return { version };
}

/** The details also hold path and name of the program, which whoever has made the archive chooses. */
function isSignedBy(details: string, identity: string | undefined): boolean {
  const team = /\(([A-Z\d]{10})\)$/.exec(identity ?? '')?.[1];
  if (!team) return false;
  const lines = details.split(/\r?\n/);
  return lines.includes(`Authority=${identity}`) && lines.includes(`TeamIdentifier=${team}`);
}

/** Puts the program of an archive in the place of the one that is there. That one stays when it fails. */
export async function installApp(
  archive: string,
  appPath: string,
  expectedVersion: string,
  checks: AppChecks,
): Promise<void> {
  const { ditto } = checks.tools ?? APP_TOOLS;
  // `mkdtemp` makes a folder that nobody else can enter.
  const folder = await mkdtemp(join(dirname(appPath), '.install-'));
  try {
    await run(ditto, ['-x', '-k', archive, folder]);
    const names = (await readdir(folder)).filter(name => name.endsWith('.app'));
    const [name = ''] = names;
    if (names.length !== 1) throw new Error('The archive holds no Tarn Live Host.');
    const fresh = join(folder, name);
    await assertLinksStayInside(fresh, fresh);
    const { version } = await inspectApp(fresh, checks);
    if (version !== expectedVersion) {
      throw new Error(`The archive holds version ${version} and not ${expectedVersion}.`);
    }
    const old = join(folder, 'old');
    const hadOld = await rename(appPath, old).then(
      () => true,
      error => {
        if (hasErrorCode(error, 'ENOENT')) return false;
        throw error;
      },
    );
    await rename(fresh, appPath).catch(async error => {
      if (hadOld) await rename(old, appPath);
      throw error;
    });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** A bundle needs its links, but one that leads out of it could change under its signature. */
async function assertLinksStayInside(folder: string, bundle: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await assertLinksStayInside(path, bundle);
    if (!entry.isSymbolicLink()) continue;
    if (isWithinRoot(resolve(folder, await readlink(path)), bundle)) continue;
    throw new Error('The archive holds a link that leads out of Tarn Live Host.');
  }
}

/** Some of these programs write their answer as if it were an error. */
async function run(program: string, args: string[]): Promise<string> {
  const options = { timeout: COMMAND_TIMEOUT_MS, maxBuffer: 1024 * 1024 };
  const { stdout, stderr } = await execCommand(program, args, options);
  return `${stdout}${stderr}`;
}

const COMMAND_TIMEOUT_MS = 30_000;
