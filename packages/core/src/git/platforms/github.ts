/** Asks GitHub, by its command-line tool, about the repository of a folder. */
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { execCommand } from '../../utils/process/processRunner.ts';
import { truncateCodePoints } from '../../utils/text/formatters.ts';
import { findGitRoot } from '../gitFolders.ts';
import { gitEnv, startGit } from '../gitRunner.ts';
import { SESSION_PR_ISSUE_LIST_LIMIT } from './pullRequestKeys.ts';
import { repoKeyFromWebUrl } from './remoteUrls.ts';

export interface PullRequestSummary {
  number: number;
  title: string;
  url: string;
  author: string;
  headRefName: string;
  state: 'open' | 'draft' | 'merged' | 'closed';
  /**
   * A slim list does not ask for reviews and checks, so there null and `none` mean "not asked",
   * not "nothing there".
   */
  reviewDecision: ReviewDecision;
  checks: CheckState;
  /** Seconds since 1970; 0 when unknown. */
  updatedAt: number;
}

export type CheckState = 'none' | 'pending' | 'passing' | 'failing';
export type ReviewDecision = 'approved' | 'changes_requested' | 'review_required' | null;

type Failure =
  | { kind: 'not_a_repo' }
  | { kind: 'cli_unavailable' }
  | { kind: 'failed'; message: string; gitRoot: string };

export type PullRequestList = { kind: 'ok'; pullRequests: PullRequestSummary[] } | Failure;
export type CreatedPullRequest = { kind: 'ok'; url: string; number: number | null } | Failure;

export interface PullRequestListOptions {
  state?: 'open' | 'closed' | 'merged' | 'all';
  limit?: number;
  /** Leaves out what is slow to gather: reviews and checks. */
  slim?: boolean;
}

/**
 * Failures come back as values: no repository, no `gh`, or a message for the user. One bad entry
 * does not spoil the list, since `toSummary` drops it.
 */
export async function fetchGitHubPullRequests(
  directory: string,
  env?: NodeJS.ProcessEnv,
  { state = 'open', limit = GITHUB_PR_LIST_LIMIT, slim = false }: PullRequestListOptions = {},
): Promise<PullRequestList> {
  const root = findGitRoot(directory);
  if (root === undefined) return { kind: 'not_a_repo' };
  // Keeps the limit between 1 and 1,000: 0 becomes 1, and 5,000 becomes 1,000.
  const count = Math.min(1_000, Math.max(1, limit));
  const fields = slim ? GH_PR_LIST_FIELDS_SLIM : GH_PR_LIST_FIELDS;
  const command = [
    'pr',
    'list',
    '--state',
    state,
    '--limit',
    `${count}`,
    '--json',
    fields.join(','),
  ];
  try {
    // Broken JSON throws here and so ends as `failed`. Valid JSON that is no array passes as an
    // empty list instead.
    const list: unknown = JSON.parse(await runGh(root, command, env));
    const entries = Array.isArray(list) ? list : [];
    return { kind: 'ok', pullRequests: entries.flatMap(entry => toSummary(entry) ?? []) };
  } catch (error) {
    return describeFailure(error, root, 'gh pr list', GH_TIMEOUT_MS);
  }
}

export interface NewPullRequest {
  title: string;
  body?: string;
  base?: string;
  head?: string;
}

export async function createGitHubPullRequest(
  directory: string,
  { title, body = '', base, head }: NewPullRequest,
  env?: NodeJS.ProcessEnv,
): Promise<CreatedPullRequest> {
  const root = findGitRoot(directory);
  if (root === undefined) return { kind: 'not_a_repo' };
  // An empty `base` or `head` is left out like a missing one, so that `gh` picks its default. The
  // body is passed even when empty, because `gh` would otherwise ask for it or refuse to run
  // without a terminal.
  const command = [
    'pr',
    'create',
    '--title',
    title,
    '--body',
    body,
    ...(base ? ['--base', base] : []),
    ...(head ? ['--head', head] : []),
  ];
  try {
    const url = (await runGh(root, command, env, GH_CREATE_TIMEOUT_MS)).trim();
    // The number is taken from the printed address: one that ends in `/pull/42` gives 42. Without
    // a match the result is still `ok`, with null as number, because the request has been created
    // by then.
    const digits = /\/pull\/(\d+)/.exec(url)?.[1];
    return { kind: 'ok', url, number: digits === undefined ? null : Number(digits) };
  } catch (error) {
    return describeFailure(error, root, 'gh pr create', GH_CREATE_TIMEOUT_MS);
  }
}

