/** Merge requests on the code platform Dova, where repositories lie in groups of groups. */
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import { findGitRoot } from '../gitFolders.ts';
import { startGit } from '../gitRunner.ts';
import { DovaCommandError, execDovx } from './dovxRunner.ts';
import { isDovaCanonicalHost } from './platformHosts.ts';
import {
  hasControlCharacter,
  SESSION_PR_URL_MAX_LENGTH,
  type SessionPrState,
} from './pullRequestKeys.ts';
import { parseRemoteUrl } from './remoteUrls.ts';

export interface DovaWorkspaceRepo {
  gitRoot: string;
  /** With all groups. */
  repoPath: string;
}

/** Nothing unless the folder was cloned from Dova. */
export async function resolveDovaWorkspaceRepo(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<DovaWorkspaceRepo | undefined> {
  const gitRoot = findGitRoot(directory);
  if (gitRoot === undefined) return undefined;
  const options = { ...(env && { env }), timeoutMs: GIT_ORIGIN_TIMEOUT_MS };
  // A git call that fails, as it does without an `origin`, counts as empty text, so the caller
  // gets no rejection from it.
  const origin = await startGit(gitRoot, ['remote', 'get-url', 'origin'], options).catch(() => '');
  const remote = parseRemoteUrl(origin);
  if (!remote || !isDovaCanonicalHost(remote.host, env)) return undefined;
  return { gitRoot, repoPath: remote.groupPath };
}

const GIT_ORIGIN_TIMEOUT_MS = 5_000;

export interface DovaMergeRequest {
  number: number;
  url: string;
  state?: SessionPrState;
}

/**
 * The number is the caller's own, not read from the answer. An unusable address throws, while an
 * unknown state merely leaves `state` out.
 */
export function parseDovaMrView(view: unknown, mergeRequestId: number): DovaMergeRequest {
  const request = isRecord(view) ? view['mergeRequest'] : undefined;
  if (!isRecord(request)) throw new DovaCommandError('unexpected dovx mr view output');
  // A missing address becomes empty text, which the pattern below refuses, so both cases end in
  // the same error.
  const url = readText(request, 'detailUrl') ?? '';
  if (!/^https?:\/\//i.test(url)) {
    throw new DovaCommandError('dovx mr view returned no detailUrl');
  }
  if (url.length > SESSION_PR_URL_MAX_LENGTH) {
    throw new DovaCommandError('dovx mr view returned an oversized detailUrl');
  }
  if (hasControlCharacter(url)) {
    throw new DovaCommandError('dovx mr view returned a malformed detailUrl');
  }
  const state = mapDovaMrState(readText(request, 'state'));
  return { number: mergeRequestId, url, ...(state && { state }) };
}

/**
 * Case does not matter: `Reopened` gives `open`. A missing state is looked up as empty text, which
 * is no key of the map, and gives undefined.
 */
function mapDovaMrState(state: string | undefined): SessionPrState | undefined {
  return STATES.get(state?.toLowerCase() ?? '');
}

const STATES: ReadonlyMap<string, SessionPrState> = new Map([
  ['open', 'open'],
  ['opened', 'open'],
  ['reopened', 'open'],
  ['merged', 'merged'],
  ['closed', 'closed'],
]);

/** Who is logged in. */
export function dovaWhoamiAccount(): string {
  let answer: unknown;
  // Stands outside the `try`, so that a failure of the tool itself keeps its own error and is not
  // reported as an unexpected shape.
  const output = execDovx(['auth', 'whoami', '--format', 'json'], true);
  try {
    answer = JSON.parse(output);
  } catch (cause) {
    throw new Error('dovx auth whoami returned an unexpected shape', { cause });
  }
  const account = readText(answer, 'account');
  // An account of blanks is refused like a missing one. Trimming serves this check alone: what is
  // returned is the text as the tool gave it.
  if (!account?.trim()) throw new Error('dovx auth whoami returned no account');
  return account;
}
