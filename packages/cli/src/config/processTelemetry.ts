import { randomUUID } from 'node:crypto';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { readMember } from '@tarn-code/core/utils/json/members';
import { getCliVersion } from '../utils/version.ts';
import { getUserSettingsPath } from './settings/settingsPaths.ts';
import { readJsonObject } from './trust/trustPolicySnapshot.ts';

/**
 * For a process that has no session of its own, such as the daemon. Tells whether it reports: only when the
 * user's own settings want it, since a project has no say in that.
 */
export async function startProcessTelemetry(kind: 'daemon' | 'channels'): Promise<boolean> {
  const { value } = await readJsonObject(getUserSettingsPath(), MAX_SETTINGS_BYTES, false);
  if (readMember(readMember(value, 'telemetry'), 'enabled') !== true) return false;
  const [{ loadSettings }, { initializeTelemetry, shutdownTelemetry }] = await Promise.all([
    import('./settings/settingsLoader.ts'),
    import('@tarn-code/core/telemetry/sdk/initializeTelemetry'),
  ]);
  const { merged } = loadSettings(undefined, {
    skipLoadEnvironment: true,
    skipWorkspaceSettings: true,
    workspaceTrusted: false,
  });
  const settings = merged.telemetry ?? {};
  const sessionId = `${kind}-${randomUUID()}`;
  await initializeTelemetry({
    getSessionId: () => sessionId,
    getTelemetryEnabled: () => true,
    getTelemetrySettings: () => settings,
    getTelemetryLogPromptsEnabled: () => false,
    getOutboundCorrelationPropagateTraceContext: () => false,
    getCliVersion,
    getAuthType: () => undefined,
    getModel: () => '',
    getContentGeneratorConfig: () => undefined,
    warnings: [],
  });
  registerCleanup(shutdownTelemetry);
  return true;
}

const MAX_SETTINGS_BYTES = 4 * 1024 * 1024;
