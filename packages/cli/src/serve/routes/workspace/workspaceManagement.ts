import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { isTrustedLoopbackCaller } from '../../gates/mutationGate.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { type ParsedBody, RequestError, safeBody } from '../../http/requestParsing.ts';
import { isNativeDirectoryPickerAvailable, pickDirectory } from '../../local/directoryPicker.ts';
import {
  registerScratchWorkspace,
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
        if (!response.headersSent) response.json(result);
      } catch (error) {
        sendBridgeError(response, error, { route }, log);
      }
    };
  const findEntry = ({ params }: Request) =>
    resolveWorkspaceEntry(registry, String(params['workspace'] ?? ''));

  app.get(
    '/workspaces',
    answer('GET /workspaces', () => ({ v: 1, workspaces: registry.listEntries().map(describe) })),
  );

  app.post(
    '/workspaces',
    requireOperator,
    answer('POST /workspaces', async ({ cwd, persist, displayName, kind }, _request, response) => {
      if (kind !== undefined) {
        if (kind !== 'scratch') throw new RequestError('`kind` must be "scratch" when provided');
        const name = { displayName: displayName ?? '' };
        const entry = await registerScratchWorkspace(daemon, name);
        response.status(201);
        return describe(entry);
      }
      if (persist !== undefined && typeof persist !== 'boolean') {
        throw new RequestError('`persist` must be a boolean');
      }
      const entry = await registerWorkspace(daemon, cwd, {
        persist: persist === true,
        displayName: displayName ?? '',
      });
      response.status(201);
      return describe(entry);
    }),
  );

  app.patch(
    '/workspaces/:workspace',
    requireOperator,
    answer('PATCH /workspaces/:workspace', async ({ displayName }, request) => {
      const entry = findEntry(request);
      await renameWorkspace(daemon, entry, displayName);
      return describe(entry);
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
      if (!isServed && (await registrationStore(daemon).removeById(workspaceId))) {
        return { workspaceId, removed: true };
      }
      const entry = findEntry(request);
      await unregisterWorkspace(daemon, entry, { force: force === true });
      return { workspaceId: entry.workspaceId, removed: true };
    }),
  );

  app.get(
    '/workspace-registrations',
    answer('GET /workspace-registrations', () => {
      const { workspaces, displayNames, ...file } = registrationStore(daemon).read();
      const entries = workspaces.map(cwd => {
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

  app.post(
    '/workspace-directory-picker',
    requireOperator,
    answer('POST /workspace-directory-picker', async (_body, request, response) => {
      // For a phone, it would open in an empty room.
      if (!isTrustedLoopbackCaller(request)) throw new HostOnlyError();
      if (!isNativeDirectoryPickerAvailable()) throw new DirectoryPickerError('unavailable');
      const client = new AbortController();
      response.once('close', () => client.abort());
      const path = await pickDirectory(client.signal).catch(error => {
        log.warn(`native directory picker failed: ${getErrorMessage(error)}`);
        throw new DirectoryPickerError('failed');
      });
      const selected = path !== undefined;
      return { kind: 'workspace-directory-picker', selected, ...(selected && { path }) };
    }),
  );
}

class DirectoryPickerError extends ServeError {
  override readonly name = 'DirectoryPickerError';

  constructor(problem: 'unavailable' | 'failed') {
    const isUnavailable = problem === 'unavailable';
    super(
      isUnavailable
        ? 'Native directory picker is unavailable'
        : 'Failed to open native directory picker',
      { status: isUnavailable ? 501 : 500, code: `directory_picker_${problem}` },
    );
  }
}

class HostOnlyError extends ServeError {
  override readonly name = 'HostOnlyError';

  constructor() {
    super('This opens a window on the machine of the daemon. Ask for it there.', {
      status: 409,
      code: 'host_only',
    });
  }
}

function describe(entry: WorkspaceRegistryEntry) {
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
