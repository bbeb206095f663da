/** Finds out whether there is a newer version, and says why not when that fails. */
import { realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';
import semver from 'semver';
import { t } from '../i18n/translate.ts';
import type { ReleaseChannel } from '../utils/version.ts';
import type { InstallationInfo } from './installKind.ts';
import { PACKAGE_NAME } from './managedInstallation.ts';

export interface UpdateInfo {
  latest: string;
  current: string;
  type: 'latest';
  name: string;
}

/**
 * classifyUpdateCheckError picks one of these, and the switch in describeUpdateCheckFailure has no
 * default, so a new kind needs its own words there.
 */
export type UpdateCheckFailure = 'timeout' | 'offline' | 'registry';

/** Fails for an exit code above zero, and when the time is over. */
export type CommandRunner = (
  program: string,
  args: string[],
  options: { timeout: number },
) => Promise<{ stdout: string }>;

export interface UpdateNotifier {
  fetchInfo(): Promise<UpdateInfo>;
}

/**
 * A class of its own lets classifyUpdateCheckError tell this timeout by instanceof instead of by
 * its message.
 */
export class UpdateCheckTimeoutError extends Error {
  override name = 'UpdateCheckTimeoutError';
  readonly distTag: string | undefined;

  constructor(timeoutMs: number, distTag?: string) {
    super(`update check timed out after ${timeoutMs}ms${distTag ? ` for ${distTag}` : ''}`);
    this.distTag = distTag;
  }
}

const UPDATE_CHECK_TIMEOUT_MS = 5_000;
/**
 * Limits the brew command itself and also the race around it in findUpdate.
 */
const HOMEBREW_TIMEOUT_MS = 10_000;

/** The version to offer, or nothing when this is the newest. Fails when the registry does not answer. */
export async function findUpdate(
  installation: InstallationInfo,
  currentVersion: string,
  channel: ReleaseChannel,
): Promise<UpdateInfo | undefined> {
  const ask = (distTag: ReleaseChannel) =>
    fetchInfoWithTimeout(
      createNotifier(installation, currentVersion, distTag),
      installation.packageManager === 'homebrew' ? HOMEBREW_TIMEOUT_MS : UPDATE_CHECK_TIMEOUT_MS,
      distTag,
    );
  // Users of nightly versions are asked about both tags, since a stable release may have overtaken
  // the nightly one. The requests run side by side, and a failure of either rejects the whole
  // check.
  const [stable, nightly] = await Promise.all([
    ask('latest'),
    channel === 'nightly' ? ask('nightly') : undefined,
  ]);
  const best = getBestAvailableUpdate(nightly, stable);
  return best && isNewer(best.latest, currentVersion, channel) ? best : undefined;
}

function createNotifier(
  { packageManager }: InstallationInfo,
  current: string,
  distTag: string,
): UpdateNotifier {
  const createInfo = (latest: string): UpdateInfo => {
    return { latest, current, type: 'latest', name: PACKAGE_NAME };
  };
  return {
    fetchInfo: async () => {
      if (packageManager === 'homebrew') {
        // Without an answer from brew the current version stands in, which isNewer then turns
        // down, so the user is offered nothing.
        return createInfo((await getHomebrewLatestVersion()) ?? current);
      }
      if (packageManager !== 'standalone') {
        return await fetchGlobalNpmUpdateInfo(PACKAGE_NAME, current, distTag);
      }
      // Loaded on demand, so that other kinds of installation don't pay for the download code.
      const { fetchChannelVersion } = await import('./standalone/releaseDownload.ts');
      return createInfo(await fetchChannelVersion(distTag, UPDATE_CHECK_TIMEOUT_MS));
    },
  };
}

/**
 * A stable version with a suffix of its build, such as "1.2.3-termux", counts as 1.2.3: by the order of
 * versions it would be older, and its notice would never go away.
 */
function isNewer(latest: string, current: string, channel: ReleaseChannel): boolean {
  // With "1.2.3-termux" on the stable channel, coerce gives 1.2.3, so 1.2.3 is not offered but
  // 1.2.4 is. On the nightly channel parse keeps the suffix, because nightly.7 and nightly.8 of
  // one version differ in nothing else. Null, for a version that can't be read, means no offer.
  const own = channel === 'latest' ? semver.coerce(current) : semver.parse(current);
  // valid gives the normalized form, so the comparison lets through exact versions and refuses
  // "v1.2.3" or a range.
  return own !== null && semver.valid(latest) === latest && semver.gt(latest, own);
}

/**
 * Gives undefined for a failed command, unreadable JSON or a missing version, and logs the first
 * two. The npm path differs: there a failure reaches the caller.
 */
export async function getHomebrewLatestVersion(
  formula = 'tarn-code',
  run: CommandRunner = execCommand,
): Promise<string | undefined> {
  try {
    const args = ['info', '--json=v2', '--formula', formula];
    const { stdout } = await run('brew', args, { timeout: HOMEBREW_TIMEOUT_MS });
    const stable: unknown = JSON.parse(stdout).formulae?.[0]?.versions?.stable;
    return typeof stable === 'string' && stable ? stable : undefined;
  } catch (error) {
    logger.warn('Failed to query Homebrew formula version:', error);
    return undefined;
  }
}

export async function fetchGlobalNpmUpdateInfo(
  packageName: string,
  current: string,
  distTag: string,
  run: CommandRunner = execCommand,
): Promise<UpdateInfo> {
  const output = await runGlobalNpm(
    ['view', packageName, `dist-tags.${distTag}`, '--json', '--global'],
    run,
  );
  // Empty output counts as "nothing newer" and yields the current version; anything else has to
  // parse.
  const latest = output === '' ? current : parseVersionAnswer(output, distTag);
  return { latest, current, type: 'latest', name: packageName };
}

function parseVersionAnswer(output: string, distTag: string): string {
  const answer: unknown = JSON.parse(output);
  // Accepts both "2.0.0" and ["2.0.0"]. An empty list, several versions or a value that is no
  // string ends in the error below.
  const [version, ...others]: unknown[] = Array.isArray(answer) ? answer : [answer];
  if (typeof version === 'string' && others.length === 0) return version;
  throw new Error(`Invalid npm ${distTag} version response`);
}

/** Runs the package manager and gives what it prints. */
export async function runGlobalNpm(
  args: string[],
  run: CommandRunner = execCommand,
  timeout = UPDATE_CHECK_TIMEOUT_MS,
): Promise<string> {
  // Starts the npm script with the running Node.js binary, so neither a shell nor an npm on the
  // search path takes part.
  const { stdout } = await run(process.execPath, [getNpmCliPath(), ...args], { timeout });
  return stdout.trim();
}

/** The package manager of the running runtime. Another one on the search path may know other folders. */
export function getNpmCliPath(
  execPath: string = process.execPath,
  platform: NodeJS.Platform = process.platform,
): string {
  const folder = dirname(execPath);
  const script = join('node_modules', 'npm', 'bin', 'npm-cli.js');
  // On Windows npm's folder lies right beside node.exe.
  if (platform === 'win32') return join(folder, script);
  try {
    // Follows the link beside the binary to the real script. A missing entry throws, which leads
    // to the usual place below.
    const target = realpathSync(join(folder, 'npm'));
    // Some systems have a shell script there, which Node.js can't run.
    if (/\.[cm]?js$/.test(target)) return target;
  } catch {
    // There is none beside it.
  }
  // For /usr/local/bin/node this is /usr/local/lib/node_modules/npm/bin/npm-cli.js. Whether it
  // exists is not checked here.
  return join(dirname(folder), 'lib', script);
}

/**
 * Rejects with UpdateCheckTimeoutError when the notifier takes longer than timeoutMs. The lookup
 * itself is not cancelled; its late result is ignored.
 */
export async function fetchInfoWithTimeout(
  notifier: UpdateNotifier,
  timeoutMs: number,
  distTag?: string,
): Promise<UpdateInfo> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new UpdateCheckTimeoutError(timeoutMs, distTag)), timeoutMs);
  });
  try {
    return await Promise.race([notifier.fetchInfo(), late]);
  } finally {
    // A timer left running would keep the process alive until it fires, even after a quick answer.
    clearTimeout(timer);
  }
}

