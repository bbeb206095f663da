import { CHANNEL_CONTROL_DEFAULT_TIMEOUT_MS } from '@tarn-code/acp-bridge/timeouts/channelControlTimeouts';
import { type CallOptions, route } from './route.ts';

/** Connections to chats: the process that holds them, and each by its name. */
export const channelRoutes = {
  getChannelWorkerControl: route('GET /workspace/channel', (options: CallOptions = {}) => ({
    clientId: options.clientId,
    timeoutMs: options.timeoutMs,
  })),
  setChannelWorkerSelection: route(
    'PUT /workspace/channel',
    (selection: unknown, options: CallOptions = {}) => ({
      ...change(options),
      body: { selection },
    }),
  ),
  stopChannelWorker: route('DELETE /workspace/channel', (options: CallOptions = {}) =>
    change(options),
  ),
  reloadChannelWorker: route('POST /workspace/channel/reload', (options: CallOptions = {}) => ({
    ...change(options),
    body: {},
  })),
  /** With the kinds that can be set up, and the revision that each change has to name. */
  workspaceChannels: route('GET /workspace/channels'),
  /** With those who wait to be let in. */
  workspaceChannel: route('GET /workspace/channels/:name', (name: string) => ({ params: [name] })),
  /** Sends a text to somebody in a chat. */
  notifyWorkspaceChannel: route(
    'POST /workspace/channel/notify',
    (
      text: string,
      delivery: { channelName: string; type: 'user' | 'chat'; id: string },
      options: CallOptions = {},
    ) => ({ ...change(options), body: { text, delivery } }),
  ),
  upsertWorkspaceChannel: route('PUT /workspace/channels/:name', changeChannel),
  deleteWorkspaceChannel: route('DELETE /workspace/channels/:name', changeChannel),
  setWorkspaceChannelStartup: route('PUT /workspace/channels/:name/startup', changeChannel),
  approveWorkspaceChannelPairing: route(
    'POST /workspace/channels/:name/pairing-requests/approve',
    changeChannel,
  ),
  revokeWorkspaceChannelPairingApproval: route(
    'DELETE /workspace/channels/:name/pairing-approvals',
    changeChannel,
  ),
  workspaceChannelAction: route(
    'POST /workspace/channels/:name/{action}',
    (name: string, action: string, options: CallOptions = {}) => ({
      ...changeChannel(name, {}, options),
      action,
    }),
  ),
};

function changeChannel(name: string, request: object, options: CallOptions = {}) {
  return { ...change(options), params: [name], body: request, mode: 'rest' as const };
}

/** The daemon may have to end and start the connections of all workspaces. */
function change({ clientId, timeoutMs = CHANNEL_CONTROL_DEFAULT_TIMEOUT_MS }: CallOptions) {
  return { clientId, timeoutMs };
}
