/** Which pull request a session means, and what is kept of it. */
import { isRecord } from '../../utils/json/isRecord.ts';

export type SessionPrState = (typeof PR_STATES)[number];
export type SessionPrSource = (typeof PR_SOURCES)[number];
export type SessionPrIssueState = (typeof ISSUE_STATES)[number];

const PR_STATES = ['open', 'merged', 'closed'] as const;
const PR_SOURCES = ['create', 'worktree', 'review'] as const;
const ISSUE_STATES = ['open', 'completed', 'not_planned'] as const;

export interface SessionPrIssue {
  number: number;
  url: string;
  state?: SessionPrIssueState;
}

export interface SessionPr {
  number: number;
  url: string;
  /** When the session last dealt with it, as an ISO time. */
  createdAt: string;
  state?: SessionPrState;
  /** Why the session knows it. */
  source?: SessionPrSource;
  /** The issues that it closes. */
  issues?: SessionPrIssue[];
}

export const SESSION_PR_LIST_LIMIT = 20;
export const SESSION_PR_ISSUE_LIST_LIMIT = 10;
export const SESSION_PR_URL_MAX_LENGTH = 2_048;

export function isValidSessionPr(value: unknown): value is SessionPr {
  if (!isRecord(value) || !isNumberedLink(value)) return false;
  const { createdAt, state, source, issues } = value;
  return (
    typeof createdAt === 'string' &&
    isOptional(state, PR_STATES) &&
    isOptional(source, PR_SOURCES) &&
    (issues === undefined ||
      (Array.isArray(issues) &&
        issues.length <= SESSION_PR_ISSUE_LIST_LIMIT &&
        issues.every(isValidSessionPrIssue)))
  );
}

export function isValidSessionPrIssue(value: unknown): value is SessionPrIssue {
  return isRecord(value) && isNumberedLink(value) && isOptional(value['state'], ISSUE_STATES);
}

function isNumberedLink(value: Record<string, unknown>): boolean {
  return (
    Number.isInteger(value['number']) &&
    Number(value['number']) > 0 &&
    isValidBindingUrl(value['url'])
  );
}

function isOptional(value: unknown, allowed: readonly string[]): boolean {
  return value === undefined || allowed.some(each => each === value);
}

/** An address that can be shown and opened. */
export function isValidBindingUrl(url: unknown): url is string {
  return (
    typeof url === 'string' &&
    /^https?:\/\//i.test(url) &&
    url.length <= SESSION_PR_URL_MAX_LENGTH &&
    !hasControlCharacter(url)
  );
}

/** Also of those that only hide something, or turn the reading direction round. */
export function hasControlCharacter(text: string): boolean {
  return /[\x00-\x1f\x7f-\x9f\u200b-\u200f\u2028-\u202e\u2066-\u2069\ufeff]/.test(text);
}

export interface PullRequestKey {
  /** `host/owner/repository` in lower case. */
  repo: string;
  number: number;
}

export function pullRequestKey(url: string): PullRequestKey | undefined {
  if (!URL.canParse(url)) return undefined;
  const { hostname, pathname } = new URL(url);
  const match = /^\/([^/]+)\/([^/]+)\/pull\/(\d+)(?:\/|\.(?:diff|patch)$|$)/.exec(pathname);
  if (!match) return undefined;
  const [, owner, repository, digits] = match;
  const host = hostname.replace(/^www\./i, '');
  return { repo: `${host}/${owner}/${repository}`.toLowerCase(), number: Number(digits) };
}

/** Equal for all addresses of one pull request. */
export function canonicalSessionPrUrl(url: string): string {
  const key = pullRequestKey(url);
  return key
    ? `https://${key.repo}/pull/${key.number}`
    : url.trim().replace(/[?#].*|(?<!\/)\/+$/g, '');
}

/** What clients of a session get to see. */
export type SessionPrInfo = Omit<SessionPr, 'createdAt' | 'source'>;

export function sidecarToPrInfos(prs: readonly SessionPrInfo[]): SessionPrInfo[] {
  return prs.map(({ number, url, state, issues }) => ({
    number,
    url,
    ...(state && { state }),
    ...(issues && { issues: issues.map(issue => ({ ...issue })) }),
  }));
}

/** How often the states are looked up; nothing when they are not. */
export function resolveSessionPrRefreshIntervalMs(
  env: NodeJS.ProcessEnv = process.env,
): number | undefined {
  const text = env['TARN_SESSION_PR_REFRESH_MINUTES']?.trim() ?? '';
  const minutes = text === '' ? Number.NaN : Number(text);
  if (minutes === 0) return undefined;
  const interval = minutes * 60_000;
  return minutes >= 1 && interval <= MAX_TIMER_MS ? interval : DEFAULT_REFRESH_MS;
}

const DEFAULT_REFRESH_MS = 10 * 60_000;
const MAX_TIMER_MS = 2 ** 31 - 1;
