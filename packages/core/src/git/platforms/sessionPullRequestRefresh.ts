/** Looks up what has become of the pull requests that a project's sessions know. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { findGitRoot } from '../gitFolders.ts';
import {
  buildPullRequestIssuesQuery,
  fetchAttributionRepoKeys,
  fetchGitHubPullRequests,
  runGhGraphql,
} from './github.ts';
import {
  isValidSessionPrIssue,
  pullRequestKey,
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
 * One pass over all sessions, with one question for the repository however many they are. Gives how
 * many entries have changed.
 */
export async function refreshSessionPullRequests(
  store: SessionPrStore,
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<number> {
  const root = findGitRoot(directory);
  const sidecars = root === undefined ? [] : await findSidecars(store);
  if (root === undefined || sidecars.length === 0) return 0;
  const keys = await fetchAttributionRepoKeys(root, env);
  const numbers = new Set<number>();
  for (const { urls } of sidecars) {
    for (const key of urls.map(pullRequestKey)) {
      if (key && Object.values(keys).includes(key.repo)) numbers.add(key.number);
    }
  }
  if (numbers.size === 0) return 0;
  const fetched = await fetchStates(
    root,
    [...numbers].sort((a, b) => a - b),
    env,
  );
  let count = 0;
  for (const { path } of sidecars) count += await updateSessionPrStates(path, fetched);
  return count;
}

async function findSidecars(store: SessionPrStore) {
  const found: Array<{ path: string; urls: string[] }> = [];
  for (const sessionId of store.listSessionIdsWithPrSidecar('active')) {
    if (!(await store.sessionPrSidecarBelongsToCurrentProject(sessionId, 'active'))) continue;
    const path = store.getPrSessionPath(sessionId);
    const prs = await readSessionPrs(path).catch(() => null);
    if (prs?.length) found.push({ path, urls: prs.map(({ url }) => url) });
  }
  return found;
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
