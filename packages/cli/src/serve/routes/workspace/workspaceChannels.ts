/*
 * Registers the HTTP routes by which a client sets up, pairs, starts and stops the channels of one
 * workspace, and the routes that control the channel manager of the whole daemon. A workspace
 * request passes through one wrapper, which loads the channel code, finds the management service
 * kept for that runtime, repeats the open check and then calls the handler. The handlers give
 * names and bodies to the parsers of the loaded request module before the service gets them. The
 * daemon-wide routes go around this wrapper and talk to the manager directly.
 */
import { join } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { ChannelWorkerControlError } from '../../channels/channelErrors.ts';
import type { ChannelManagementService } from '../../channels/channelManagementService.ts';
import { channelWorkers } from '../../channels/channelWorkers.ts';
import { conversationRuntime } from '../../conversations/conversationRuntime.ts';
import { hostedService } from '../../services/hostedService.ts';
import {
  isInternalWorkspaceRuntime,
  type WorkspaceRuntime,
} from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

const CHANGES = { isStrict: true, needsTrust: true };
const READS = { needsTrust: true };

type Requests = typeof import('../../channels/channelRequests.ts');

/** Clients set up the chats of a workspace, and run them. */
export function registerWorkspaceChannels(routes: ServeRoutes): void {
  const { daemon } = routes;
  /** The code of the channels is loaded by the first one who asks for them. */
  const on = (
    method: 'get' | 'post' | 'put' | 'delete',
    path: string,
    handle: (call: WorkspaceCall, service: ChannelManagementService, requests: Requests) => unknown,
  ) => {
    // The two loads run side by side. Modules stay loaded after the first import, so later
    // requests pay only for the lookup of the service.
    const run = async (call: WorkspaceCall) => {
      const [service, requests] = await Promise.all([
        getManagement(daemon, call.runtime),
        import('../../channels/channelRequests.ts'),
      ]);
      // The loads above wait, and the call may have ended meanwhile. The check stands outside
      // withPublicFailure, so its error leaves as it was thrown.
      call.assertOpen();
      return withPublicFailure(daemon, () => handle(call, service, requests));
    };
    const options = { ...(method === 'get' ? READS : CHANGES), servesConversations: true };
    onWorkspace(routes, method, path, options, call => {
      // An ordinary workspace goes straight to run. In an internal one, a change is refused with
      // status 400 before any channel code is loaded, while a read runs within the activity of the
      // conversation runtime.
      if (!isInternalWorkspaceRuntime(call.runtime)) return run(call);
      if (method !== 'get') throw new ConversationChannelsError();
      return conversationRuntime(daemon).activity.run(() => run(call));
    });
  };

  on('get', '/channels', (_call, service) => service.list());
  on('get', '/channels/:name', ({ params }, service, { parseInstanceName }) =>
    service.read(parseInstanceName(params['name'])),
  );
  // Both parsers run before upsert is called, so a bad name or body changes nothing. assertOpen
  // goes along so that the service can check again between its own steps.
  on('put', '/channels/:name', (call, service, { parseInstanceName, parseUpsert }) =>
    service.upsert(parseInstanceName(call.params['name']), parseUpsert(call.body), call.assertOpen),
  );
  on('delete', '/channels/:name', (call, service, { parseInstanceName, parseExpectedRevision }) =>
    service.remove(
      parseInstanceName(call.params['name']),
      parseExpectedRevision(call.body),
      call.assertOpen,
    ),
  );
  on('put', '/channels/:name/startup', (call, service, { parseInstanceName, parseStartup }) =>
    service.setStartup(
      parseInstanceName(call.params['name']),
      parseStartup(call.body),
      call.assertOpen,
    ),
  );
  on(
    'post',
    '/channels/:name/pairing-requests/approve',
    ({ params, body }, service, { parseInstanceName, parsePairingCode }) =>
      service.approve(parseInstanceName(params['name']), parsePairingCode(body)),
  );
  on(
    'delete',
    '/channels/:name/pairing-approvals',
    ({ params, body }, service, { parseInstanceName, parsePairingSubject }) =>
      service.revoke(parseInstanceName(params['name']), parsePairingSubject(body)),
  );
  for (const action of ['start', 'stop', 'restart'] as const) {
    // These routes alone pass allowsAll. A post to /channels/all/stop is answered with the whole
    // list, one to /channels/foo/stop with what tellChanged gives for foo.
    on('post', `/channels/:name/${action}`, async ({ params }, service, { parseInstanceName }) => {
      const name = parseInstanceName(params['name'], { allowsAll: true });
      // The last part of the path is also the name of the service method, so the list above must
      // hold only names of such methods.
      await service[action](name);
      return name === 'all' ? service.list() : service.tellChanged(name);
    });
  }

  on('get', '/channel-contacts', async (call, _service, { parseFreshness }) => {
    const { request, response, runtime, assertOpen } = call;
    // Set before the query is parsed, so the headers are already on the response when the parser
    // or the store throws.
    response.set({ 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' });
    const freshWithinSeconds = parseFreshness(request.query['freshWithinSeconds']);
    const [{ ObservedContactStore }, { getWorkspaceChannelsFolder }] = await Promise.all([
      import('@tarn-code/channel-base/contacts/observedContactStore'),
      import('@tarn-code/channel-base/state/channelPaths'),
    ]);
    assertOpen();
    const folder = getWorkspaceChannelsFolder(runtime.workspaceCwd);
    try {
      return new ObservedContactStore(join(folder, 'contacts.json')).list(freshWithinSeconds);
    } catch (error) {
      // The cause stays in the log. The ServeError below passes withPublicFailure unchanged, so
      // the client sees this code and not the general one.
      daemon.log.warn('observed channel contacts unavailable', { error });
      throw new ServeError('Observed channel contacts are unavailable.', {
        status: 500,
        code: 'channel_observed_contacts_unavailable',
      });
    }
  });

  registerChannelControl(routes);
}

/** Which channels the daemon runs, over all of its workspaces. */
function registerChannelControl(routes: ServeRoutes): void {
  const { daemon } = routes;
  const channels = () => channelWorkers(daemon);
  // Asks for the manager anew each time, because a change may have brought one into being. Without
  // a manager the fixed state is answered, so a mere read need not obtain one.
  const tell = () => channels().manager?.state ?? DISABLED;
  onWorkspace(routes, 'get', '/channel', READS, tell);
  onWorkspace(routes, 'put', '/channel', CHANGES, async ({ body }) => {
    const { parseSelection } = await import('../../channels/channelRequests.ts');
    const selection = parseSelection(body);
    // The selection is parsed by now, so a body that the parser refuses never gets as far as the
    // manager.
    await (await channels().getManager()).setSelection(selection);
    return tell();
  });
  onWorkspace(routes, 'delete', '/channel', CHANGES, async () => {
    // With no manager there is nothing to disable, and the answer is the disabled state all the
    // same.
    await channels().manager?.disable();
    return tell();
  });
  onWorkspace(routes, 'post', '/channel/reload', CHANGES, async () => {
    // Unlike disabling, a reload needs a manager that exists already: it throws and does not
    // obtain one.
    const { manager } = channels();
    if (!manager) {
      throw new ChannelWorkerControlError(
        'channel_worker_not_enabled',
        'This daemon has no channel worker to reload.',
      );
    }
    await manager.reload();
    return tell();
  });
}

/** Nobody has set up a chat there, and none may work there. */
class ConversationChannelsError extends ServeError {
  override readonly name = 'ConversationChannelsError';

  constructor() {
    super(
      'Channel configuration and lifecycle operations are unavailable in the Conversations workspace.',
      { status: 400, code: 'live_channel_management_reserved' },
    );
  }
}

const DISABLED = { enabled: false, state: 'disabled', transition: 'idle', workers: [] };

/**
 * Keyed by the runtime object and not by its path, so a workspace that gets a new runtime also
 * gets a new service. The weak key lets a service go together with its runtime.
 */
const managements = hostedService(
  'channel settings',
  (_daemon: ServeDaemon) => new WeakMap<WorkspaceRuntime, ChannelManagementService>(),
);

async function getManagement(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
): Promise<ChannelManagementService> {
  const [{ ChannelManagementService: Service }, { readServedChannels }] = await Promise.all([
    import('../../channels/channelManagementService.ts'),
    import('../../channels/servedChannels.ts'),
  ]);
  // Looked up only after the imports. From here to the set below nothing waits, so of two first
  // requests at the same time the second finds the service of the first.
  const known = managements(daemon).get(runtime);
  if (known) return known;
  const service = new Service(runtime, channelWorkers(daemon), () =>
    readServedChannels(daemon.registry, runtime),
  );
  managements(daemon).set(runtime, service);
  return service;
}

/** What nobody has foreseen may hold a secret of the settings. The log has it, without its credentials. */
async function withPublicFailure(daemon: ServeDaemon, run: () => unknown): Promise<unknown> {
  try {
    // The await is needed: without it a rejected promise would leave this function without passing
    // the catch.
    return await run();
  } catch (error) {
    if (error instanceof ServeError) throw error;
    daemon.log.error('channel management failed', { error });
    throw new ServeError('Channel management operation failed.', {
      status: 500,
      code: 'channel_management_failed',
    });
  }
}
