import { release } from 'node:os';
import type { Config } from '@tarn-code/core/config/config';
import { connectedIde } from '@tarn-code/core/ide/connectedIde';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { formatMemoryUsage } from '@tarn-code/core/utils/text/formatters';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { GIT_COMMIT_INFO, getCliVersion } from '../utils/version.ts';

/** Facts about the running program. What is not known is empty or absent. */
export interface SystemInfo {
  cliVersion: string;
  gitCommit?: string;
  runtimeVersion: string;
  osPlatform: string;
  osArch: string;
  osRelease: string;
  ideClient: string;
  lspStatus?: string;
  selectedAuthType: string;
  baseUrl: string;
  /** The environment variable that holds the key, never the key. */
  apiKeyEnvKey: string;
  modelVersion: string;
  fastModel?: string;
  sessionId: string;
  sandboxEnv: string;
  proxy: string;
  memoryUsage: string;
}

/** Reads only what is there already, so that it works before signing in and without a session. */
export function collectSystemInfo(
  config: Config | undefined,
  { merged }: Pick<LoadedSettings, 'merged'>,
): SystemInfo {
  const generation = config?.getModelsConfig().getGenerationConfig();
  const fastModel = config?.getFastModel();
  const languageServers = config?.getLspClient()?.getServerStatus() ?? [];
  const lspStatus = languageServers
    .map(({ name, status, error }) => {
      // Below the reason stands what the server has written, which may be anything.
      const [reason] = error?.split('\n') ?? [];
      return `${name} (${status}${reason ? `: ${reason}` : ''})`;
    })
    .join(', ');
  return {
    cliVersion: getCliVersion(),
    ...(GIT_COMMIT_INFO && { gitCommit: GIT_COMMIT_INFO }),
    runtimeVersion: process.version,
    osPlatform: process.platform,
    osArch: process.arch,
    osRelease: release(),
    ideClient: connectedIde.get()?.getDetectedIdeDisplayName() ?? '',
    ...(lspStatus && { lspStatus }),
    selectedAuthType: config?.getAuthType() ?? merged.security?.auth?.selectedType ?? '',
    // The record is shown, saved with the session and copied into public reports.
    baseUrl: redactUrlCredentials(generation?.baseUrl ?? ''),
    apiKeyEnvKey: generation?.apiKeyEnvKey ?? '',
    modelVersion: config?.getModel() || merged.model?.name || '',
    ...(fastModel && { fastModel }),
    sessionId: config?.getSessionId() ?? '',
    sandboxEnv: process.env['SANDBOX'] ?? '',
    proxy: redactUrlCredentials(config?.getProxy() ?? ''),
    memoryUsage: formatMemoryUsage(process.memoryUsage().rss),
  };
}
