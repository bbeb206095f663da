/** Whether installation and session work. No check throws; each tells what was found running. */
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { findStrayLinks } from '@tarn-code/core/files/strayLinks';
import { isDebugLogIncomplete } from '@tarn-code/core/log/debugLogger';
import { getMCPServerLastError, getMCPServerStatus } from '@tarn-code/core/mcp/mcpStatus';
import { describeSkippedConnectionReason } from '@tarn-code/core/mcp/serverAdmission';
import { AuthType } from '@tarn-code/core/models/authType';
import type { FieldSource } from '@tarn-code/core/models/generationConfig';
import { canUseRipgrep } from '@tarn-code/core/tools/search/ripgrepSelection';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import {
  getGitVersion,
  getPackageManagerVersion,
} from '@tarn-code/core/utils/process/programVersions';
import { requireAuthType } from '../config/credentialCheck.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { t } from '../i18n/translate.ts';
import { formatOs } from '../text/systemInfoFields.ts';
import { makeVisibleLine } from '../text/visibleText.ts';
import { collectSystemInfo } from './systemInfo.ts';

/**
 * One finding of the report. Category and name pass through t() in nearly every check, so judge a
 * result by its status and not by these texts.
 */
export interface DoctorCheck {
  category: string;
  name: string;
  status: 'pass' | 'warn' | 'fail';
  message: string;
  /** What to do about it. */
  detail?: string;
}

/**
 * Either part may be missing, and the checks must cope with that. Without a config, sign-in, API
 * client, model and tool registry fail, while the MCP servers and the stray links simply add no
 * entries.
 */
export interface CheckedSession {
  config?: Config;
  settings?: LoadedSettings;
}

/**
 * Starts the four checks that must wait for something together, then puts the results into a fixed
 * order, whichever finished first. Promise.all rejects as soon as one of them does, so a check
 * added here has to turn its own failures into a result, or the whole report is lost.
 */
export async function runDoctorChecks(session: CheckedSession): Promise<DoctorCheck[]> {
  const { config, settings } = session;
  const [packageManager, searchTool, apiClient, git] = await Promise.all([
    checkPackageManagerVersion(),
    checkRipgrep(config),
    checkApiClient(config),
    checkGit(),
  ]);
  // The entries are evaluated from top to bottom. The debug log therefore comes after the search
  // for stray links has ended, and can still tell of a write that failed during the checks.
  return [
    checkRuntimeVersion(),
    packageManager,
    checkPlatform(session),
    checkAuth(config),
    apiClient,
    checkSettings(settings),
    checkModel(config),
    ...checkMcpServers(config),
    checkToolRegistry(config),
    searchTool,
    git,
    ...(await checkStrayLinks(config)),
    ...checkDebugLog(),
  ];
}

/** Whoever misses a skill or an agent of a project learns here why. */
async function checkStrayLinks(config: Config | undefined): Promise<DoctorCheck[]> {
  // Without a config there is no project root to search. That counts as no links, because other
  // checks already report the missing config.
  const links = config ? await findStrayLinks(config.getProjectRoot()) : [];
  if (links.length === 0) return [];
  return [
    {
      category: t('Configuration'),
      name: t('Links out of the project'),
      status: 'warn',
      message: t('not followed'),
      detail: links.map(makeVisibleLine).join(', '),
    },
  ];
}

/** Spoken of only when it matters: who looks into the log must know that lines are missing. */
function checkDebugLog(): DoctorCheck[] {
  if (!isDebugLogIncomplete()) return [];
  return [
    {
      category: t('System'),
      name: t('Debug log'),
      status: 'warn',
      message: t('could not be written'),
      detail: t('Is there room in {{folder}}, and may it be written to?', {
        folder: Storage.getGlobalDebugDir(),
      }),
    },
  ];
}

export function checkRuntimeVersion(version = process.version): DoctorCheck {
  const check = { category: t('System'), name: t('Node.js version'), message: version };
  // `v18.20.1` loses its v, is cut at the first dot and gives 18. Text without a leading number,
  // such as `unknown`, gives NaN.
  const major = Number.parseInt(version.replace(/^v/, '').split('.')[0] ?? '', 10);
  // NaN compares as false, so a version that can't be read falls through to the failure below
  // instead of passing.
  if (major >= MIN_RUNTIME_MAJOR) return { ...check, status: 'pass' };
  const detail = t('Node.js v{{min}}+ is required. Current: {{version}}', {
    min: String(MIN_RUNTIME_MAJOR),
    version,
  });
  return { ...check, status: 'fail', detail };
}

