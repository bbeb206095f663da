/** Merge requests on the code platform Dova. Issues are called work items there. */
import { gitEnv } from '@tarn-code/core/git/gitRunner';
import { dovaWhoamiAccount } from '@tarn-code/core/git/platforms/dova';
import { execDovx, execDovxForBytes } from '@tarn-code/core/git/platforms/dovxRunner';
import { isDovaCanonicalHost } from '@tarn-code/core/git/platforms/platformHosts';
import { parseRemoteUrl } from '@tarn-code/core/git/platforms/remoteUrls';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { StatusComment } from '../context/commentThreads.ts';
import { ArgumentError } from '../lib/stepArguments.ts';
import { assertOwnerRepo } from '../lib/validators.ts';
import { NEEDS_MR, type PlatformReader, readOriginUrl } from './platform.ts';

export const dovaReader: PlatformReader = {
  kind: 'dova',
  ensureAuthenticated: () => void dovaWhoamiAccount(),
  resolveRepo() {
    const url = readOriginUrl().out;
    if (url === undefined) throw new Error('cannot resolve the repository: no `origin` remote');
    const repository = parseRemoteUrl(url);
    if (!repository) {
      const shown = JSON.stringify(url.replace(/\/\/[^/@]*@/, '//'));
      throw new Error(`cannot parse the origin remote ${shown} into group/project`);
    }
    // A remote that parses is not enough: a repository on another host would be looked up on the
    // wrong platform.
    if (isDovaCanonicalHost(repository.host, gitEnv())) return repository;
    throw new Error(
      `cannot resolve an Dova repository: this clone's origin is on ${JSON.stringify(repository.host)}, not the Dova host family — run from inside an Dova clone`,
    );
  },
  getClosingIssues(number, ownerRepo) {
    const items = askMr(['workitem', 'list'], number, ownerRepo);
    // No output and a JSON null both count as no linked work items. Any other answer that is not a
    // list makes asList throw.
    if (items === undefined || items === null) return [];
    return asList(items, 'workitem').flatMap(item => {
      // Ids may come as numbers or as digits in a text, so `"42"` gives 42. A missing id becomes
      // NaN and the item is dropped.
      const id = Number(readMember(item, 'id'));
      return Number.isSafeInteger(id) && id > 0 ? [{ number: id, ownerRepo }] : [];
    });
  },
  getIssue(number, ownerRepo) {
    assertOwnerRepo(ownerRepo, 'dova');
    // The id alone selects the work item: ownerRepo is checked and handed back, but is not part of
    // this command.
    const item = askDovx(['project', 'workitem', 'get', String(number)]);
    const comments = readMember(item, 'comments');
    return {
      number,
      ownerRepo,
      title: firstText(item, ['subject', 'title']),
      body: firstText(item, ['description', 'body']),
      comments: (Array.isArray(comments) ? comments : []).map(comment => {
        // The author may be a plain text or a record with a name in it.
        const author = readMember(comment, 'author');
        return {
          author: typeof author === 'string' ? author : firstText(author, ['name', 'username']),
          body: firstText(comment, ['body', 'content']),
          createdAt: firstText(comment, ['createdAt', 'created_at']),
        };
      }),
    };
  },
  // The kind is ignored, as all comments of a merge request come from the same list. The search
  // includes drafts, which listMrComments would leave out.
  getCommentBody(_kind, id, ownerRepo, pr) {
    if (pr === undefined) throw new ArgumentError(NEEDS_MR);
    const comment = listAllComments(pr, ownerRepo).find(it => it['id'] === id);
    if (!comment) throw new Error(`comment ${id} not found in MR ${pr} of ${ownerRepo}`);
    return firstText(comment, ['note', 'body']);
  },
  getFetchMeta(number, ownerRepo) {
    const view = viewMergeRequest(number, ownerRepo);
    const title = readText(view, 'title');
    const author = dovaAccountName(readMember(view, 'author'));
    // There are no stats here, and title and author are left out when empty. A view without a
    // usable head fails in readHead, so no result lacks a commit.
    return {
      headRefOid: readHead(view),
      baseRefName: readText(view, 'targetBranch') ?? 'master',
      isCrossRepository: false,
      body: readText(view, 'description') ?? '',
      ...(title && { title }),
      ...(author && { author }),
    };
  },
  composeUrl(number, ownerRepo) {
    // This check stands outside the try, although askMr repeats it: inside, a malformed ownerRepo
    // would shrink to a warning instead of failing the call.
    assertOwnerRepo(ownerRepo, 'dova');
    try {
      return readText(viewMergeRequest(number, ownerRepo), 'detailUrl') ?? '';
    } catch (error) {
      // The link is optional, so a failed lookup costs only a warning. The cause is cut to 80
      // characters, and JSON.stringify keeps its line breaks from splitting the warning.
      const cause = getErrorMessage(error).slice(0, 80);
      const reason = cause && ` (${JSON.stringify(cause)})`;
      writeStderrLine(
        `WARNING: the Dova MR-link lookup failed${reason}; the Posted line degrades to the target's coordinates.`,
      );
      return '';
    }
  },
  fetchDiff(number, ownerRepo) {
    assertOwnerRepo(ownerRepo, 'dova');
    const command = ['repo', 'mr', 'diff', '--mr', String(number), '--repo', ownerRepo];
    // In latin1 each byte becomes one character, so the two UTF-8 bytes of `é` are two characters
    // here. `Buffer.from(diff, 'latin1')` gives the original bytes back.
    return execDovxForBytes(command, true).toString('latin1');
  },
};

export function viewMergeRequest(number: number, ownerRepo: string): unknown {
  return readMember(askMr(['view'], number, ownerRepo), 'mergeRequest');
}

