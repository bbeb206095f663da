/** The reviewers that a plan requires. Whoever starts them and whoever checks them asks here. */
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isTerritoryFanOut } from '../diff/planFacts.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { isOfThisRun } from '../lib/planFile.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import { operatorReviewSettings } from '../lib/reviewSettings.ts';
import {
  contextRoleRunsInThisReview,
  hasExecutableScript,
  isPromptPath,
  REVIEW_ROLES,
  type ReviewRole,
} from './agentRoles.ts';

/** One reviewer that is to be started. Without a role it reads one part of the diff. */
export interface LaunchSpec {
  role?: ReviewRole | 'audit' | 'verify';
  /** Names its brief. Follows from the rest when it is missing. */
  key?: string;
  chunk?: number;
  round?: number;
}

export function briefKey({ role, key, chunk }: LaunchSpec): string {
  if (role === undefined) return `chunk-${chunk}`;
  if (key !== undefined) return key;
  return chunk === undefined ? role : `${role}--chunk-${chunk}`;
}

export interface RosterFacts {
  hasIssue: boolean;
  approachRounds: number;
}

export function requiredAgents(plan: PlanReport, facts: RosterFacts): LaunchSpec[] {
  const territories = isTerritoryFanOut(plan) ? plan.chunks.map(({ id }) => ({ chunk: id })) : [];
  const roles = REVIEW_ROLES.filter(
    role => contextRoleRunsInThisReview(role, plan) && hasWork(role, plan, facts),
  );
  return [...territories, ...roles.flatMap(role => repeat(role, facts))];
}

function hasWork(role: ReviewRole, plan: PlanReport, { hasIssue }: RosterFacts): boolean {
  if (role === '6d') return hasIssue;
  if (role !== 'prose-exec') return true;
  return hasExecutableScript(plan) || plan.files.some(({ path }) => isPromptPath(path));
}

/** Judgements of an approach differ, so the user may want several. */
function repeat(role: ReviewRole, { approachRounds }: RosterFacts): LaunchSpec[] {
  if (role !== '6d') return [{ role }];
  return Array.from({ length: approachRounds }, (_, index) =>
    index === 0 ? { role } : { role, key: `${role}-${index + 1}`, round: index + 1 },
  );
}

/** As they are now, beside the plan. */
export function readRosterFacts(planPath: string): RosterFacts {
  const issues = besidePlan(planPath, 'issues.md');
  return {
    hasIssue: isOfThisRun(planPath, issues) && ISSUE_HEADING.test(readTextIfPresent(issues) ?? ''),
    approachRounds: Math.min(operatorReviewSettings().approachRounds ?? 1, MAX_APPROACH_ROUNDS),
  };
}

/** As `issue-context` writes it above an issue that it could read. */
const ISSUE_HEADING = /^## Issue #\d+ of \S+: /m;
const MAX_APPROACH_ROUNDS = 5;
