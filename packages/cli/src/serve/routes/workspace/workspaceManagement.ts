/*
 * Lets clients list, add, rename and remove the workspaces of the daemon, and list the stored
 * registrations. Each handler runs in one wrapper, which sends its result as JSON and turns what
 * it throws into an error reply. The routes that change something pass requireOperator first. The
 * registry knows the entries being served, while the store may also hold folders that are not, so
 * removal and the list of registrations consult both.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { type ParsedBody, RequestError, safeBody } from '../../http/requestParsing.ts';
import {
  createManagedScratchDirectory,
  removeEmptyScratchDirectory,
  scratchRoot,
} from '../../local/scratchRoot.ts';
import {
  registerWorkspace,
  registrationStore,
  renameWorkspace,
  unregisterWorkspace,
} from '../../workspaces/workspaceRegistration.ts';
import { workspaceRegistrationId } from '../../workspaces/workspaceRegistrationId.ts';
import type { WorkspaceRegistryEntry } from '../../workspaces/workspaceRegistry.ts';
import { resolveWorkspaceEntry } from '../../workspaces/workspaceResolvers.ts';

/** Which projects the daemon serves. */
export function registerWorkspaceManagementRoutes({
  app,
  daemon,
  requireOperator,
}: ServeRoutes): void {
  const { registry, log } = daemon;
  const answer =
    (
      route: string,
      handle: (body: ParsedBody, request: Request, response: Response) => unknown,
    ): RequestHandler =>
    async (request, response) => {
      try {
        const result = await handle(safeBody(request), request, response);
        // A status set by the handler, such as 201, goes out with this JSON. Nothing more is sent
        // when the handler has already begun the reply itself.
        if (!response.headersSent) response.json(result);
      } catch (error) {
        sendBridgeError(response, error, { route }, log);
      }
    };
  const findEntry = ({ params }: Request) =>
    resolveWorkspaceEntry(registry, String(params['workspace'] ?? ''));

  app.get(
    '/workspaces',
    answer('GET /workspaces', () => ({
      v: 1,
      workspaces: registry.listEntries().map(describeWorkspace),
    })),
  );

  app.post(
    '/workspaces',
    requireOperator,
    answer('POST /workspaces', async ({ cwd, persist, displayName, kind }, _request, response) => {
      // Both checks come before the scratch folder is made, so a request refused here leaves no
      // folder behind.
      if (kind !== undefined && kind !== 'scratch') {
        throw new RequestError('`kind` must be "scratch" when provided');
      }
      if (persist !== undefined && typeof persist !== 'boolean') {
        throw new RequestError('`persist` must be a boolean');
      }
      // For work that has no folder yet.
      const folder =
        kind === 'scratch' ? await createManagedScratchDirectory(await scratchRoot(daemon)) : cwd;
      // Only an explicit true makes the registration persistent. For a scratch workspace the new
      // folder is used and a given `cwd` is ignored.
      const entry = await registerWorkspace(daemon, folder, {
        persist: persist === true,
        displayName: displayName ?? '',
      });
      // Set only after the registration has succeeded, so a failure does not go out as 201.
      response.status(201);
      return describeWorkspace(entry);
    }),
  );

  app.patch(
    '/workspaces/:workspace',
    requireOperator,
    answer('PATCH /workspaces/:workspace', async ({ displayName }, request) => {
      const entry = findEntry(request);
      await renameWorkspace(daemon, entry, displayName);
      // Described after the rename has finished, so the answer carries the name that the entry has
      // by then.
      return describeWorkspace(entry);
    }),
  );

  app.delete(
    '/workspaces/:workspace',
    requireOperator,
    answer('DELETE /workspaces/:workspace', async ({ force }, request) => {
      if (force !== undefined && typeof force !== 'boolean') {
        throw new RequestError('`force` must be a boolean');
      }
      const workspaceId = String(request.params['workspace'] ?? '');
      // One whose folder is missing is only stored.
      const isServed = registry.getEntryByWorkspaceId(workspaceId) !== undefined;
      // The store is asked only when the registry has no entry of that id. If it removes one,
      // there is nothing to unregister and the answer is complete; if not, the same parameter goes
      // on to findEntry.
      if (!isServed && (await registrationStore(daemon).removeById(workspaceId))) {
        return { workspaceId, removed: true };
      }
      const entry = findEntry(request);
      await unregisterWorkspace(daemon, entry, { force: force === true });
      // Comes after unregistering, so the folder is not taken from a workspace still being served.
      // Ordinary workspaces pass here too, which is why the scratch root goes along for
      // comparison.
      await removeEmptyScratchDirectory(await scratchRoot(daemon), entry.workspaceCwd);
      return { workspaceId: entry.workspaceId, removed: true };
    }),
  );

  app.get(
    '/workspace-registrations',
    answer('GET /workspace-registrations', () => {
      // Names and folders are merged into `entries` below; the other fields of the stored file are
      // answered as they are.
      const { workspaces, displayNames, ...file } = registrationStore(daemon).read();
      const entries = workspaces.map(cwd => {
        // The id is derived from the folder and links the three sources: it is the key of the
        // display name and also finds the served entry. A stored folder that is not served gets
        // `active: false`.
        const id = workspaceRegistrationId(cwd);
        const displayName = displayNames?.[id];
        return {
          id,
          cwd,
          ...(displayName !== undefined && { displayName }),
          active: registry.getEntryByWorkspaceId(id) !== undefined,
          persisted: true,
        };
      });
      return { ...file, entries };
    }),
  );
}

function describeWorkspace(entry: WorkspaceRegistryEntry) {
  // The primary workspace is never described as removable. `persisted` is true as soon as one
  // registration id exists, and an entry without a current runtime counts as not trusted.
  const { workspaceId, workspaceCwd, displayName, primary, registrationIds, state } = entry;
  return {
    workspaceId,
    cwd: workspaceCwd,
    ...(displayName !== undefined && { displayName }),
    primary,
    removable: !primary,
    persisted: registrationIds.length > 0,
    state,
    trusted: entry.current?.runtime.trusted ?? false,
  };
}