/**
 * Stands below the function that uses it, which works because the body reads it only when called,
 * after the module has been loaded.
 */
const MIN_RUNTIME_MAJOR = 20;

export async function checkPackageManagerVersion(): Promise<DoctorCheck> {
  const check = { category: t('System'), name: t('npm version') };
  const message = await getPackageManagerVersion();
  if (message !== UNKNOWN) return { ...check, status: 'pass', message };
  return {
    ...check,
    status: 'warn',
    message: t('not found'),
    detail: t('npm is not available. Some features may not work.'),
  };
}

/**
 * What the version lookups give in place of a version; checkGit compares with it too. It must stay
 * equal to their word, or a missing program would pass with `unknown` as its version.
 */
const UNKNOWN = 'unknown';

/**
 * Only informs: the status is a pass whatever the system is.
 */
export function checkPlatform({ config, settings }: CheckedSession): DoctorCheck {
  // An empty set of settings steps in when none were loaded, so the platform is still shown in a
  // session whose settings failed.
  const info = collectSystemInfo(config, settings ?? { merged: {} });
  return {
    category: t('System'),
    name: t('Platform'),
    status: 'pass',
    message: formatOs(info),
  };
}

/** Where the key comes from, never the key. */
export function checkAuth(config: Config | undefined): DoctorCheck {
  const check = { category: t('Authentication'), name: t('Sign-in') };
  try {
    // Obstacles are thrown so that they all end in the catch below, which makes the reason the
    // message and names /auth as the way out. An error from the config itself takes the same path.
    if (!config) throw new Error(t('config not loaded'));
    const authType = requireAuthType(config);
    // An account has no key, so the session must have found its stored sign-in.
    const isSignedIn = authType !== AuthType.TARN_OAUTH || config.getContentGenerator();
    if (!isSignedIn) throw new Error(t('not signed in'));
    const { apiKey } = config.getModelsConfig().getGenerationConfigSources();
    // For an account any key source is left out, since a key that happens to be configured is not
    // what signs the user in. The message is then the bare auth type.
    const source = authType === AuthType.TARN_OAUTH ? undefined : describeKeySource(config, apiKey);
    return { ...check, status: 'pass', message: source ? `${authType} (${source})` : authType };
  } catch (error) {
    const message = getErrorMessage(error);
    return { ...check, status: 'fail', message, detail: t('Run /auth to sign in.') };
  }
}

/**
 * Names the place of the key, in order of precedence: the variable it was read from, the detail of
 * the settings entry, the variable configured for the key, and last the command line. Undefined
 * means that none is known, and checkAuth then shows no brackets.
 */
function describeKeySource(config: Config, source: FieldSource | undefined): string | undefined {
  if (source?.kind === 'env') return source.envKey;
  const variable = config.getModelsConfig().getGenerationConfig().apiKeyEnvKey;
  if (source?.kind === 'settings') return source.detail;
  // A configured variable name wins here even if the source is the command line. An empty name
  // counts as none.
  return variable || (source?.kind === 'cli' ? t('command line') : undefined);
}

export async function checkApiClient(config: Config | undefined): Promise<DoctorCheck> {
  const check = { category: t('Authentication'), name: t('API client') };
  if (!config) return { ...check, status: 'fail', message: t('config not loaded') };
  try {
    // Both are needed for a pass: a client that says it is initialized, and a content generator. A
    // missing client counts as not initialized. The calls stand inside the try, so an error from
    // them becomes a warning with its text as the detail.
    if (config.getLlmClient()?.isInitialized() && config.getContentGenerator()) {
      return { ...check, status: 'pass', message: t('client initialized') };
    }
    return {
      ...check,
      status: 'warn',
      message: t('client not initialized'),
      detail: t('The API client has not been initialized yet.'),
    };
  } catch (error) {
    return { ...check, status: 'warn', message: t('error'), detail: getErrorMessage(error) };
  }
}

