/*
 * Lists and opens GitHub pull requests for a folder of the workspace, and tells the default
 * branch. The two pull request calls return a result with a `kind` instead of throwing, and one
 * function turns each `kind` other than `ok` into an HTTP error. Opening runs inside
 * `changeRepository`, as the git changes do; the reads call GitHub's helpers directly.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { redactGitMessage } from '@tarn-code/core/git/gitMutations';
import {
  createGitHubPullRequest,
  fetchGitHubPullRequests,
  getDefaultBranch,
  type NewPullRequest,
  type PullRequestListOptions,
} from '@tarn-code/core/git/platforms/github';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import { changeRepository } from '../../services/git/repositoryChanges.ts';
import { resolveContainedCwd } from '../../workspaces/workspaceResolvers.ts';
import { onWorkspace } from '../onWorkspace.ts';
import { readCountQuery } from './fileRequests.ts';
import { requireFolder } from './workspaceGit.ts';

/** By `gh`, with the login that the user has given it. */
export function registerWorkspaceGitHub(routes: ServeRoutes): void {
  const trusted = { needsTrust: true };

  onWorkspace(routes, 'get', '/github/prs', trusted, async ({ request, runtime }) => {
    const { cwd, state } = request.query;
    const folder = resolveContainedCwd(runtime.workspaceCwd, cwd);
    const limit = readCountQuery(request, 'limit');
    const list = await fetchGitHubPullRequests(folder, runtime.env, {
      ...(state !== undefined && { state: readState(state) }),
      ...(limit !== undefined && { limit }),
    });
    if (list.kind !== 'ok') throw toServeError(list);
    return { v: 1, workspaceCwd: folder, pullRequests: list.pullRequests };
  });

  const change = { isStrict: true, needsTrust: true };
  onWorkspace(routes, 'post', '/github/prs/create', change, async call => {
    const { runtime, body } = call;
    // Stricter than the list above: a folder that cannot be found ends the request, so no pull
    // request is opened from a repository around it.
    const folder = requireFolder(call);
    const wanted = readNewPullRequest(body);
    const created = await changeRepository(folder, 'pull request', () =>
      createGitHubPullRequest(folder, wanted, runtime.env),
    );
    if (created.kind !== 'ok') throw toServeError(created);
    return { url: created.url, number: created.number };
  });

  const qualified = { needsTrust: true, forms: 'qualified' } as const;
  onWorkspace(
    routes,
    'get',
    '/github/default-branch',
    qualified,
    async ({ runtime, assertOpen }) => {
      // Asks about the root of the workspace; a `cwd` in the query is not read here, unlike in the
      // other two routes.
      const branch = await getDefaultBranch(runtime.workspaceCwd, runtime.env);
      assertOpen();
      // The fallback keeps `branch` a string when no default branch could be found.
      return { branch: branch ?? 'origin/main' };
    },
  );
}

/**
 * Returning the element found in `STATES` gives the narrow type without a cast. A repeated `state`
 * arrives as an array, equals none of them and is refused.
 */
function readState(given: unknown): NonNullable<PullRequestListOptions['state']> {
  const state = STATES.find(each => each === given);
  if (state) return state;
  throw new RequestError(`state must be one of ${STATES.join(', ')}`);
}

const STATES = ['open', 'closed', 'merged', 'all'] as const;

function readNewPullRequest(body: ParsedBody): NewPullRequest {
  const [title, text, base, head] = ['title', 'body', 'base', 'head'].map(name => {
    const value = body[name];
    if (value === undefined || typeof value === 'string') return value;
    throw new RequestError(`${name} must be a string`);
  });
  // Only the title is required. An empty `body` is still passed on, while an empty `base` or
  // `head` is dropped as if it had not been given.
  if (!title?.trim()) throw new RequestError('title is required', 'missing_title');
  return {
    title: title.trim(),
    ...(text !== undefined && { body: text }),
    ...(base && { base }),
    ...(head && { head }),
  };
}

/**
 * Derived from the function that opens pull requests: a new kind of failure there stops the switch
 * below from compiling until it has a case.
 */
type Failure = Exclude<Awaited<ReturnType<typeof createGitHubPullRequest>>, { kind: 'ok' }>;

function toServeError(failure: Failure): ServeError {
  switch (failure.kind) {
    case 'not_a_repo':
      return new ServeError('The folder lies in no git repository.', {
        status: 404,
        code: 'not_a_git_repository',
      });
    case 'cli_unavailable':
      return new ServeError(
        'The GitHub CLI (gh) is missing on the machine of the daemon. Install it and sign in with `gh auth login`.',
        { status: 501, code: 'gh_unavailable' },
      );
    case 'failed': {
      // This text goes to the client, so it is redacted first, with the root of the repository as
      // the path to look for.
      const message = redactGitMessage(failure.message, failure.gitRoot);
      return new ServeError(message, { status: 502, code: 'github_failed' });
    }
  }
}