export type CurrentBranchPullRequest =
  | {
      status: 'pr';
      number: number;
      url: string;
      state: 'open' | 'merged' | 'closed';
      headRefName?: string;
    }
  | { status: 'none' }
  | { status: 'error' };

/**
 * Keeps "this branch has no pull request" apart from "could not find out": a folder outside a
 * repository, a failed call and an answer that lacks a needed field all give `error`.
 */
export async function fetchCurrentBranchPullRequest(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<CurrentBranchPullRequest> {
  const root = findGitRoot(directory);
  if (root === undefined) return { status: 'error' };
  let view: unknown;
  try {
    const command = ['pr', 'view', '--json', 'number,url,state,headRefName'];
    view = parseJson(await runGh(root, command, env));
  } catch (error) {
    // `gh` also exits with a failure when the branch simply has no pull request, so the words on
    // stderr are what tells the two apart.
    const isMissing = /no pull requests found/i.test(readText(error, 'stderr') ?? '');
    return { status: isMissing ? 'none' : 'error' };
  }
  const number = readMember(view, 'number');
  const url = readText(view, 'url');
  const state = readText(view, 'state')?.toLowerCase();
  const headRefName = readText(view, 'headRefName');
  // Narrows the text to the three states of the result type. A draft shows up as `open` here,
  // since `isDraft` is not asked for.
  const isKnown = state === 'open' || state === 'merged' || state === 'closed';
  if (typeof number !== 'number' || url === undefined || !isKnown) return { status: 'error' };
  return { status: 'pr', number, url, state, ...(headRefName !== undefined && { headRefName }) };
}

/** Such as `origin/main`. */
export async function getDefaultBranch(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<string | null> {
  const query = ['symbolic-ref', 'refs/remotes/origin/HEAD', '--short'];
  // Git fails when the remote's HEAD is not recorded locally; `askGit` turns that into empty text,
  // and this into null.
  return (await askGit(directory, query, env)) || null;
}

/** What people call the repository: by its remote, or else by its folder. */
export async function getGitRepoName(directory: string): Promise<string | undefined> {
  const root = findGitRoot(directory);
  if (root === undefined) return undefined;
  const remote = await askGit(root, ['remote', 'get-url', 'origin']);
  // Slashes at the end must go first, or `.git` would not be at the end: `host:team/app.git/`
  // becomes `host:team/app`. The lookbehind lets a match start only at the first slash of a run,
  // which spares repeated scans of long runs.
  const name = (remote || root).replace(/(?<![/\\])[/\\]+$/, '').replace(/\.git$/, '');
  // Cuts after the last separator of whichever kind, so `host:app` gives `app` as well. With no
  // separator the maximum is -1, and the slice from 0 keeps the whole name.
  return name.slice(Math.max(...['/', '\\', ':'].map(mark => name.lastIndexOf(mark))) + 1);
}

export interface AttributionRepoKeys {
  resolved?: string;
  /** The one from which it was forked. */
  parent?: string;
}

export async function fetchAttributionRepoKeys(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<AttributionRepoKeys> {
  const root = findGitRoot(directory);
  if (root === undefined) return {};
  // A failed call counts as empty output. Each key is then left out on its own, so a repository
  // that is no fork can still have `resolved`.
  const output = await runGh(root, ['repo', 'view', '--json', 'url,parent'], env).catch(() => '');
  const view = parseJson(output);
  const resolved = repoKeyFromWebUrl(readText(view, 'url') ?? '');
  const parent = repoKeyFromWebUrl(readText(readMember(view, 'parent'), 'url') ?? '');
  return { ...(resolved && { resolved }), ...(parent && { parent }) };
}

/** Asks for the issues that pull requests close; each stands under its number in the answer. */
export function buildPullRequestIssuesQuery(numbers: readonly number[]): string {
  // GraphQL needs an alias to ask for the same field more than once, and an alias can't start with
  // a digit, hence `p12` for number 12.
  const lookups = numbers.map(
    number =>
      `p${number}: pullRequest(number: ${number}) { number url closingIssuesReferences(first: ${SESSION_PR_ISSUE_LIST_LIMIT}) { nodes { number url state stateReason } } }`,
  );
  return `query($owner: String!, $name: String!) { repository(owner: $owner, name: $name) { ${lookups.join(' ')} } }`;
}

/** Also gives an answer that comes with errors about a part of it. */
export async function runGhGraphql(
  root: string,
  env: NodeJS.ProcessEnv | undefined,
  query: string,
): Promise<string> {
  // With `-F`, `gh` fills in `{owner}` and `{repo}` from the repository of the working directory.
  // The query goes with `-f`, which sends it as plain text.
  const command = [
    'api',
    'graphql',
    '-F',
    'owner={owner}',
    '-F',
    'name={repo}',
    '-f',
    `query=${query}`,
  ];
  try {
    return await runGh(root, command, env, GH_GRAPHQL_TIMEOUT_MS);
  } catch (error) {
    const output = readText(error, 'stdout') ?? '';
    // `gh` exits with a failure when the answer holds errors, though the usable data is on stdout.
    // After a kill that output may be cut off, so the error is passed on, as it is when there is
    // no output.
    if (wasKilled(error) || output.trim() === '') throw error;
    return output;
  }
}

/**
 * A timeout is checked first, because stderr may say nothing about it: the defaults give `gh pr
 * list timed out after 15s`. Other messages are folded into one line and cut to
 * `GH_ERROR_RAW_MAX`. The caller must pass the timeout it really used.
 */
export function ghErrorMessage(
  error: unknown,
  label = 'gh pr list',
  timeoutMs = GH_TIMEOUT_MS,
): string {
  if (wasKilled(error)) return `${label} timed out after ${timeoutMs / 1_000}s`;
  const text =
    readText(error, 'stderr')?.trim() || (error instanceof Error ? error.message : String(error));
  return truncateCodePoints(text.replace(/\s+/g, ' ').trim(), GH_ERROR_RAW_MAX);
}

/** What all checks together say. */
export function aggregateChecks(rollup: unknown): CheckState {
  const entries: unknown[] = Array.isArray(rollup) ? rollup : [];
  const states = entries.map(judgeCheck);
  // The order is the precedence: one failing check outweighs pending ones, and one pending check
  // outweighs those that passed. `none` is left for an empty or missing list.
  for (const state of ['failing', 'pending', 'passing'] as const) {
    if (states.includes(state)) return state;
  }
  return 'none';
}

/**
 * The list mixes two shapes: a commit status has its result in `state`, a check run in
 * `conclusion`. A run without a conclusion, or with an empty one, is pending. One that ended in a
 * word outside the failing set, such as `SKIPPED`, passes, whereas an unfamiliar status state
 * stays pending.
 */
function judgeCheck(entry: unknown): CheckState {
  const isStatus = readText(entry, '__typename') === 'StatusContext';
  const word = readText(entry, isStatus ? 'state' : 'conclusion')?.toUpperCase() || undefined;
  if (isStatus) {
    if (word && FAILING_STATUS_CONTEXT_STATES.has(word)) return 'failing';
    return word === 'SUCCESS' ? 'passing' : 'pending';
  }
  if (word && FAILING_CHECK_RUN_CONCLUSIONS.has(word)) return 'failing';
  return word ? 'passing' : 'pending';
}

/**
 * Words are compared in upper case, so entries must be written that way.
 */
const FAILING_STATUS_CONTEXT_STATES: ReadonlySet<string> = new Set(['FAILURE', 'ERROR']);
const FAILING_CHECK_RUN_CONCLUSIONS: ReadonlySet<string> = new Set([
  'FAILURE',
  'TIMED_OUT',
  'CANCELLED',
  'ACTION_REQUIRED',
  'STARTUP_FAILURE',
]);

const GITHUB_PR_LIST_LIMIT = 50;
const GH_PR_LIST_FIELDS_SLIM = [
  'number',
  'title',
  'url',
  'author',
  'headRefName',
  'state',
  'isDraft',
  'updatedAt',
] as const;
const GH_PR_LIST_FIELDS = [...GH_PR_LIST_FIELDS_SLIM, 'reviewDecision', 'statusCheckRollup'];

const GH_TIMEOUT_MS = 15_000;
const GH_CREATE_TIMEOUT_MS = 60_000;
const GH_GRAPHQL_TIMEOUT_MS = 30_000;
const GH_MAX_BUFFER = 10 * 1_024 * 1_024;
const GH_ERROR_RAW_MAX = 300;

function toSummary(entry: unknown): PullRequestSummary | undefined {
  const number = readMember(entry, 'number');
  // The number is the one field an entry can't do without; missing texts become empty.
  if (!isRecord(entry) || typeof number !== 'number') return undefined;
  // A missing or unreadable date parses to NaN, which becomes 0 below. One minute after the start
  // of 1970 is 60,000 ms, and so 60.
  const seconds = Math.floor(Date.parse(readText(entry, 'updatedAt') ?? '') / 1_000);
  return {
    number,
    title: readText(entry, 'title') ?? '',
    url: readText(entry, 'url') ?? '',
    author: readText(entry['author'], 'login') ?? '',
    headRefName: readText(entry, 'headRefName') ?? '',
    state: readState(entry),
    reviewDecision: mapReviewDecision(entry['reviewDecision']),
    checks: aggregateChecks(entry['statusCheckRollup']),
    updatedAt: Number.isNaN(seconds) ? 0 : seconds,
  };
}

/**
 * `isDraft` counts only while the request is neither merged nor closed: a closed draft is
 * `closed`.
 */
function readState(entry: Record<string, unknown>): PullRequestSummary['state'] {
  const state = readText(entry, 'state')?.toLowerCase();
  if (state === 'merged' || state === 'closed') return state;
  return entry['isDraft'] === true ? 'draft' : 'open';
}

/**
 * `APPROVED` gives `approved`; a word outside the list, or no text at all, gives null.
 */
function mapReviewDecision(decision: unknown): ReviewDecision {
  const word = typeof decision === 'string' ? decision.toLowerCase() : '';
  return REVIEW_DECISIONS.find(each => each === word) ?? null;
}

const REVIEW_DECISIONS = ['approved', 'changes_requested', 'review_required'] as const;

/**
 * The working directory is how `gh` learns which repository is meant. Failures are thrown, and
 * each caller decides what they mean.
 */
async function runGh(
  root: string,
  ghArguments: readonly string[],
  env: NodeJS.ProcessEnv | undefined,
  timeout = GH_TIMEOUT_MS,
): Promise<string> {
  const options = { cwd: root, env: gitEnv(env), timeout, maxBuffer: GH_MAX_BUFFER };
  return (await execCommand('gh', ghArguments, options)).stdout;
}

function describeFailure(
  error: unknown,
  gitRoot: string,
  label: string,
  timeoutMs: number,
): Failure {
  // ENOENT means the program could not be found, which calls for installing it rather than for
  // showing a message.
  if (hasErrorCode(error, 'ENOENT')) return { kind: 'cli_unavailable' };
  return { kind: 'failed', message: ghErrorMessage(error, label, timeoutMs), gitRoot };
}

function wasKilled(error: unknown): boolean {
  return readMember(error, 'killed') === true;
}

/** Empty when git has no answer. */
async function askGit(
  directory: string,
  gitArguments: readonly string[],
  env?: NodeJS.ProcessEnv,
): Promise<string> {
  // Looks for the root itself, so callers may pass a folder deep inside the repository.
  const root = findGitRoot(directory);
  if (root === undefined) return '';
  const options = { ...(env && { env }), timeoutMs: GIT_REMOTE_TIMEOUT_MS };
  // Git ends its answer with a line break, which would otherwise become part of a branch or
  // repository name.
  return (await startGit(root, gitArguments, options).catch(() => '')).trim();
}

const GIT_REMOTE_TIMEOUT_MS = 5_000;
