/*
 * Offers git over HTTP for a folder of the workspace: GET routes read status, diffs, branches and
 * history, and POST routes change the repository. The reads share a wrapper that finds the folder
 * from `cwd` and checks afterwards that the workspace is still open. The changes come from a table
 * whose entries first validate the body and then return the action, which runs inside
 * `changeRepository`. Errors from changes and from the branch list are answered by `sendGitError`;
 * those of the other reads are passed on.
 */
import {
  fetchGitBranches,
  gitCheckout,
  gitCreateBranch,
  gitPush,
} from '@tarn-code/core/git/gitBranches';
import { fetchGitDiff, fetchGitDiffHunksForFile } from '@tarn-code/core/git/gitDiff';
import { fetchGitCommitDetail, fetchGitLog } from '@tarn-code/core/git/gitLog';
import { gitCommit, gitPull } from '@tarn-code/core/git/gitMutations';
import { isValidCheckoutRef, isValidRefName } from '@tarn-code/core/git/refNames';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { FsError } from '../../files/fsError.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import {
  buildCommitDetail,
  buildDiffList,
  buildFileHunks,
  buildLogList,
} from '../../services/git/gitDocuments.ts';
import { GitRequestError, sendGitError } from '../../services/git/gitErrorReply.ts';
import { gitState } from '../../services/git/gitState.ts';
import { changeRepository } from '../../services/git/repositoryChanges.ts';
import {
  resolveContainedCwd,
  resolveContainedCwdOrFail,
} from '../../workspaces/workspaceResolvers.ts';
import { onWorkspace, type WorkspaceCall, type WorkspaceRouteOptions } from '../onWorkspace.ts';
import { applyReadHeaders } from './fileRequests.ts';

export function registerWorkspaceGit(routes: ServeRoutes): void {
  // The `/github` routes are covered here as well; the module that registers them sets no read
  // headers of its own.
  applyReadHeaders(routes.app, ['/git', '/github']);
  registerReads(routes);
  registerChanges(routes);
}

function registerReads(routes: ServeRoutes): void {
  const read = (
    path: string,
    options: WorkspaceRouteOptions,
    handle: (folder: string, call: WorkspaceCall) => Promise<unknown>,
  ) =>
    onWorkspace(routes, 'get', path, options, async call => {
      const { request, runtime, assertOpen } = call;
      const answer = await handle(
        resolveContainedCwd(runtime.workspaceCwd, request.query['cwd']),
        call,
      );
      // The workspace may have been restarted or removed while git ran, and then the answer is
      // dropped.
      assertOpen();
      return answer;
    });
  const trusted = { needsTrust: true };

  // Only the exact value `1` asks for waiting; `wait=true` counts as not given.
  read('/git', trusted, (folder, { request, runtime }) =>
    gitState(runtime).getStatus(folder, request.query['wait'] === '1'),
  );
  read('/git/diff', trusted, async (folder, { runtime }) =>
    buildDiffList(folder, await fetchGitDiff(folder, { isTrusted: runtime.trusted })),
  );
  read('/git/diff/file', trusted, async (folder, { request, runtime }) => {
    const { path, oldPath } = request.query;
    if (typeof path !== 'string' || path === '') {
      throw new FsError('parse_error', 'path query parameter is required');
    }
    // An empty or repeated `oldPath` is treated as absent, whereas the same in `path` is an error.
    const old = typeof oldPath === 'string' && oldPath !== '' ? oldPath : undefined;
    const options = { isTrusted: runtime.trusted };
    return buildFileHunks(folder, path, await fetchGitDiffHunksForFile(folder, path, old, options));
  });
  read('/git/branches', trusted, async (folder, { response, runtime }) => {
    try {
      const branches = await fetchGitBranches(folder, runtime.env);
      return { v: 1, workspaceCwd: folder, available: true, ...branches };
    } catch (error) {
      return sendGitError(response, error, folder);
    }
  });

  // The history of the daemon's own project can be read without trust.
  for (const options of [{ forms: 'primary' }, { forms: 'qualified', needsTrust: true }] as const) {
    read('/git/log', options, async (folder, { request, runtime }) => {
      const { range } = request.query;
      // A blank range is left out, so `?range=%20` gives the same log as no range.
      const wanted = typeof range === 'string' && range.trim() ? { range: range.trim() } : {};
      // `isTrusted` is handed on because the primary form gets here without the trust check.
      const page = { ...parsePagination(request.query), ...wanted, isTrusted: runtime.trusted };
      return buildLogList(folder, await fetchGitLog(folder, page));
    });
    read('/git/log/commit', options, async (folder, { request, runtime }) => {
      const { sha } = request.query;
      // Only 7 to 40 hexadecimal digits pass. This turns away branch names, and also text with a
      // leading dash, which git could take for an option.
      if (typeof sha !== 'string' || !/^[\da-f]{7,40}$/i.test(sha)) {
        throw new FsError('parse_error', 'sha query parameter is required');
      }
      const options = { isTrusted: runtime.trusted };
      return buildCommitDetail(folder, await fetchGitCommitDetail(folder, sha, options));
    });
  }
}

