/*
 * Fetches one comment from its platform and hands back the text, or the path of the file into
 * which it was written. The arguments are checked step by step, with the kind of platform settled
 * before the checks that depend on it. After that the platform is opened, the login confirmed and
 * the comment read. Within a session two more rules apply, to the repository and to the name of
 * the output file.
 */
import { findPullRequest } from '../capture/pullRequest.ts';
import { findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, isInSession, writeStepFile } from '../lib/stepFiles.ts';
import { assertHost, assertOwnerRepo, readPositiveInteger } from '../lib/validators.ts';
import {
  type CommentKind,
  detectPlatformKind,
  NEEDS_MR,
  openPlatform,
} from '../platforms/platform.ts';

const OPTIONS = {
  kind: { type: 'string' },
  repo: { type: 'string' },
  pr: { type: 'string' },
  out: { type: 'string' },
  host: { type: 'string' },
} as const;

/** One remark in full: reports only hold the beginning of long ones. */
export async function runCommentBody(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(stepArguments, OPTIONS, 1);
  const { repo = '', out, host } = values;
  const id = readPositiveInteger(positionals[0]);
  if (id === undefined) throw new ArgumentError('the number of a comment is missing');
  const kind = KINDS.find(each => each === values.kind);
  if (!kind) throw new ArgumentError(`--kind must be one of ${KINDS.join(', ')}`);
  // An absent --pr and a malformed one are told apart: the first is allowed for some kinds of
  // comment, the second is an error.
  const pr = values.pr === undefined ? undefined : readPositiveInteger(values.pr);
  if (values.pr !== undefined && pr === undefined) {
    throw new ArgumentError(`--pr must be a positive integer, got ${JSON.stringify(values.pr)}`);
  }
  if (kind === 'review' && pr === undefined) {
    throw new ArgumentError('--kind review needs --pr (review bodies are addressed per-PR)');
  }
  if (host !== undefined) assertHost(host);
  const platformKind = detectPlatformKind({ ...(host && { host }) });
  assertOwnerRepo(repo, platformKind);
  if (out !== undefined) assertWritableOutPath(out);
  if (isInSession()) {
    await assertOwnRepository(repo, host);
    // The words of a stranger must not pass for what another step has written.
    if (out !== undefined && !out.endsWith('.md')) {
      throw new ArgumentError(`--out must name a text such as notes.md, and not ${out}`);
    }
  }
  if (platformKind === 'dova' && pr === undefined) {
    throw new ArgumentError(NEEDS_MR);
  }
  const platform = await openPlatform(host);
  platform.ensureAuthenticated();
  const body = platform.getCommentBody(kind, id, repo, pr);
  return out === undefined ? { body } : { outPath: writeStepFile(out, body) };
}

/** The model may call this step unasked with any words, and an address can carry a secret to its server. */
async function assertOwnRepository(repo: string, host: string | undefined): Promise<void> {
  try {
    // What it finds is discarded; the step only needs to know whether the call throws. The `1` is
    // fixed and has nothing to do with the comment asked for.
    await findPullRequest(findReviewRoot(), '1', { repo, host });
  } catch (cause) {
    const message = '--repo and --host must name a repository that is a remote of this checkout';
    throw new ArgumentError(message, { cause });
  }
}

const KINDS: readonly CommentKind[] = ['inline', 'issue', 'review'];