/** The commit at the head of a merge request. */
export function readHead(view: unknown): string {
  // The first name that holds a text decides. If headCommit is malformed, sourceCommit is not
  // tried and the call fails.
  const head = firstText(view, ['headCommit', 'sourceCommit', 'headSha', 'sha']);
  if (/^[\da-f]{40,64}$/i.test(head)) return head.toLowerCase();
  throw new Error('dovx mr view names no head commit');
}

export type MrComment = Readonly<Record<string, unknown>>;

/** Without drafts. */
export function listMrComments(number: number, ownerRepo: string): MrComment[] {
  // Here a null output means no comments, while getCommentBody treats it as an error.
  const comments = listCommentsOnce(number, ownerRepo, { mayBeNull: true });
  return comments.filter(comment => comment['isDraft'] !== true);
}

export function dovaCommentToStatusComment(comment: MrComment): StatusComment {
  const { id, line, parentNoteId, outdated } = comment;
  const [path = '', own = null] = [readText(comment, 'path'), readNumber(line)];
  const repliesTo = readNumber(parentNoteId);
  return {
    id: readNumber(id) ?? 0,
    user: { login: dovaAccountName(comment['author']) },
    body: firstText(comment, ['note', 'body']),
    path,
    line: outdated === true ? null : own,
    original_line: own,
    ...(repliesTo !== undefined && { in_reply_to_id: repliesTo }),
    created_at: firstText(comment, ['createdAt', 'created_at']),
    subject_type: path && (own !== null || outdated === true) ? 'line' : 'file',
  };
}

function readNumber(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

function listAllComments(number: number, ownerRepo: string): MrComment[] {
  return listCommentsOnce(number, ownerRepo, { mayBeNull: false });
}

/** Open ones first, then those that are resolved, each comment once. */
function listCommentsOnce(
  number: number,
  ownerRepo: string,
  { mayBeNull }: { mayBeNull: boolean },
): MrComment[] {
  // A Map keeps the order of insertion, and the first record of an id wins: open comments 3 and 7,
  // then resolved ones 7 and 9, give 3, 7, 9 with the open record of 7.
  const found = new Map<number, MrComment>();
  for (const resolved of [[], ['--resolved']]) {
    const output = askMr(['comment', 'list'], number, ownerRepo, ['--sort', 'asc', ...resolved]);
    const comments = output === null && mayBeNull ? [] : asList(output, 'comment');
    for (const comment of comments) {
      // Entries without a numeric id are dropped, since they could not be told apart.
      const id = readMember(comment, 'id');
      if (isRecord(comment) && typeof id === 'number' && !found.has(id)) found.set(id, comment);
    }
  }
  return [...found.values()];
}

/** The name under which an account signs in. */
export function dovaAccountName(author: unknown): string {
  if (typeof author === 'string') return author.trim();
  const names = ['username', 'account', 'login', 'name'].map(name =>
    readText(author, name)?.trim(),
  );
  // Blank names are passed over here, whereas firstText would stop at one that readText returns.
  return names.find(Boolean) ?? '';
}

/** Why a call has failed, on one line. */
export function dovxCause(error: unknown): string {
  const lines = String(readMember(error, 'stderr') ?? '').split('\n');
  // Only the first line of stderr that is not blank is kept.
  const said = lines.map(line => line.trim()).find(Boolean);
  const [status, signal] = [readMember(error, 'status'), readMember(error, 'signal')];
  const end = [
    typeof status === 'number' ? ` (exit ${status})` : '',
    typeof signal === 'string' ? ` (signal ${signal})` : '',
  ].join('');
  // Exit status and signal appear only when stderr says nothing, as in `dovx failed without stderr
  // (exit 2)`.
  const cause = said ?? `dovx failed without stderr${end}`;
  return cause.length > 300 ? `${cause.slice(0, 300)}…` : cause;
}

/**
 * Checks ownerRepo before it becomes an argument, then places the options last: the words `view`
 * for merge request 12 of `a/b` give `repo mr view --mr 12 --repo a/b`, to which askDovx adds the
 * JSON format.
 */
function askMr(
  words: readonly string[],
  number: number,
  ownerRepo: string,
  options: readonly string[] = [],
): unknown {
  assertOwnerRepo(ownerRepo, 'dova');
  const place = ['--mr', String(number), '--repo', ownerRepo];
  return askDovx(['repo', 'mr', ...words, ...place, ...options]);
}

/** Undefined when the tool prints nothing. */
function askDovx(command: readonly string[]): unknown {
  let output: string;
  try {
    output = execDovx([...command, '--format', 'json'], true);
  } catch (cause) {
    // The message is shortened for people, and the original error stays reachable as the cause.
    throw new Error(dovxCause(cause), { cause });
  }
  // Parsing happens outside the try, so malformed JSON surfaces as a syntax error and not as a
  // failed call.
  return output === '' ? undefined : JSON.parse(output);
}

function asList(output: unknown, what: string): unknown[] {
  if (Array.isArray(output)) return output;
  // An answer that is no list may be a record that explains itself, so up to 300 characters of its
  // message go into the error.
  const message = readText(output, 'message')?.trim();
  const reason = message ? `: ${cutText(message, 300)}` : '';
  throw new Error(`dovx mr ${what} list returned an unexpected shape${reason}`);
}

/**
 * Fields go by different names in different answers, so the order of the names is the order of
 * preference. Without any text the result is empty, and callers cannot tell missing from blank.
 */
function firstText(value: unknown, names: readonly string[]): string {
  return names.map(name => readText(value, name)).find(text => text !== undefined) ?? '';
}
