/*
 * Builds the description of the daemon that clients read: protocol version, features, transports
 * and limits. It is put together anew on each call from options, registry and channel state, so
 * the feature list can differ between two calls.
 */
import { resolveSessionRestoreTimeoutMs } from '@tarn-code/acp-bridge/timeouts/restoreTimeout';
import { getCliVersion } from '../../utils/version.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { channelWorkers } from '../channels/channelWorkers.ts';
import { isWorkspaceVoiceTranscriptionAvailable } from '../services/voice/workspaceVoice.ts';
import { listServeFeatures } from './serveFeatures.ts';

/** What a client has to know before it begins. */
export function createCapabilities(daemon: ServeDaemon): object {
  const { options, registry, log } = daemon;
  // Missing workers or a missing manager count as disabled, and `channel_reload` is then left out.
  // Among the limits, `maxPendingPrompts` falls back to 10 only when unset; a given 0 is passed
  // on.
  const hasChannels = channelWorkers.peek(daemon)?.manager?.state.enabled === true;
  return {
    v: CAPABILITIES_SCHEMA_VERSION,
    protocolVersions: [1],
    tarnCodeVersion: getCliVersion(),
    mode: 'http-bridge',
    features: [
      ...listServeFeatures(options),
      // It depends on the models that the user has set up by now.
      ...(isWorkspaceVoiceTranscriptionAvailable(registry.primaryEntry.current?.runtime, log)
        ? ['workspace_voice_transcription']
        : []),
      ...(hasChannels ? ['channel_reload'] : []),
    ],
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