export function getBestAvailableUpdate(
  nightly: UpdateInfo | undefined,
  stable: UpdateInfo | undefined,
): UpdateInfo | undefined {
  if (!nightly || !stable) return nightly ?? stable;
  // By the order of versions 1.4.0-nightly.7 is older than 1.4.0, but with the same core number
  // the nightly one wins. Against 1.5.0 the cores differ, and the comparison below picks the
  // stable one.
  if (coreOf(nightly.latest) === coreOf(stable.latest)) return nightly;
  return semver.gt(stable.latest, nightly.latest) ? stable : nightly;
}

function coreOf(version: string): string | undefined {
  return semver.coerce(version)?.version;
}

export function classifyUpdateCheckError(error: unknown): UpdateCheckFailure {
  // Object() turns null and undefined into an empty object, so that anything thrown can be taken
  // apart.
  const { killed, signal, cause } = Object(error);
  // A child process that Node.js ends for its timeout option carries killed and SIGTERM, so it
  // counts as a timeout too.
  if (error instanceof UpdateCheckTimeoutError || (killed && signal === 'SIGTERM'))
    return 'timeout';
  // fetch hides the network code in the cause, while npm prints it within its message; hence both
  // errors and both places are searched.
  const isNetworkFailure = [error, cause].some(each => {
    const text = `${String(Object(each).code)} ${getErrorMessage(each)}`;
    return NETWORK_FAILURE_CODES.some(code => text.includes(code));
  });
  return isNetworkFailure ? 'offline' : 'registry';
}

const NETWORK_FAILURE_CODES = [
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
];

export function describeUpdateCheckFailure(
  error: unknown,
  timeoutMs = UPDATE_CHECK_TIMEOUT_MS,
): string {
  switch (classifyUpdateCheckError(error)) {
    case 'timeout':
      return t('registry did not respond within {{seconds}}s', {
        seconds: String(Math.round(timeoutMs / 1000)),
      });
    case 'offline':
      return t('registry unreachable');
    case 'registry':
      return t('registry error');
  }
}

const logger = createDebugLogger('UPDATE_CHECK');
