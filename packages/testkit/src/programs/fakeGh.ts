/** What the command-line tools of code platforms do, for `createFakePrograms`. */
import type { FakeBehaviour } from './createFakePrograms.ts';

export interface FakePullRequest {
  number: number;
  url: string;
  /** In capitals, as GitHub says it. */
  state?: string;
  closes?: Array<{ number: number; url: string; state: string; stateReason?: string }>;
  [field: string]: unknown;
}

/** Logged in, with some pull requests. The next one that is created gets the given address. */
export function fakeGh(
  repositoryUrl: string,
  pullRequests: readonly FakePullRequest[] = [],
  createdUrl = `${repositoryUrl}/pull/${pullRequests.length + 1}`,
): FakeBehaviour {
  const lookups = pullRequests.map(({ number, url, closes = [] }) => [
    `p${number}`,
    { number, url, closingIssuesReferences: { nodes: closes } },
  ]);
  const repository = Object.fromEntries(lookups);
  return {
    stderr: 'unknown command\n',
    exitCode: 1,
    answers: [
      { pattern: '^auth status', exitCode: 0 },
      { pattern: '^repo view', stdout: JSON.stringify({ url: repositoryUrl, parent: null }) },
      { pattern: '^pr list', stdout: JSON.stringify(pullRequests) },
      { pattern: '^pr create', stdout: `${createdUrl}\n` },
      { pattern: '^pr view', stderr: 'no pull requests found for branch "x"\n', exitCode: 1 },
      { pattern: '^api graphql', stdout: JSON.stringify({ data: { repository } }) },
    ],
  };
}

export interface ReviewedPullRequest {
  number: number;
  headRefOid: string;
  author?: string;
  body?: string;
  issues?: Array<{ number: number; title: string; body: string }>;
  /** As the platform's interface lists them. */
  comments?: object[];
  /** By others. Those that are posted here follow them. */
  reviews?: object[];
  checks?: object[];
  /** How the next posts are answered. The review is kept all the same, if it says so. */
  posts?: Array<{ times: number } & Omit<FakeBehaviour, 'answers'>>;
}

/** What a review asks about one pull request. */
export function fakeGhForReview({
  number,
  headRefOid,
  author = 'ann',
  body = '',
  issues = [],
  comments = [],
  reviews = [],
  checks = [],
  posts = [],
}: ReviewedPullRequest): FakeBehaviour {
  const facts = {
    headRefOid,
    baseRefName: 'main',
    author: { login: author },
    title: 'T',
    body,
    statusCheckRollup: checks,
  };
  const toLines = (items: readonly object[]) => items.map(it => `${JSON.stringify(it)}\n`).join('');
  const own = { user: { login: 'reviewer' } };
  const post = `^api -X POST .*/pulls/${number}/reviews`;
  return {
    stderr: `GraphQL: Could not resolve to a PullRequest\n`,
    exitCode: 1,
    answers: [
      { pattern: '^auth status', exitCode: 0 },
      {
        pattern: `^pr view ${number} .*closingIssuesReferences`,
        stdout: JSON.stringify({
          closingIssuesReferences: issues.map(it => ({ number: it.number })),
        }),
      },
      { pattern: `^pr view ${number} `, stdout: JSON.stringify(facts) },
      ...issues.map(issue => ({
        pattern: `^issue view ${issue.number} `,
        stdout: JSON.stringify({ ...issue, comments: [] }),
      })),
      {
        pattern: `^api --paginate .*/pulls/${number}/comments`,
        stdout: toLines(comments),
        prints: { kept: 'reviews', member: 'comments', with: own },
      },
      {
        pattern: `^api --paginate .*/pulls/${number}/reviews`,
        stdout: toLines(reviews),
        prints: { kept: 'reviews', with: own },
      },
      { pattern: `^api --paginate .*/issues/${number}/comments`, stdout: '' },
      ...posts.map(answer => ({ pattern: post, ...answer })),
      { pattern: post, keeps: 'reviews', stdout: '{"html_url":"https://github.com/r/1"}\n' },
      { pattern: '^api graphql .*viewer', stdout: 'reviewer\n' },
    ],
  };
}

export const GH_LOGGED_OUT: FakeBehaviour = {
  stderr: 'To get started with GitHub CLI, please run:  gh auth login\n',
  exitCode: 4,
};

export const GH_HANGS: FakeBehaviour = { delayMs: 60_000 };

/** Refuses the title or branch of a new pull request. */
export const GH_UNPROCESSABLE: FakeBehaviour = {
  stderr: 'pull request create failed: HTTP 422: Validation Failed\n',
  exitCode: 1,
};

/** Fails once like a server that is restarting, and then answers. */
export function fakeDovx(answer: object): FakeBehaviour {
  const stdout = JSON.stringify(answer);
  return {
    stdout,
    answers: [
      { pattern: '^--version', stdout: 'dovx 2.3.4\n' },
      { pattern: '.', times: 1, stderr: 'HTTP 502 Bad Gateway\n', exitCode: 1 },
    ],
  };
}

/** A merge request whose remarks are kept. Of those that are created one fails, if that is wanted. */
export function fakeDovxForReview({
  number,
  headCommit,
  failsAt,
}: {
  number: number;
  headCommit: string;
  failsAt?: number;
}): FakeBehaviour {
  const create = `^repo mr comment create --mr ${number} `;
  const mergeRequest = { headCommit, targetBranch: 'main', author: { username: 'ann' } };
  const kept = { keeps: 'notes', stdout: '{"id":1}' };
  return {
    answers: [
      { pattern: '^auth whoami', stdout: '{"account":"me"}' },
      { pattern: `^repo mr view --mr ${number} `, stdout: JSON.stringify({ mergeRequest }) },
      { pattern: '^repo mr comment list .*--resolved', stdout: '[]' },
      {
        pattern: '^repo mr comment list',
        prints: {
          kept: 'notes',
          names: { message: 'note', file: 'path' },
          with: { author: 'me' },
          asList: true,
        },
      },
      ...(failsAt === undefined
        ? []
        : [
            { pattern: create, times: failsAt - 1, ...kept },
            { pattern: create, times: 1, stderr: 'connection reset\n', exitCode: 1 },
          ]),
      { pattern: create, ...kept },
    ],
  };
}
