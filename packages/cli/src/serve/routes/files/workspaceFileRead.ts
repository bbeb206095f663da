import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { applyReadHeaders, onFiles, readCountQuery, workspaceRelative } from './fileRequests.ts';

/** Looking through a project. That takes no trust. */
export function registerWorkspaceFileReads(routes: ServeRoutes): void {
  applyReadHeaders(routes.app, ['/file', '/stat', '/list', '/glob']);

  onFiles(routes, 'get', '/file', {}, async ({ files, request, runtime, requireQuery }) => {
    const path = await files.resolve(requireQuery('path'), 'read');
    const { cursor } = request.query;
    const text = await files.readText(path, {
      line: readCountQuery(request, 'line'),
      limit: readCountQuery(request, 'limit'),
      maxBytes: readCountQuery(request, 'maxBytes'),
      cursor: typeof cursor === 'string' ? cursor : undefined,
    });
    return { kind: 'file', path: workspaceRelative(runtime, path), ...text };
  });

  onFiles(routes, 'get', '/file/bytes', {}, async ({ files, request, runtime, requireQuery }) => {
    const path = await files.resolve(requireQuery('path'), 'read');
    const bytes = await files.readBytes(path, {
      offset: readCountQuery(request, 'offset', 0) ?? 0,
      maxBytes: Math.min(readCountQuery(request, 'maxBytes') ?? MAX_BYTES, MAX_BYTES),
    });
    return { kind: 'bytes', path: workspaceRelative(runtime, path), ...bytes };
  });

  onFiles(routes, 'get', '/stat', {}, async ({ files, runtime, requireQuery }) => {
    const path = await files.resolve(requireQuery('path'), 'stat');
    const status = await files.stat(path);
    return { kind: 'stat', path: workspaceRelative(runtime, path), ...status };
  });

  onFiles(routes, 'get', '/list', {}, async ({ files, request, runtime, requireQuery }) => {
    const path = await files.resolve(requireQuery('path'), 'list');
    const includeIgnored = /^(?:1|true)$/.test(String(request.query['includeIgnored']));
    // One more shows whether there are more.
    const found = await files.list(path, { includeIgnored, maxEntries: MAX_LIST_ENTRIES + 1 });
    return {
      kind: 'list',
      path: workspaceRelative(runtime, path),
      entries: found.slice(0, MAX_LIST_ENTRIES),
      truncated: found.length > MAX_LIST_ENTRIES,
      matchedIgnore: null,
    };
  });

  onFiles(routes, 'get', '/glob', {}, async ({ files, request, response, requireQuery }) => {
    const wanted = readCountQuery(request, 'maxResults') ?? MAX_GLOB_RESULTS;
    const pattern = requireQuery('pattern');
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    const maxResults = Math.min(wanted, MAX_GLOB_RESULTS);
    return { kind: 'glob', path: '.', ...(await files.glob(pattern, maxResults, gone.signal)) };
  });
}

const MAX_BYTES = 1024 * 1024;
const MAX_LIST_ENTRIES = 2_000;
const MAX_GLOB_RESULTS = 1_000;