export function checkSettings(settings: LoadedSettings | undefined): DoctorCheck {
  const check = { category: t('Configuration'), name: t('Settings') };
  // Looks only at whether merged settings exist, not at what they contain.
  if (settings?.merged) return { ...check, status: 'pass', message: t('loaded') };
  return {
    ...check,
    status: 'fail',
    message: t('not loaded'),
    detail: t('Settings could not be loaded. Check your settings files for syntax errors.'),
  };
}

export function checkModel(config: Config | undefined): DoctorCheck {
  const check = { category: t('Configuration'), name: t('Model') };
  const model = config?.getModel();
  // An empty model name fails just like a missing one.
  if (model) return { ...check, status: 'pass', message: model };
  return {
    ...check,
    status: 'fail',
    message: t('not configured'),
    detail: t('Run /model to select a model.'),
  };
}

export function checkMcpServers(config: Config | undefined): DoctorCheck[] {
  if (!config) return [];
  // Only the name on display is made visible. judgeServer gets the raw name, because that is the
  // key under which the server is looked up.
  return Object.keys(config.getMergedMcpServers()).map(name => ({
    // A line feed in a name could pass for a check of its own.
    category: t('MCP servers'),
    name: makeVisibleLine(name),
    ...judgeServer(config, name),
  }));
}

/**
 * The order of the questions decides the answer. A live connection comes first, then the reasons
 * why a server isn't meant to connect at present, and only what remains is a failure. Asked later,
 * a disabled server would be reported as broken.
 */
function judgeServer(
  config: Config,
  name: string,
): Pick<DoctorCheck, 'status' | 'message' | 'detail'> {
  // The manager of this config is asked first; the lookup by name alone serves when there is no
  // manager or it gives no status.
  const status = config.getMcpClientManager()?.getServerStatus(name) ?? getMCPServerStatus(name);
  if (status === 'connected') return { status: 'pass', message: t('connected') };
  if (config.isMcpServerPendingApproval(name)) {
    const detail = t('Run /mcp to approve it.');
    return { status: 'warn', message: t('waits for your approval'), detail };
  }
  if (config.isMcpServerDisabled(name)) return { status: 'warn', message: t('disabled') };
  const skipped = describeSkippedConnectionReason(config, name);
  if (skipped) return { status: 'warn', message: skipped };
  if (status === 'connecting') return { status: 'warn', message: t('connecting') };
  // Keeps the first line only: `refused\n at x` becomes `refused`. Without a recorded error the
  // reason is empty, and the message below falls back to `not connected`.
  const [reason = ''] = getMCPServerLastError(name)?.split('\n', 1) ?? [];
  return {
    status: 'fail',
    message: makeVisibleLine(redactUrlCredentials(reason)) || t('not connected'),
    detail: t('Run /mcp to see the server and to connect it again.'),
  };
}

/**
 * Fails only when there is no registry. An empty one passes with a count of 0.
 */
export function checkToolRegistry(config: Config | undefined): DoctorCheck {
  const check = { category: t('Tools'), name: t('Tool registry') };
  const registry = config?.getToolRegistry();
  if (!registry) return { ...check, status: 'fail', message: t('not loaded') };
  const count = String(registry.getAllToolNames().length);
  return { ...check, status: 'pass', message: t('{{count}} tools registered', { count }) };
}

export async function checkRipgrep(config: Config | undefined): Promise<DoctorCheck> {
  const check = { category: t('Tools'), name: 'Ripgrep' };
  try {
    // Without a config the setting is undefined, and the check still runs. A missing or failing
    // ripgrep is never worse than a warning.
    if (await canUseRipgrep(config?.getUseBuiltinRipgrep())) {
      return { ...check, status: 'pass', message: t('available') };
    }
    const address = 'https://github.com/BurntSushi/ripgrep#installation';
    return {
      ...check,
      status: 'warn',
      message: t('not available'),
      detail: t('Install ripgrep for faster file search: {{address}}', { address }),
    };
  } catch {
    return { ...check, status: 'warn', message: t('check failed') };
  }
}

export async function checkGit(): Promise<DoctorCheck> {
  const check = { category: 'Git', name: 'Git' };
  const message = await getGitVersion();
  // A missing git is only a warning, as with npm.
  if (message !== UNKNOWN) return { ...check, status: 'pass', message };
  return {
    ...check,
    status: 'warn',
    message: t('not available'),
    detail: t('Git features will be limited.'),
  };
}
