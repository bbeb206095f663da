/** What a review comes to. It approves only what the evidence carries. */
import type { PlanReport } from '../diff/planTypes.ts';
import type { Bilingual } from './composeGates.ts';
import { judgeTests, type ReviewEvidence } from './evidence.ts';
import type { CheckClass } from './presubmit.ts';

/**
 * The entries exist at run time as well, and the type below follows from them, so list and type
 * cannot drift apart.
 */
export const REVIEW_EVENTS = ['APPROVE', 'REQUEST_CHANGES', 'COMMENT'] as const;
export type ReviewEvent = (typeof REVIEW_EVENTS)[number];

export interface VerdictFacts {
  /**
   * Undefined holds back an approval just as 'low' does.
   */
  effort: PlanReport['effort'];
  /** The account's own pull request: the platform refuses all but comments. */
  isOwn: boolean;
  /**
   * These and openCriticals lead to REQUEST_CHANGES, while unverified ones merely hold back an
   * approval.
   */
  confirmedCriticals: number;
  unverifiedCriticals: number;
  /** Of earlier rounds. */
  openCriticals: number;
  cannotTell: number;
  contextUnavailable: boolean;
  checks: CheckClass | undefined;
  refusesApproval: boolean;
  evidence: ReviewEvidence;
}

export interface Verdict {
  event: ReviewEvent;
  /** Why it is not more than a comment. */
  cappedBy?: Bilingual;
  reason: Bilingual;
}

/**
 * The cases are tried in order: own pull request, blocking Criticals, the first cap from findCap,
 * and approval only when none of them holds. An own pull request with two confirmed Criticals
 * stays a COMMENT, with the Criticals named in the reason.
 */
export function decideVerdict(facts: VerdictFacts): Verdict {
  const { isOwn, confirmedCriticals, openCriticals } = facts;
  const blocking = describeBlocking(confirmedCriticals, openCriticals);
  if (isOwn) {
    const cappedBy = {
      en: "this is the account's own pull request",
      zh: '这是该账号自己的拉取请求',
    };
    const rest = blocking ?? {
      en: 'GitHub takes no approval for it',
      zh: 'GitHub 不接受对它的批准',
    };
    return {
      event: 'COMMENT',
      cappedBy,
      reason: { en: `${cappedBy.en}, and ${rest.en}`, zh: `${cappedBy.zh}，${rest.zh}` },
    };
  }
  if (blocking) return { event: 'REQUEST_CHANGES', reason: blocking };
  const cappedBy = findCap(facts);
  if (cappedBy) return { event: 'COMMENT', cappedBy, reason: cappedBy };
  return {
    event: 'APPROVE',
    reason: {
      en: 'all of the change was read, and nothing stands against it',
      zh: '全部改动均已阅读，未发现阻碍合并的问题',
    },
  };
}

function describeBlocking(confirmed: number, open: number): Bilingual | undefined {
  const parts: Bilingual[] = [];
  if (confirmed > 0) {
    const what = confirmed === 1 ? '1 Critical was' : `${confirmed} Criticals were`;
    parts.push({ en: `${what} found and confirmed`, zh: `发现并确认了 ${confirmed} 个严重问题` });
  }
  if (open > 0) {
    const what =
      open === 1 ? '1 Critical of an earlier round is' : `${open} Criticals of earlier rounds are`;
    parts.push({ en: `${what} still open`, zh: `此前轮次的 ${open} 个严重问题仍未解决` });
  }
  if (parts.length === 0) return undefined;
  // With 2 confirmed and 1 open this reads: 2 Criticals were found and confirmed, and 1 Critical
  // of an earlier round is still open.
  return { en: parts.map(it => it.en).join(', and '), zh: parts.map(it => it.zh).join('，') };
}

/** The first thing that stands against an approval. */
function findCap(facts: VerdictFacts): Bilingual | undefined {
  const { coverage, scriptLint } = facts.evidence;
  const tests = judgeTests(facts.evidence);
  // Without scriptLint this is undefined, which the negation in the table turns into a cap.
  const hasLinted =
    scriptLint && scriptLint.errored.length === 0 && scriptLint.skipped.length === 0;
  // The order of the rows is their priority, since only the first that holds is reported: with an
  // unverified Critical and failing tests, the reason names the Critical. Unknown test results are
  // a cap only while the checks are not all_pass, whereas 'failed' is one whatever the checks say.
  const caps: ReadonlyArray<readonly [boolean, string, string]> = [
    [facts.unverifiedCriticals > 0, 'a Critical is not verified', '有严重问题尚未核实'],
    [
      facts.effort === undefined || facts.effort === 'low',
      'the change was only read through once',
      '改动只通读了一遍',
    ],
    [!coverage?.complete, 'not all of the change was read', '并非全部改动都已阅读'],
    [facts.cannotTell > 0, 'something could not be decided', '有事项无法判定'],
    [facts.contextUnavailable, 'the discussion could not be read', '无法读取已有讨论'],
    [tests === 'failed', 'tests fail that pass without the change', '有测试因本次改动而失败'],
    [
      tests === 'unknown' && facts.checks !== 'all_pass',
      'no test result speaks for the change',
      '没有测试结果支持本次改动',
    ],
    [!hasLinted, 'a linter has failed or is missing', '有检查工具失败或缺失'],
    [facts.refusesApproval, 'this account may approve nothing here', '该账号无权批准'],
  ];
  const cap = caps.find(([holds]) => holds);
  // When no row holds, find gives undefined and the && passes it on, which decideVerdict takes as
  // leave to approve.
  return cap && { en: cap[1], zh: cap[2] };
}
