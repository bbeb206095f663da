import {
  isValidSessionPr,
  isValidSessionPrIssue,
  type SessionPr,
  type SessionPrIssue,
} from '@tarn-code/core/git/platforms/pullRequestKeys';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** A pull request that a session deals with. Daemons may leave out when and why it was noted. */
export type DaemonSessionPrInfo = Omit<SessionPr, 'createdAt'> & Partial<SessionPr>;

export function isDaemonSessionPrInfo(value: unknown): value is DaemonSessionPrInfo {
  if (!isRecord(value)) return false;
  const { issues } = value;
  const hasGoodIssues =
    issues === undefined ||
    (Array.isArray(issues) &&
      issues.length <= MAX_SESSION_PR_ISSUES &&
      issues.every(isDaemonSessionIssueInfo));
  const rest = { ...value, createdAt: '', source: undefined, issues: undefined };
  return hasGoodIssues && isValidSessionPr(rest);
}

export function isDaemonSessionIssueInfo(value: unknown): value is SessionPrIssue {
  return isValidSessionPrIssue(value);
}

const MAX_SESSION_PR_ISSUES = 20;