/** The limits are those of the log itself. */
export function parsePagination({ limit, skip }: Record<string, unknown>): {
  limit?: number;
  skip: number;
} {
  // `parseInt` is lenient: `20x` counts as 20, while `abc` or a missing limit gives NaN and leaves
  // `limit` out. For `skip`, NaN and negative numbers such as -5 become 0.
  const count = Number.parseInt(String(limit), 10);
  const left = Number.parseInt(String(skip), 10);
  return { ...(!Number.isNaN(count) && { limit: count }), skip: Math.max(0, left || 0) };
}

/**
 * The second half of a change, run only after its request was found valid.
 */
type Change = (folder: string, env: NodeJS.ProcessEnv) => Promise<object>;

/** Reads the request first, and gives what is to be done. */
type ChangeReader = (body: ParsedBody) => Change;

/**
 * Each key is both the end of the route and the name given to `changeRepository`: `checkout` is
 * served at `/git/checkout`. A new entry therefore opens a new route, with the strict and trust
 * options that all of them share.
 */
const CHANGES: Readonly<Record<string, ChangeReader>> = {
  checkout(body) {
    const ref = requireText(body, 'ref', 'missing_ref');
    if (!isValidCheckoutRef(ref)) throw new GitRequestError('invalid_ref', 'Invalid checkout ref');
    return (folder, env) => gitCheckout(folder, ref, env);
  },
  branch({ name, startPoint }) {
    // A leading dash is refused because git could read the name as an option. Unlike the start
    // point, the name is not trimmed.
    if (typeof name !== 'string' || name.startsWith('-') || !isValidRefName(name)) {
      throw new GitRequestError('invalid_branch_name', 'Invalid branch name');
    }
    if (startPoint !== undefined && typeof startPoint !== 'string') {
      throw new GitRequestError('invalid_start_point', 'startPoint must be a string');
    }
    // A blank start point becomes undefined and is not validated, so it means the same as none.
    const start = startPoint?.trim() || undefined;
    if (start !== undefined && !isValidCheckoutRef(start)) {
      throw new GitRequestError('invalid_start_point', 'Invalid start point');
    }
    return (folder, env) => gitCreateBranch(folder, name, start, env);
  },
  commit(body) {
    const message = requireText(body, 'message', 'missing_message');
    const all = readFlag(body, 'all', 'invalid_all');
    return (folder, env) => gitCommit(folder, message, { all }, env);
  },
  push(body) {
    const setUpstream = readFlag(body, 'setUpstream', 'invalid_set_upstream');
    const force = readFlag(body, 'force', 'invalid_force');
    return (folder, env) => gitPush(folder, { setUpstream, force }, env);
  },
  pull(body) {
    // The error codes are in snake case, so `fetchOnly` needs its own spelling,
    // `invalid_fetch_only`. The defaults in the pattern never apply, since `readFlag` returns a
    // boolean or throws.
    const [fetchOnly = false, stash = false, force = false] = ['fetchOnly', 'stash', 'force'].map(
      name => readFlag(body, name, `invalid_${name === 'fetchOnly' ? 'fetch_only' : name}`),
    );
    // Left out when absent, so that `gitPull` can tell "not said" from `false`. A `null` counts as
    // given and is read as `false`.
    const rebase =
      body['rebase'] === undefined ? {} : { rebase: readFlag(body, 'rebase', 'invalid_rebase') };
    if (force && stash) {
      throw new GitRequestError('invalid_pull', 'stash and force are mutually exclusive');
    }
    if (fetchOnly && (force || stash)) {
      throw new GitRequestError('invalid_pull', 'fetchOnly cannot be combined with stash or force');
    }
    return (folder, env) => gitPull(folder, { fetchOnly, stash, force, ...rebase }, env);
  },
};

function registerChanges(routes: ServeRoutes): void {
  for (const [name, readChange] of Object.entries(CHANGES)) {
    const options = { isStrict: true, needsTrust: true };
    onWorkspace(routes, 'post', `/git/${name}`, options, async call => {
      const { runtime, response, body } = call;
      // Stands outside the `try`, so a bad `cwd` is reported as a `RequestError` and not as a
      // failure of git.
      const folder = requireFolder(call);
      try {
        // The body is read before `changeRepository` is entered, so an invalid request never
        // begins a change.
        const change = readChange(body);
        return await changeRepository(folder, name, () => change(folder, runtime.env));
      } catch (error) {
        return sendGitError(response, error, folder);
      }
    });
  }
}

/** A folder that is gone must not mean the repository around it. */
export function requireFolder({ runtime, request }: WorkspaceCall): string {
  const folder = resolveContainedCwdOrFail(runtime.workspaceCwd, request.query['cwd']);
  if (folder !== undefined) return folder;
  const message = 'cwd is no folder of this workspace';
  throw new RequestError(message, 'invalid_cwd', { message });
}

/**
 * Returns the text trimmed, so a commit message loses blank lines at both ends. Text of blanks
 * alone counts as missing.
 */
function requireText(body: ParsedBody, name: string, code: string): string {
  const text = body[name];
  if (typeof text === 'string' && text.trim() !== '') return text.trim();
  throw new GitRequestError(code, `${name} is required`);
}

/**
 * Absent and `null` both mean `false`. The string `"true"` is refused rather than converted.
 */
function readFlag(body: ParsedBody, name: string, code: string): boolean {
  const flag = body[name] ?? false;
  if (typeof flag === 'boolean') return flag;
  throw new GitRequestError(code, `${name} must be a boolean`);
}
