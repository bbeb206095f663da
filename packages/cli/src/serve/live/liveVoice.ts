/** Spoken calls with the agent. Loaded when a client or the companion program first wants one. */
import { AcpRequestError } from '@tarn-code/acp-bridge/errors/acpRequestError';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WebSocket } from 'ws';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import { LiveSessionCoordinator } from './call/liveSessionCoordinator.ts';
import { LiveHostCoordinator } from './host/liveHostCoordinator.ts';
import { type LiveMode, type LiveStatus, LiveUnavailableError } from './host/liveStatus.ts';
import { LiveSwitch } from './liveSwitch.ts';
import { readLiveVoiceConfiguration } from './realtime/credential.ts';
import { LiveSetupController } from './setup/setupController.ts';
import { LiveTaskService } from './tasks/liveTaskService.ts';

export const liveVoice = hostedService(
  'Live Voice',
  (daemon: ServeDaemon) => new LiveVoice(daemon),
  voice => voice.end(),
);

export class LiveVoice {
  readonly host: LiveHostCoordinator;
  readonly switch: LiveSwitch;
  readonly setup: LiveSetupController;
  private readonly calls: LiveSessionCoordinator;

  constructor(daemon: ServeDaemon) {
    const configuration = readLiveVoiceConfiguration(loadUserSettings().merged);
    this.host = new LiveHostCoordinator({
      daemonInstanceNonce: daemon.instanceNonce,
      shortcut: configuration.shortcut,
      handlers: {
        beforeStart: async () => {
          this.assertEnabled();
          await this.switch.bindLiveRuntimeHandlers();
          // What was refused before may be in order by now, and only a call can tell.
          this.host.setProviderReachability();
        },
        onStart: call => this.calls.start(call),
        onStop: call => this.calls.stop(call),
        onInputAudio: frame => this.calls.pushAudio(frame),
      },
      onStatus: status => publishStatus(daemon, status),
    });
    this.calls = new LiveSessionCoordinator({
      daemon,
      host: this.host,
      loadSettings: () => loadUserSettings().merged,
    });
    const tasks = new LiveTaskService(daemon);
    this.switch = new LiveSwitch(daemon, this.host, {
      captureScreenContext: callerId => tellReason(() => this.host.captureScreenContext(callerId)),
      runTaskTool: (callerId, name, args) => tellReason(() => tasks.handle(callerId, name, args)),
      speakToUser: (callerId, message) =>
        tellReason(() => this.calls.speakToUser(callerId, message)),
    });
    this.setup = new LiveSetupController({ host: this.host, liveSwitch: this.switch });
    this.switch.start(configuration.enabled);
  }

  /** `nonce`: what the companion program has read in the record by which the daemon is found. */
  attachHost(socket: WebSocket, nonce: string | undefined): void {
    if (this.switch.isEnabled) this.host.attachHost(socket, nonce);
    else socket.close(1001, 'Live Voice disabled.');
  }

  async start(mode: LiveMode): Promise<LiveStatus> {
    this.assertEnabled();
    return this.host.requestStart(mode);
  }

  async end(): Promise<void> {
    this.switch.seal();
    this.host.dispose();
    await this.calls.settle();
  }

  private assertEnabled(): void {
    if (this.switch.isEnabled) return;
    const status = this.host.getStatus();
    throw new LiveUnavailableError({
      ...status,
      available: false,
      message: 'Live Voice is disabled.',
    });
  }
}

/** The model reads why it can't have what it wants. Of other errors it would learn only that there was one. */
async function tellReason<Result>(run: () => Promise<Result>): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    const hint = getErrorMessage(error);
    throw new AcpRequestError(INVALID_PARAMS, hint, { errorKind: 'live_refused', hint });
  }
}

const INVALID_PARAMS = -32_602;

/** The user's own alone: a project must not choose who listens. */
function loadUserSettings() {
  return loadSettings(undefined, { skipLoadEnvironment: true, skipWorkspaceSettings: true });
}

function publishStatus({ registry }: ServeDaemon, status: LiveStatus): void {
  for (const { bridge } of registry.listAll()) {
    bridge.publishWorkspaceEvent({ type: WORKSPACE_EVENTS.liveStatusChanged, data: status });
  }
}
