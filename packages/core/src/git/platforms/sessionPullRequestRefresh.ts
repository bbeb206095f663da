/** Looks up what has become of the pull requests that a project's sessions know. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { findGitRoot } from '../gitFolders.ts';
import { type DovaWorkspaceRepo, parseDovaMrView, resolveDovaWorkspaceRepo } from './dova.ts';
import { checkDovxAvailable, runDovxJson } from './dovxRunner.ts';
import {
  buildPullRequestIssuesQuery,
  fetchAttributionRepoKeys,
  fetchGitHubPullRequests,
  runGhGraphql,
} from './github.ts';
import { isDovaCanonicalHost } from './platformHosts.ts';
import {
  isValidSessionPrIssue,
  pullRequestKey,
  type SessionPr,
  type SessionPrIssue,
  type SessionPrIssueState,
} from './pullRequestKeys.ts';
import { readSessionPrs, updateSessionPrStates } from './sessionPullRequests.ts';

/** Where the sessions of a project are found. */
export interface SessionPrStore {
  listSessionIdsWithPrSidecar(state: 'active'): string[];
  sessionPrSidecarBelongsToCurrentProject(sessionId: string, state: 'active'): Promise<boolean>;
  getPrSessionPath(sessionId: string): string;
}

type FetchedPr = { url: string; state?: 'open' | 'merged' | 'closed'; issues?: SessionPrIssue[] };

/**
 * One pass over all sessions. GitHub is asked once for all of them, however many they are. Gives those of
 * which something has changed.
 */
export async function refreshSessionPullRequests(
  store: SessionPrStore,
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<string[]> {
  const root = findGitRoot(directory);
  const sidecars = root === undefined ? [] : await findSidecars(store);
  if (root === undefined || sidecars.length === 0) return [];
  const known = sidecars.flatMap(({ prs }) => prs);
  const dova = await resolveDovaWorkspaceRepo(root, env);
  const fetched = dova
    ? await fetchMergeRequests(dova, known, env)
    : await fetchPullRequests(root, known, env);
  const changed: string[] = [];
  for (const { sessionId, path } of fetched.size > 0 ? sidecars : []) {
    if ((await updateSessionPrStates(path, fetched)) > 0) changed.push(sessionId);
  }
  return changed;
}

interface Sidecar {
  sessionId: string;
  path: string;
  prs: SessionPr[];
}

async function findSidecars(store: SessionPrStore): Promise<Sidecar[]> {
  const found: Sidecar[] = [];
  for (const sessionId of store.listSessionIdsWithPrSidecar('active')) {
    if (!(await store.sessionPrSidecarBelongsToCurrentProject(sessionId, 'active'))) continue;
    const path = store.getPrSessionPath(sessionId);
    const prs = await readSessionPrs(path).catch(() => null);
    if (prs?.length) found.push({ sessionId, path, prs });
  }
  return found;
}

/** One by one, since the tool knows no other way. What was merged stays so. */
async function fetchMergeRequests(
  { repoPath }: DovaWorkspaceRepo,
  known: readonly SessionPr[],
  env: NodeJS.ProcessEnv | undefined,
): Promise<Map<number, FetchedPr>> {
  const fetched = new Map<number, FetchedPr>();
  const wanted = known.filter(
    ({ url, state }) => state !== 'merged' && isDovaCanonicalHost(new URL(url).hostname, env),
  );
  if (wanted.length === 0) return fetched;
  try {
    await checkDovxAvailable();
  } catch (error) {
    log.debug('Merge requests can not be looked up:', error);
    return fetched;
  }
  for (const number of new Set(wanted.map(it => it.number))) {
    const command = ['repo', 'mr', 'view', '--mr', `${number}`, '--repo', repoPath];
    try {
      fetched.set(number, parseDovaMrView(await runDovxJson(command), number));
    } catch (error) {
      log.debug(`Merge request ${number} could not be looked up:`, error);
    }
  }
  return fetched;
}

async function fetchPullRequests(
  root: string,
  known: readonly SessionPr[],
  env: NodeJS.ProcessEnv | undefined,
): Promise<Map<number, FetchedPr>> {
  const keys = Object.values(await fetchAttributionRepoKeys(root, env));
  const numbers = known.flatMap(({ url }) => {
    const key = pullRequestKey(url);
    return key && keys.includes(key.repo) ? [key.number] : [];
  });
  if (numbers.length === 0) return new Map();
  return fetchStates(
    root,
    [...new Set(numbers)].sort((a, b) => a - b),
    env,
  );
}

async function fetchStates(
  root: string,
  numbers: readonly number[],
  env: NodeJS.ProcessEnv | undefined,
): Promise<Map<number, FetchedPr>> {
  const fetched = new Map<number, FetchedPr>();
  const [answer, list] = await Promise.all([
    runGhGraphql(root, env, buildPullRequestIssuesQuery(numbers)).catch(error => {
      log.debug('The issues of pull requests could not be looked up:', error);
      return '';
    }),
    fetchGitHubPullRequests(root, env, { state: 'all', limit: 1_000, slim: true }),
  ]);
  const repository = readMember(readMember(parseJson(answer), 'data'), 'repository');
  for (const number of numbers) {
    const view = readMember(repository, `p${number}`);
    const url = readText(view, 'url');
    if (url !== undefined) fetched.set(number, { url, issues: readIssues(view) });
  }
  for (const { number, url, state } of list.kind === 'ok' ? list.pullRequests : []) {
    if (!numbers.includes(number)) continue;
    const known = fetched.get(number);
    fetched.set(number, { ...(known ?? { url }), state: state === 'draft' ? 'open' : state });
  }
  return fetched;
}

function readIssues(view: unknown): SessionPrIssue[] {
  const nodes = readMember(readMember(view, 'closingIssuesReferences'), 'nodes');
  const issues: unknown[] = (Array.isArray(nodes) ? nodes : []).map(node => ({
    number: readMember(node, 'number'),
    url: readMember(node, 'url'),
    state: readIssueState(node),
  }));
  return issues.filter(isValidSessionPrIssue);
}

function readIssueState(node: unknown): SessionPrIssueState {
  if (readText(node, 'state')?.toUpperCase() !== 'CLOSED') return 'open';
  const reason = readText(node, 'stateReason')?.toUpperCase();
  return reason === 'NOT_PLANNED' || reason === 'DUPLICATE' ? 'not_planned' : 'completed';
}

const log = createDebugLogger('PULL_REQUESTS');
