/** Which variables the program in the container gets, and as whom it runs. */
import { join } from 'node:path';
import { getHomeDir } from '@tarn-code/core/config/storage/homeFolder';
import { isPathWithinDirectory } from '@tarn-code/core/config/storage/pathContainment';
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { isInternalSecretEnvVar, isLoaderEnvKey } from '@tarn-code/core/runtime/envKeys';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { isDebugEnv } from '../utils/debugMode.ts';
import { MACOS_SANDBOX } from './sandboxCommand.ts';
import type { SandboxMount } from './sandboxMount.ts';

const PASSTHROUGH_VARIABLES = [
  'TARN_DEBUG_LOG_FILE',
  'TARN_CODE_LEGACY_MCP_BLOCKING',
  'TARN_CODE_SKIP_UPDATE_CHECK',
  'TARN_SANDBOX_IMAGE',
  'TARN_CODE_HOST_UPDATE_RELAUNCH',
  'TARN_CODE_SERVE',
  'TARN_CODE_DESKTOP',
];

type Environment = Readonly<Record<string, string | undefined>>;

export function getSandboxPassthroughEnvArgs(env: Environment = process.env): string[] {
  return PASSTHROUGH_VARIABLES.flatMap(name =>
    env[name] === undefined ? [] : ['--env', `${name}=${env[name]}`],
  );
}

/**
 * Everything else that the program reads. By name alone, since the list of processes shows what stands on
 * a command line.
 */
export function getSandboxNamedEnvArgs(
  settings: LoadedSettings,
  env: Environment = process.env,
  unused: ReadonlySet<string> = new Set(),
): string[] {
  return listReadVariables(settings, env, unused).flatMap(name => ['--env', name]);
}

/** The same for the sandbox of macOS, in which the program still runs on this machine. */
export function getMacosEnvironment(
  settings: LoadedSettings,
  mounts: readonly SandboxMount[],
  env: Environment = process.env,
  unused: ReadonlySet<string> = new Set(),
): Record<string, string | undefined> {
  const names = [
    ...OF_THIS_MACHINE,
    ...PASSTHROUGH_VARIABLES,
    ...listReadVariables(settings, env, unused),
  ];
  const known = Object.fromEntries(names.map(name => [name, env[name]]));
  // Git does nothing when it may not read this file.
  const gitSettings = join(getHomeDir(), '.gitconfig');
  const isReadable = mounts.some(({ to }) => isPathWithinDirectory(gitSettings, to));
  return {
    ...known,
    SANDBOX: MACOS_SANDBOX,
    GIT_CONFIG_GLOBAL: isReadable ? undefined : '/dev/null',
    // Who reaches the keeper of the keys can sign in with them.
    SSH_AUTH_SOCK: undefined,
  };
}

function listReadVariables(
  settings: LoadedSettings,
  env: Environment,
  unused: ReadonlySet<string>,
): string[] {
  const read = new Set([...collectKeyNames(settings), ...collectReferences(settings)]);
  const names = Object.keys(env).filter(
    name => env[name] !== undefined && (read.has(name) || READ_VARIABLES.test(name)),
  );
  return names
    .filter(name => !unused.has(name) && !OUTSIDE_ONLY.test(name) && !OF_THIS_MACHINE.has(name))
    .filter(name => !isInternalSecretEnvVar(name) && !isLoaderEnvKey(name))
    .filter(name => !PASSTHROUGH_VARIABLES.includes(name));
}

const READ_VARIABLES =
  /^(?:TARN_|(?:OPENAI|ANTHROPIC|VURURI|GOOGLE|WEB_SEARCH)_|(?:LANG|LC_\w+|TZ|TERM|COLORTERM|COLORFGBG|NO_COLOR|FORCE_COLOR|DEBUG|DEBUG_MODE)$|(?:HTTPS?|ALL|NO)_PROXY$|https?_proxy$|no_proxy$)/;

/** These tell of processes and installations outside. */
const OUTSIDE_ONLY =
  /^TARN_(?:SANDBOX(?:_MOUNTS)?|UPDATE_BASE_URL|CODE_(?:CLI|NO_RELAUNCH|WARNINGS_FILE|MANAGED_NPM_\w+|IDE_SERVER_PORT))$/;

/** Settings often refer to them, and mean those of the container then. */
const OF_THIS_MACHINE: ReadonlySet<string> = new Set([
  'PATH',
  'HOME',
  'PWD',
  'OLDPWD',
  'SHELL',
  'USER',
  'LOGNAME',
  'TMPDIR',
  'TEMP',
  'TMP',
  'SSH_AUTH_SOCK',
]);

function collectKeyNames({ merged }: LoadedSettings): string[] {
  const models = Object.values(merged.modelProviders ?? {}).flat();
  return [...ALL_PROVIDERS, ...models].flatMap(({ envKey }) =>
    typeof envKey === 'string' ? [envKey] : [],
  );
}

/** What settings refer to, such as "$GITHUB_TOKEN" for a tool server. A project gets nothing by naming it. */
export function collectReferences(settings: LoadedSettings): string[] {
  const { system, systemDefaults, user, workspace, isTrusted } = settings;
  return [system, systemDefaults, user, ...(isTrusted ? [workspace] : [])].flatMap(
    ({ rawJson = '' }) =>
      [...rawJson.matchAll(/\$\{?([A-Za-z_]\w*)/g)].map(([, name = '']) => name),
  );
}

/** Files that the agent writes should belong to the user. */
export async function shouldUseCurrentUserInSandbox(): Promise<boolean> {
  const choice = process.env['SANDBOX_SET_UID_GID']?.trim().toLowerCase() ?? '';
  if (['1', 'true'].includes(choice)) return true;
  if (['0', 'false'].includes(choice) || process.platform !== 'linux') return false;
  if (isDebugEnv()) {
    writeStderrLine(
      'INFO: Using current user UID/GID in Linux sandbox. Set SANDBOX_SET_UID_GID=false to disable.',
    );
  }
  return true;
}
