/** Sorts the remarks on a change into threads, and tells which of them stand in the way. */

/** As GitHub gives the remarks on a pull request. Those of other platforms are brought into its form. */
export interface StatusComment {
  id: number;
  user: { login: string };
  body: string;
  path: string;
  /** Null when the line is not in the diff any more. */
  line: number | null;
  original_line: number | null;
  commit_id?: string;
  original_commit_id?: string;
  in_reply_to_id?: number;
  created_at: string;
  subject_type: 'line' | 'file';
}

export interface InlineThreads {
  openRoots: StatusComment[];
  openBlockerRoots: StatusComment[];
  repliedBlockerRoots: StatusComment[];
  repliedRoots: StatusComment[];
  repliesByRoot: ReadonlyMap<number, readonly StatusComment[]>;
}

export function classifyInlineThreads(
  comments: readonly StatusComment[],
  reviewer = '',
): InlineThreads {
  const byId = new Map(comments.map(comment => [comment.id, comment]));
  const repliesByRoot = new Map<number, StatusComment[]>();
  for (const comment of comments) {
    if (comment.in_reply_to_id === undefined) continue;
    const root = findRoot(comment, byId);
    if (root !== comment.id) repliesByRoot.set(root, [...(repliesByRoot.get(root) ?? []), comment]);
  }
  for (const replies of repliesByRoot.values()) replies.sort((one, other) => one.id - other.id);
  const threads: InlineThreads = {
    openRoots: [],
    openBlockerRoots: [],
    repliedBlockerRoots: [],
    repliedRoots: [],
    repliesByRoot,
  };
  for (const root of comments.filter(comment => comment.in_reply_to_id === undefined)) {
    const isReplied = repliesByRoot.has(root.id);
    const isBlocker = isBlockerRoot(root, reviewer);
    if (isBlocker) threads[isReplied ? 'repliedBlockerRoots' : 'openBlockerRoots'].push(root);
    else threads[isReplied ? 'repliedRoots' : 'openRoots'].push(root);
  }
  return threads;
}

/** The end of the chain of answers, or where one that bites its own tail begins again. */
function findRoot(comment: StatusComment, byId: ReadonlyMap<number, StatusComment>): number {
  const seen = new Set<number>();
  let { id, in_reply_to_id: next } = comment;
  while (next !== undefined) {
    id = next;
    if (seen.has(id)) break;
    seen.add(id);
    next = byId.get(id)?.in_reply_to_id;
  }
  return id;
}

/** Remarks of earlier reviews say in front how grave they are, so other words in them don't count. */
function isBlockerRoot({ body, user }: StatusComment, reviewer: string): boolean {
  const severity = /^\s*\*\*\[(\w+)\]\*\*/.exec(body)?.[1];
  if (reviewer !== '' && user.login === reviewer && severity) return severity === 'Critical';
  return carriesBlockerSignal(body);
}

export function carriesBlockerSignal(body: string): boolean {
  const text = removeQuotes(body).toLowerCase();
  return BLOCKERS.some(pattern =>
    [...text.matchAll(pattern)].some(match => !NEGATION.test(text.slice(0, match.index))),
  );
}

const BLOCKERS = [
  /\bblocker\b/g,
  /\bblocking\b/g,
  /\bmust fix\b/g,
  /\bdo not merge\b/g,
  /\[critical\]/g,
];
const NEGATION = /(?:\b(?:not|no)\s+(?:an?\s+)?|\bnon-?\s*)$/;

/** What somebody else has said, and code. */
function removeQuotes(body: string): string {
  return body
    .replace(/^(```|~~~)[^\n]*\n[\s\S]*?(?:^\1[^\n]*$|$(?![\s\S]))/gm, '')
    .replace(/^[ \t]*>.*$/gm, '')
    .replace(/`[^`\n]*`/g, '');
}

/** Places such as `src/a.ts:12` that a remark names. */
export function extractCodeRefs(body: string): string[] {
  const refs = [...new Set([...body.matchAll(CODE_REF)].map(([ref]) => ref))].filter(
    ref => !/^[/~]/.test(ref) && !ref.split('/').includes('..'),
  );
  const isRepeated = (ref: string) => refs.some(other => other.endsWith(`/${ref}`));
  return refs.filter(ref => !isRepeated(ref)).slice(0, MAX_CODE_REFS);
}

const CODE_REF = /(?<![\w./~-])[\w./~-]*\w\.[A-Za-z]\w*:\d+(?:-\d+)?/g;
const MAX_CODE_REFS = 10;

export interface ThreadRecord {
  id: number;
  author: string;
  /** The beginning, if the text is long. `readBody` prints all of it. */
  body: string;
  readBody?: string;
  createdAt: string;
  anchor: { path: string; line: number | null; originalLine: number | null; outdated: boolean };
  isBlocker: boolean;
  code: { changedSinceComment: boolean | 'unknown'; refs: string[] };
  replies: Array<{ id: number; author: string; body: string; readBody?: string }>;
  /** The author of the change has answered. */
  authorReplied: boolean;
}

export function summarizeThreads(threads: readonly ThreadRecord[]) {
  const count = (isMeant: (thread: ThreadRecord) => boolean) => threads.filter(isMeant).length;
  return {
    threads: threads.length,
    outdated: count(({ anchor }) => anchor.outdated),
    blockers: count(({ isBlocker }) => isBlocker),
    changedSinceComment: count(({ code }) => code.changedSinceComment === true),
    changeUnknown: count(({ code }) => code.changedSinceComment === 'unknown'),
    withReplies: count(({ replies }) => replies.length > 0),
    authorReplied: count(({ authorReplied }) => authorReplied),
  };
}
