import { extractHostnameFromProxyUrl } from '@tarn-code/core/engine/transport/proxyRedaction';
import { resolveMetadataKey } from '@tarn-code/core/models/providerSetup/installPlan';
import { findProviderByCredentials } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import type { SystemInfo } from '../diagnostics/systemInfo.ts';
import { t } from '../i18n/translate.ts';

export interface SystemInfoField {
  label: string;
  value: string;
}

/** The facts about the running program in the order in which people read them. */
export function getSystemInfoFields(info: SystemInfo): SystemInfoField[] {
  const fields: SystemInfoField[] = [];
  addField(fields, t('Tarn Code'), formatCliVersion(info));
  addField(fields, t('Runtime'), formatRuntime(info));
  addField(fields, t('IDE Client'), info.ideClient);
  addField(fields, 'LSP', info.lspStatus ?? '');
  addField(fields, t('OS'), formatOs(info));
  addField(fields, t('Auth'), formatAuth(info));
  // Both may hold a password, and bug reports are public.
  addField(fields, t('Base URL'), redactUrlCredentials(info.baseUrl));
  addField(fields, t('Model'), info.modelVersion);
  addField(fields, t('Fast Model'), info.fastModel || info.modelVersion);
  addField(fields, t('Session ID'), info.sessionId);
  addField(fields, t('Sandbox'), info.sandboxEnv);
  addField(fields, t('Proxy'), extractHostnameFromProxyUrl(info.proxy));
  addField(fields, t('Memory Usage'), info.memoryUsage);
  return fields;
}

function addField(fields: SystemInfoField[], label: string, value: string): void {
  if (value) fields.push({ label, value });
}

/** How the user has signed in, in words. */
export function formatAuth({
  selectedAuthType,
  baseUrl,
  apiKeyEnvKey,
}: Pick<SystemInfo, 'selectedAuthType' | 'baseUrl' | 'apiKeyEnvKey'>): string {
  if (!selectedAuthType) return '';
  const provider = findProviderByCredentials(baseUrl, apiKeyEnvKey);
  if (provider && resolveMetadataKey(provider)) return t(provider.label);
  if (selectedAuthType.startsWith('oauth') || selectedAuthType === 'tarn-oauth') {
    return t('Tarn OAuth');
  }
  return t('API Key - {{authType}}', { authType: selectedAuthType });
}

export function formatOs({
  osPlatform,
  osArch,
  osRelease,
}: Pick<SystemInfo, 'osPlatform' | 'osArch' | 'osRelease'>): string {
  return `${osPlatform} ${osArch} (${osRelease})`;
}

function formatCliVersion({ cliVersion, gitCommit }: SystemInfo): string {
  return gitCommit ? `${cliVersion} (${gitCommit})` : cliVersion;
}

function formatRuntime({ runtimeVersion }: SystemInfo): string {
  return `Node.js ${runtimeVersion}`;
}
