/*
 * Answers the questions of a review about GitHub by running `gh` and reading its JSON. The
 * reader's methods build a command, execGhWithRetry runs it, and tolerant lookups turn the output
 * into the platform's common records. Which host is asked depends on state in ghRunner, so
 * setGhHost must be called before these methods. The functions after the reader serve it or are
 * exported for other steps.
 */
import { GITHUB_HOST } from '@tarn-code/core/git/platforms/platformHosts';
import { parseRemoteUrl } from '@tarn-code/core/git/platforms/remoteUrls';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { ensureAuthenticated, execGhWithRetry, getGhHost, parseNdjson } from './ghRunner.ts';
import { type IssueKey, type PlatformReader, readOriginUrl } from './platform.ts';

export const githubReader: PlatformReader = {
  kind: 'github',
  ensureAuthenticated,
  resolveRepo() {
    // A missing remote and one that cannot be parsed end in the same error. The host is not
    // compared with anything here.
    const repository = parseRemoteUrl(readOriginUrl().out ?? '');
    if (repository) return repository;
    throw new Error('cannot resolve the repository: no `origin` remote that leads to one');
  },
  getClosingIssues(number, ownerRepo) {
    const view = viewPullRequest(number, ownerRepo, ['closingIssuesReferences']);
    // A closing issue may live in another repository, so each key carries its own ownerRepo.
    return readList(view, 'closingIssuesReferences').flatMap(issue => toIssueKey(issue, ownerRepo));
  },
  getIssue(number, ownerRepo) {
    const fields = 'title,body,comments';
    const command = ['issue', 'view', String(number), '--repo', ownerRepo, '--json', fields];
    const issue: unknown = JSON.parse(execGhWithRetry(command));
    return {
      number,
      ownerRepo,
      title: readText(issue, 'title') ?? '',
      body: readText(issue, 'body') ?? '',
      comments: readList(issue, 'comments').map(comment => ({
        author: readText(readMember(comment, 'author'), 'login') ?? '',
        body: readText(comment, 'body') ?? '',
        createdAt: readText(comment, 'createdAt') ?? '',
      })),
    };
  },
  getCommentBody(kind, id, ownerRepo, pr) {
    // Each kind of comment has its own endpoint, and only that of a review needs the number of the
    // pull request.
    const place = {
      inline: `pulls/comments/${id}`,
      issue: `issues/comments/${id}`,
      review: `pulls/${pr}/reviews/${id}`,
    }[kind];
    return (
      readText(JSON.parse(execGhWithRetry(['api', `repos/${ownerRepo}/${place}`])), 'body') ?? ''
    );
  },
  getFetchMeta(number, ownerRepo) {
    const view = viewPullRequest(number, ownerRepo, META_FIELDS);
    const [headRefOid, baseRefName] = [readText(view, 'headRefOid'), readText(view, 'baseRefName')];
    // Head and base are required, whereas a missing title or author is just left out of the
    // result.
    if (!headRefOid || !baseRefName) {
      throw new Error(`gh gives no head and base for the pull request ${number}`);
    }
    const title = readText(view, 'title');
    const author = readText(readMember(view, 'author'), 'login');
    const [additions, deletions, changedFiles] = ['additions', 'deletions', 'changedFiles'].map(
      name => Number(readMember(view, name)),
    );
    // A missing count becomes NaN, and one bad count drops the stats as a whole, so a partial
    // count never looks like a complete one. The zeros below only satisfy the types.
    const isCounted = [additions, deletions, changedFiles].every(Number.isSafeInteger);
    return {
      headRefOid,
      baseRefName,
      isCrossRepository: readMember(view, 'isCrossRepository') === true,
      body: readText(view, 'body') ?? '',
      ...(title && { title }),
      ...(author && { author }),
      ...(isCounted && {
        stats: {
          additions: additions ?? 0,
          deletions: deletions ?? 0,
          changedFiles: changedFiles ?? 0,
        },
      }),
    };
  },
  // Built without a call, so unlike the Dova reader it neither fails nor proves that the page
  // exists.
  composeUrl: (number, ownerRepo) =>
    `https://${getGhHost() ?? GITHUB_HOST}/${ownerRepo}/pull/${number}`,
  // Colour codes would become part of the diff, so they are switched off. The mode keeps files in
  // other encodings intact.
  fetchDiff: (number, ownerRepo) =>
    execGhWithRetry(['pr', 'diff', String(number), '--repo', ownerRepo, '--color', 'never'], {
      mode: 'bytes',
    }),
};

/**
 * Must hold each name that getFetchMeta reads: a field not asked for here is absent from the
 * answer.
 */
const META_FIELDS = [
  'headRefOid',
  'baseRefName',
  'isCrossRepository',
  'title',
  'body',
  'author',
  'additions',
  'deletions',
  'changedFiles',
] as const;

/** As whom reviews are posted. The other way to ask is closed to the keys of build servers. */
export function readGithubAccount(): string {
  const query = 'query={viewer{login}}';
  return execGhWithRetry(['api', 'graphql', '-f', query, '--jq', '.data.viewer.login']);
}

export function viewPullRequest(
  number: number,
  ownerRepo: string,
  fields: readonly string[],
): unknown {
  // `gh` takes the fields as one argument joined by commas, such as `title,body`.
  const command = ['pr', 'view', String(number), '--repo', ownerRepo, '--json', fields.join(',')];
  return JSON.parse(execGhWithRetry(command));
}

/** All pages, of which each item stands on a line of its own. */
export function listAllPages(path: string): unknown[] {
  // The filter `.[]` unpacks the array of each page, so the pages join into one stream of lines. A
  // line that is not JSON throws, because parseNdjson is strict by default.
  return parseNdjson(execGhWithRetry(['api', '--paginate', path, '--jq', '.[]']));
}

function toIssueKey(issue: unknown, ownerRepo: string): IssueKey[] {
  const number = readMember(issue, 'number');
  if (typeof number !== 'number') return [];
  const repository = readMember(issue, 'repository');
  const name = readText(repository, 'name');
  const owner = readText(readMember(repository, 'owner'), 'login');
  // Owner `a` and name `b` give `a/b`. If either is missing, the issue is taken to belong to the
  // repository of the pull request.
  return [{ number, ownerRepo: owner && name ? `${owner}/${name}` : ownerRepo }];
}

/**
 * A missing or malformed list counts as empty, so callers can map over it directly.
 */
function readList(value: unknown, name: string): unknown[] {
  const list = readMember(value, name);
  return Array.isArray(list) ? list : [];
}
