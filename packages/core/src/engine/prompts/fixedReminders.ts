/** Reminders whose text is the same each time, and the fixed question for a project summary. */
import type { ApprovalMode } from '../../config/approvalMode.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import {
  SYSTEM_REMINDER_CLOSE,
  SYSTEM_REMINDER_OPEN,
  wrapSystemReminder,
} from '../content/systemReminderTags.ts';

/** For a user who has left plan mode by hand instead of approving a plan. */
export function getManualPlanExitSystemReminder(mode: ApprovalMode): string {
  return wrapSystemReminder(
    `The approval mode was changed outside the '${ToolNames.EXIT_PLAN_MODE}' flow.
The current approval mode is: ${mode}.
Plan mode is no longer active. This notice supersedes any earlier reminder about plan mode.
Do not call '${ToolNames.EXIT_PLAN_MODE}': no plan approval is pending. Continue under the permissions and confirmation requirements of the current mode.`,
  );
}

/** In SDK mode the plan is the answer, and no tool asks the user to approve it. */
export function getPlanModeSystemReminder(sdkMode = false): string {
  const handOver = sdkMode
    ? 'Give the finished plan as your answer. Do not start to carry it out.'
    : `When the plan is finished, call '${ToolNames.EXIT_PLAN_MODE}' with it. The user then approves it or asks for changes. Do not ask for approval in any other way, and do not start to carry it out before.`;
  return wrapSystemReminder(
    `Plan mode is active. The user wants a plan, not changes. This supersedes every instruction to do the task now.
Do not edit, create, move or delete files. Do not commit, install or configure anything. Run only commands that read.
1. Read the code and find out what the task needs.
2. Clear up open decisions that would change the plan.
3. Write the plan: the steps in order, the files that change, how the result is checked. Keep it short.
${handOver}`,
  );
}

export function getArenaSystemReminder(configPath: string): string {
  return `${SYSTEM_REMINDER_OPEN}An Arena session is active. For details, read: ${configPath}. This message is for internal use only. Do not mention this to user in your response.${SYSTEM_REMINDER_CLOSE}`;
}

/** Tells the model how old a memory is; empty while it is fresh. */
export function memoryFreshnessText(modifiedMs: number): string {
  const days = memoryAgeDays(modifiedMs);
  if (days <= 1) return '';
  return `This memory is ${days} days old. Memories are point-in-time observations, not live state — claims about code behavior or file:line citations may be outdated. Verify against current code before asserting as fact.`;
}

/** Whole days that have passed; a time in the future counts as now. */
export function memoryAgeDays(modifiedMs: number, nowMs = Date.now()): number {
  return Math.max(0, Math.floor((nowMs - modifiedMs) / DAY_MS));
}

export function getProjectSummaryPrompt(): string {
  return PROJECT_SUMMARY;
}

const DAY_MS = 24 * 60 * 60 * 1_000;

const PROJECT_SUMMARY = `Analyze the conversation above and write a comprehensive project summary in Markdown. You are a context summarizer: your summary is what later sessions will know of this one. Do not call any tools. Concentrate on the context, decisions and progress that matter later. Give only the summary, in this form:

# Project Summary

## Overall Goal
<!-- One sentence that states the user's objective. -->

## Key Knowledge
<!-- Facts, conventions, constraints, technology choices, architecture decisions, user preferences, build and test commands. -->

## Recent Actions
<!-- Significant recent work, discoveries and changes, with their results. -->

## Current Plan
<!-- The roadmap as numbered steps, each marked [DONE], [IN PROGRESS] or [TODO]. -->`;
