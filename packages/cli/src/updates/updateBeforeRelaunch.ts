/** Runs in the small parent, when the session has ended. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { resolveProxy } from '@tarn-code/core/utils/network/dispatchers';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { stripAnsiAndControl } from '@tarn-code/core/utils/text/sanitizeText';
import { takeBackEnvironment } from '../config/environment/environmentFiles.ts';
import { parseArguments } from '../config/options/parseArguments.ts';
import { skipOptionValues } from '../config/options/topLevelOptions.ts';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import type { RelaunchWish } from '../runtime/waitingParent.ts';
import { getCliVersion, getPackageJson } from '../utils/version.ts';
import { getInstallationInfo, type InstallationInfo } from './installKind.ts';
import { installManagedNpmUpdate } from './managedNpmUpdate.ts';
import { updateStandaloneInstallation } from './standalone/standaloneUpdate.ts';
import { describeUpdateCheckFailure, findUpdate } from './updateCheck.ts';

/**
 * Installs the newest version and goes on with the session, if the user wants that: in the new version,
 * or in this one when the update has failed. Gives the exit code.
 */
export async function updateBeforeRelaunch(
  wish: RelaunchWish | undefined,
  startAgain: (programArguments: readonly string[]) => Promise<number>,
): Promise<number> {
  await followUser();
  const isStartedLater = await update().finally(() => takeBackEnvironment());
  if (!wish) return 0;
  const programArguments = getResumeArguments(process.argv.slice(2), wish.sessionId);
  return isStartedLater ? 0 : startAgain(programArguments);
}

/**
 * So far only the child has read which proxy the user has, and what stands in the files with variables. A
 * project has no say in where programs come from.
 */
async function followUser(): Promise<void> {
  try {
    const { merged } = loadSettings(process.cwd(), {
      skipWorkspaceSettings: true,
      workspaceTrusted: false,
    });
    const { proxy } = await parseArguments(process.argv.slice(2));
    await resolveProxy(proxy, merged.proxy);
  } catch (error) {
    logger.warn('The update goes on without the settings of the user:', error);
  }
}

/** True when the new version can't be started before this one has ended. */
async function update(): Promise<boolean> {
  const installation = getInstallationInfo();
  const current = getCliVersion();
  let version: string | undefined;
  try {
    const channel = getPackageJson()?.config?.releaseChannel ?? 'latest';
    version = (await findUpdate(installation, current, channel))?.latest;
  } catch (error) {
    const reason = describeUpdateCheckFailure(error);
    writeStderrLine(
      `Failed to check for updates (${reason}). Please check your network or registry configuration.`,
    );
  }
  if (version === undefined) return false;
  writeStderrLine(`Installing Tarn Code ${version}...`);
  try {
    return await install(installation, version, current);
  } catch (error) {
    writeStderrLine('Automatic update failed. Please try updating manually.');
    // Some of it are words of the server.
    writeStderrLine(stripAnsiAndControl(getErrorMessage(error)));
    return false;
  }
}

async function install(
  { standaloneDir }: InstallationInfo,
  version: string,
  currentVersion: string,
): Promise<boolean> {
  if (standaloneDir === undefined) {
    await installManagedNpmUpdate(version);
    // It names the version that this process and its children run.
    delete process.env['TARN_CODE_MANAGED_NPM_PIN'];
    return false;
  }
  const result = await updateStandaloneInstallation(standaloneDir, version, { currentVersion });
  for (const note of result.notes) writeStderrLine(note);
  if (result.isDeferred) {
    writeStderrLine(`Version ${version} takes its place now. Start it in a moment.`);
  }
  return result.isDeferred;
}

/** Everything that the user has given but for the beginning of the conversation. */
export function getResumeArguments(
  argv: readonly string[],
  sessionId: string | undefined,
): string[] {
  const kept: string[] = [];
  for (let index = 0; index < argv.length; index++) {
    const token = argv[index] ?? '';
    if (token === '--') break;
    const last = skipOptionValues(argv, index);
    const isBeginning = !token.startsWith('-') || BEGINNINGS.has(token.replace(/=.*/s, ''));
    if (!isBeginning) kept.push(...argv.slice(index, last + 1));
    index = last;
  }
  return sessionId === undefined ? kept : [...kept, '--resume', sessionId];
}

const BEGINNINGS: ReadonlySet<string> = new Set([
  '--prompt-interactive',
  '-i',
  '--resume',
  '--session-id',
  '--worktree',
]);

const logger = createDebugLogger('UPDATE');
