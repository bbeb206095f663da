import { route } from '../routes/route.ts';

export interface LiveSetupChange {
  enabled?: boolean;
  /** Empty for the usual one. */
  shortcut?: string;
  apiKey?: { operation: 'replace'; value: string } | { operation: 'clear' };
}

/** Talking with the agent. `live_status_changed` tells of each change. */
export const liveRoutes = {
  /** What is missing for the first call. */
  liveSetup: route('GET /live/setup'),
  changeLiveSetup: route('POST /live/setup', (change: LiveSetupChange) => ({ body: change })),
  /** Goes on after the answer; `liveSetup` tells how far it is. */
  installLiveHost: route('POST /live/setup/install', () => ({ body: {} })),
  launchLiveHost: route('POST /live/setup/launch', () => ({ body: {} })),
  liveStatus: route('GET /live/status'),
  startLiveCall: route('POST /live/start', (mode: 'resume' | 'new' = 'resume') => ({
    body: { mode },
  })),
  stopLiveCall: route('POST /live/stop', () => ({ body: {} })),
  muteLiveCall: route(
    'POST /live/mute',
    (change: { inputMuted?: boolean; outputMuted?: boolean }) => ({ body: change }),
  ),
};
