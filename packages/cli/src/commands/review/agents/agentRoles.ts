/** Which reviewers a change needs, and how each is called in reports. */
import { pathTool } from '../checks/linters.ts';
import { isTerritoryFanOut } from '../diff/planFacts.ts';
import type { PlanReport } from '../diff/planTypes.ts';

/** Each has a text of its own among the briefs. */
export const REVIEW_ROLES = [
  ...(['1a', '1b', '1c', '2', '3'] as const),
  ...(['test-matrix', 'prose-exec', '6a', '6b', '6c', '6d'] as const),
] as const;

export type ReviewRole = (typeof REVIEW_ROLES)[number];

/** What the user sees of them while they work. */
const ROLE_TITLES: Readonly<Record<ReviewRole, string>> = {
  '1a': 'wrong results',
  '1b': 'what was taken away',
  '1c': 'callers that no longer fit',
  '2': 'security',
  '3': 'tests',
  'test-matrix': 'untried combinations',
  'prose-exec': 'instructions',
  '6a': 'odd input',
  '6b': 'operation',
  '6c': 'upkeep',
  '6d': 'the approach',
};

/** By the key of a brief, such as `1a`, `6d-2` or `chunk-3`. */
export function describeReviewer(key: string): string {
  const role = REVIEW_ROLES.find(it => it === key || key.startsWith(`${it}-`));
  return role ? ROLE_TITLES[role] : key.replaceAll(/-+/g, ' ');
}

export function contextRoleRunsInThisReview(
  role: ReviewRole,
  plan: PlanReport,
  mode: PlanReport['mode'] = plan.mode,
): boolean {
  const fanOut = isTerritoryFanOut(plan);
  switch (role) {
    case '1b':
    // Without an issue there is nothing to compare with, which the roster knows.
    case '6d':
      return true;
    case '1c':
    case 'prose-exec':
      return mode !== 'diff-only';
    case 'test-matrix':
      return fanOut;
    case '6a':
    case '6b':
    case '6c':
      return !fanOut && plan.effort !== 'medium';
    default:
      return !fanOut;
  }
}

/** Whether a file tells a model or an agent what to do. */
export function isPromptPath(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1);
  if (INSTRUCTION_FILES.has(name)) return true;
  if (/(?:^|\/)\.(?:claude|tarn)\/(?:agents|commands)\//.test(path)) return true;
  if (/(?:^|\/)prompts\//.test(path)) return true;
  if (/(?:^|\/)\.tarn\/review-rules\.md$/.test(path)) return true;
  if (/\.(?:test|spec)\./.test(name)) return false;
  if (/(?:^|\/)skills\//.test(path)) return /\.(?:md|ya?ml|txt)$/i.test(name);
  const pieces = name.replace(/\.[^.]*$/, '').split(/[-_.]/);
  return pieces.some(piece => /^(?:prompt|brief)s?$/.test(piece));
}

const INSTRUCTION_FILES: ReadonlySet<string> = new Set([
  'SKILL.md',
  'AGENTS.md',
  'CLAUDE.md',
  'TARN.md',
  'VURURI.md',
  'copilot-instructions.md',
]);

export function hasExecutableScript({ files, mode }: Pick<PlanReport, 'files' | 'mode'>): boolean {
  return files.some(
    ({ path, fileLines = 1 }) =>
      // A deleted script can't be followed any more.
      pathTool(path) !== undefined && (mode !== 'pr-worktree' || fileLines > 0),
  );
}

/** Opens the first message to each reviewer: by it its work is found again. */
export const IDENTITY_START = 'You are review agent `';

/** Such as `chunk 3` or `agent 6a (round 2)`. Null for a line that no step has written. */
export function labelFromIdentityLine(line: string): string | null {
  const [, role, rest = ''] =
    /^You are review agent `([^`]+)`(.*)$/.exec(line.replace(/\r$/, '')) ?? [];
  if (role === undefined) return null;
  const chunk = /^chunk (\d+)\b/.exec(role)?.[1];
  if (chunk) return `chunk ${chunk}`;
  const round = /\(round (\d+)\)/.exec(rest)?.[1];
  if (round) return `agent ${role} (round ${round})`;
  const file = /Your file:[^`]{0,100}`([^`]+)`/.exec(rest)?.[1];
  return file ? `agent ${role} (${file})` : `agent ${role}`;
}

/** Matches the key and the file of an auditor's brief, such as `audit-2--chunk-4.brief.md`. */
const AUDIT_BRIEF = /\baudit-(\d+)--chunk-(\d+)\b/g;

/** How a reviewer is called in reports. */
export function labelOf(launchPrompt: string, fallback: string): string {
  const audit = [...launchPrompt.matchAll(AUDIT_BRIEF)].at(-1);
  if (audit) return `audit chunk ${audit[2]} (round ${audit[1]})`;
  return labelFromIdentityLine(launchPrompt.split('\n', 1)[0] ?? '') ?? fallback;
}
