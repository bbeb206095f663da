import { resolveSessionRestoreTimeoutMs } from '@tarn-code/acp-bridge/timeouts/restoreTimeout';
import { getCliVersion } from '../../utils/version.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { listServeFeatures } from './serveFeatures.ts';

/** What a client has to know before it begins. */
export function createCapabilities({ options, registry }: ServeDaemon): object {
  return {
    v: CAPABILITIES_SCHEMA_VERSION,
    protocolVersions: [1],
    tarnCodeVersion: getCliVersion(),
    mode: 'http-bridge',
    features: listServeFeatures(options),
    modelServices: [],
    workspaceCwd: registry.primaryEntry.workspaceCwd,
    transports: ['rest'],
    policy: { permission: options.permissionPolicy },
    limits: {
      maxPendingPromptsPerSession: options.maxPendingPrompts ?? 10,
      sessionRestoreTimeoutMs: resolveSessionRestoreTimeoutMs(options),
    },
  };
}

const CAPABILITIES_SCHEMA_VERSION = 1;
