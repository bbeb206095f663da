/** What the model has to know besides the message: collected right before each request. */
import type { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { keepForConfig } from '../../config/sessionState.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import {
  isSystemReminderContent,
  SYSTEM_REMINDER_OPEN,
  wrapSystemReminder,
} from '../content/systemReminderTags.ts';
import { getFailureGuardMode } from '../loopDetection/failureGuardMode.ts';
import { reportFailureGuard } from '../loopDetection/failureGuardReport.ts';
import { takeRepeatedFailureAdvice } from '../loopDetection/repeatedToolCalls.ts';
import { formatDateForContext } from '../prompts/environmentContext.ts';
import {
  getArenaSystemReminder,
  getManualPlanExitSystemReminder,
  getPlanModeSystemReminder,
} from '../prompts/fixedReminders.ts';
import { getOutputStyleTurnReminder } from '../prompts/systemPromptLayers.ts';
import type { LlmClient } from './llmClient.ts';
import type { PromptWork } from './promptWork.ts';
import type { TurnOptions } from './turnOptions.ts';

/** What a session offers once it can plan, keep a todo list and bring agents back. */
export interface WorkReminderHost extends Pick<Config, 'getApprovalMode'> {
  takePendingManualPlanExitNotice?(): { currentMode: ApprovalMode } | undefined;
  startActiveTodoWorkChain?(promptId: string): void;
  startAutomaticActiveTodoWorkChain?(promptId: string, continuedPromptId?: string): void;
  takeActiveTodoReminder?(promptId: string, force?: boolean): string | undefined;
  takePendingRecoveredAgentsNotice?(): string | undefined;
}

/**
 * Each reminder becomes an entry of its own. So it stays when the message is taken back after a
 * failure, and the model doesn't take it for a prompt.
 */
export async function addTurnReminders(
  client: LlmClient,
  work: PromptWork,
  options: TurnOptions,
): Promise<void> {
  const { reminders, memories } = client;
  const isFirst = options.kind !== 'tool_results';
  const isTyped = options.kind === 'prompt' || options.kind === 'retry';
  const awaited = await Promise.all(
    [
      () => reminders.takeChangedSkillsReminder(),
      () => reminders.takeChangedAgentsReminder(),
      () =>
        isFirst
          ? memories.take('first_request', MEMORY_WAIT_MS)
          : memories.take('later_request', 0),
    ].map(attempt),
  );
  // What is taken from here on is in the history before anything can interrupt.
  const texts = [
    takeNewDay(client.config),
    reminders.takeMcpServerInstructionsReminder(),
    reminders.takeChangedMcpToolsReminder(),
    ...awaited,
    ...describeWork(client.config, options),
    client.config.getHookSystem()?.takePendingHookContext(),
    client.config.getConditionalRules()?.takeReminder(),
    isTyped && !hasOpenCalls(client) ? client.ideContext.take() : undefined,
    getFailureGuardMode(client.config) === 'off'
      ? undefined
      : takeFailureAdvice(work, options.promptId),
  ];
  const present = readLatestReminders(client);
  for (const text of texts) {
    if (!text?.trim()) continue;
    const reminder = text.startsWith(SYSTEM_REMINDER_OPEN) ? text : wrapSystemReminder(text);
    if (!present.has(reminder)) client.addReminder(reminder);
  }
}

const MEMORY_WAIT_MS = 500;

/** The conversation begins with the date, and may go on for days. */
function takeNewDay(config: Config): string | undefined {
  const told = toldDays(config);
  const day = formatDateForContext();
  if (told.day === day) return undefined;
  told.day = day;
  return `A new day has begun: today is ${day}.`;
}

const toldDays = keepForConfig(() => ({ day: formatDateForContext() }));

function takeFailureAdvice({ toolFailures }: PromptWork, promptId: string): string | undefined {
  const advice = takeRepeatedFailureAdvice(toolFailures);
  if (advice) reportFailureGuard(toolFailures, 'advise', promptId);
  return advice;
}

function describeWork(
  config: Config & WorkReminderHost,
  { kind, promptId }: TurnOptions,
): Array<string | undefined> {
  const planExit = config.takePendingManualPlanExitNotice?.();
  const isAgain = kind === 'retry' || kind === 'automatic';
  const isPlanning = kind !== 'tool_results' && config.getApprovalMode() === 'plan';
  return [
    planExit && getManualPlanExitSystemReminder(planExit.currentMode),
    isPlanning ? getPlanModeSystemReminder(!canHandOverPlan(config)) : undefined,
    config.takeActiveTodoReminder?.(promptId, isAgain),
    describeArena(config),
    kind === 'prompt' || kind === 'retry' ? getOutputStyleTurnReminder(config) : undefined,
    config.takePendingRecoveredAgentsNotice?.(),
  ];
}

/** Without a user in front of it the plan is the answer, since it can't be approved. */
function canHandOverPlan(config: Config): boolean {
  const tools = config.getToolRegistry()?.getAllToolNames() ?? [];
  const hasUser = config.isInteractive() && !config.getSdkMode();
  return hasUser && tools.includes(ToolNames.EXIT_PLAN_MODE);
}

/** A user of the interface sees it there. */
function describeArena(config: Config): string | undefined {
  const folder = config.isInteractive()
    ? undefined
    : config.getArenaManager()?.getArenaSessionDir();
  return folder && getArenaSystemReminder(`${folder}/config.json`);
}

/** Their results come next, also when they go out with a prompt. */
function hasOpenCalls(client: LlmClient): boolean {
  const last = client.getHistoryShallow().at(-1);
  return last?.parts?.some(part => part.functionCall) ?? false;
}

/** Those of a failed attempt are still there. */
function readLatestReminders(client: LlmClient): Set<string> {
  const history = client.getHistoryShallow();
  const texts = new Set<string>();
  for (let at = history.length - 1; at >= 0 && isSystemReminderContent(history[at]!); at--) {
    for (const { text } of history[at]?.parts ?? []) if (text) texts.add(text);
  }
  return texts;
}

/** The turn goes on without a reminder that can't be made. */
async function attempt(make: () => Promise<string | undefined>): Promise<string | undefined> {
  try {
    return await make();
  } catch (error) {
    logger.warn('A reminder is left out:', error);
    return undefined;
  }
}

const logger = createDebugLogger('CLIENT');
