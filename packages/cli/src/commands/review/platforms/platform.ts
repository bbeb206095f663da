/** What the steps of a review ask a code platform, without knowing which one it is. */
import { gitEnv } from '@tarn-code/core/git/gitRunner';
import { isDovaCanonicalHost } from '@tarn-code/core/git/platforms/platformHosts';
import { parseRemoteUrl, type RemoteIdentity } from '@tarn-code/core/git/platforms/remoteUrls';
import { gitProbe } from '@tarn-code/core/git/strictGit';

export type PlatformKind = 'github' | 'dova';

export interface IssueKey {
  number: number;
  ownerRepo: string;
}

export interface IssueRecord extends IssueKey {
  title: string;
  body: string;
  comments: IssueComment[];
}

export interface IssueComment {
  author: string;
  body: string;
  createdAt: string;
}

export interface FetchMeta {
  headRefOid: string;
  baseRefName: string;
  isCrossRepository: boolean;
  title?: string;
  body: string;
  author?: string;
  /** Missing where a platform does not count them. */
  stats?: { additions: number; deletions: number; changedFiles: number };
}

export type CommentKind = 'inline' | 'issue' | 'review';

export const NEEDS_MR = 'dova comment bodies are addressed per-MR — pass `--pr <mr id>`';

export interface PlatformReader {
  readonly kind: PlatformKind;
  /** Fails when nobody is logged in. */
  ensureAuthenticated(): void;
  resolveRepo(): RemoteIdentity;
  getClosingIssues(number: number, ownerRepo: string): IssueKey[];
  getIssue(number: number, ownerRepo: string): IssueRecord;
  getCommentBody(kind: CommentKind, id: number, ownerRepo: string, pr?: number): string;
  getFetchMeta(number: number, ownerRepo: string): FetchMeta;
  /** The page of the change. Empty when that can't be found out. */
  composeUrl(number: number, ownerRepo: string): string;
  /** One character for each byte. */
  fetchDiff(number: number, ownerRepo: string): string;
}

export function detectPlatformKind(hint: { host?: string; remoteUrl?: string } = {}): PlatformKind {
  const host =
    hint.host?.trim() || parseRemoteUrl(hint.remoteUrl ?? readOriginUrl().out ?? '')?.host;
  return host && isDovaCanonicalHost(host, gitEnv()) ? 'dova' : 'github';
}

/** The host is that of the repository, or else of the folder's own one. */
export async function openPlatform(host?: string): Promise<PlatformReader> {
  if (detectPlatformKind({ ...(host !== undefined && { host }) }) === 'dova') {
    return (await import('./dovaReader.ts')).dovaReader;
  }
  const { setGhHost } = await import('./ghRunner.ts');
  setGhHost(host);
  return (await import('./githubReader.ts')).githubReader;
}

export function readOriginUrl() {
  return gitProbe(process.cwd(), ['config', '--get', 'remote.origin.url']);
}
