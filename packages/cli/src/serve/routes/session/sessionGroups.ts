/*
 * Keeps the groups into which a workspace's sessions are sorted, and the place of each session
 * among them. Reading goes directly to the organization service, while changes to groups run
 * through `arrange` after a check of the workspace's trust. The place of a single session is set
 * by `organizeSession`, whether the path names a workspace or only the session.
 */
import { SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { safeBody } from '../../http/requestParsing.ts';
import {
  arrange,
  organizeSession,
  sessionOrganization,
} from '../../sessions/sessionArrangement.ts';
import { findSessionOwnerInAnyState } from '../../sessions/sessionOwner.ts';
import { UntrustedWorkspaceError } from '../../workspaces/untrustedWorkspace.ts';
import {
  answering,
  type NamedWorkspaceCall,
  type NamedWorkspaceMethod,
  onNamedWorkspace,
} from './onNamedWorkspace.ts';

export function registerSessionGroups(routes: ServeRoutes): void {
  const { app, daemon } = routes;
  // Mounts like `onNamedWorkspace`, but with the trust check in front of the handler. A workspace
  // that is neither trusted nor primary is refused before its groups are touched.
  const change = (
    method: NamedWorkspaceMethod,
    path: string,
    handle: (call: NamedWorkspaceCall) => unknown,
  ) =>
    onNamedWorkspace(routes, method, path, call => {
      const { trusted, primary, workspaceCwd } = call.runtime;
      // The user has started the daemon in the primary one, and nothing of the project is touched.
      if (!trusted && !primary) throw new UntrustedWorkspaceError(workspaceCwd);
      return handle(call);
    });

  // Mounted without that check, so listing groups also works where changing them is refused.
  onNamedWorkspace(routes, 'get', '/session-groups', async ({ runtime }) => ({
    groups: await sessionOrganization(runtime).listGroups(),
  }));
  change('post', '/session-groups', async ({ runtime, body: { name, color }, response }) => {
    const group = await arrange(runtime, service => service.createGroup({ name, color }));
    // Set after the group exists, so that a failed creation keeps its error status.
    response.status(201);
    return { group };
  });
  change('patch', '/session-groups/:groupId', async ({ runtime, body, params }) => {
    // The fields go on as the client sent them, with `undefined` for one left out; nothing is
    // checked at this point.
    const { name, color, order } = body;
    const { groupId = '' } = params;
    return {
      group: await arrange(runtime, it => it.updateGroup(groupId, { name, color, order })),
    };
  });
  change('delete', '/session-groups/:groupId', async ({ runtime, params: { groupId = '' } }) => ({
    deleted: await arrange(runtime, service => service.deleteGroup(groupId)),
  }));

  app.patch(
    '/session/:id/organization',
    answering(daemon, 'PATCH /session/:id/organization', async request => {
      const sessionId = String(request.params['id']);
      // The search may find no owner, and the session is then reported as not found before the
      // body is read.
      const runtime = await findSessionOwnerInAnyState(daemon.registry, sessionId);
      if (!runtime) throw new SessionNotFoundError(sessionId);
      return organizeSession(daemon, runtime, sessionId, safeBody(request));
    }),
  );
  // The path names the workspace, so no owner is searched for.
  onNamedWorkspace(routes, 'patch', '/session/:id/organization', ({ runtime, params, body }) =>
    organizeSession(daemon, runtime, params['id'] ?? '', body),
  );
}
