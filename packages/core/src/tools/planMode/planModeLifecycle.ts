/** What the model has to know while plan mode is on. It stays, whatever else of a result is cut. */
import { ToolNames } from '../base/toolNames.ts';

const HOW_TO = `Only read from now on: change no files, and run no commands that change anything. Find out what the task needs, clear up open decisions with the user, and write the plan: the steps in order, the files that change, how the result is checked. Then call ${ToolNames.EXIT_PLAN_MODE} with it.`;

export const PLAN_MODE_STARTED = `Plan mode is on. ${HOW_TO}`;
export const PLAN_MODE_ON_ALREADY = `Plan mode is on already. ${HOW_TO}`;

const PLAN_MODE_LIFECYCLE_REMINDERS = [PLAN_MODE_STARTED, PLAN_MODE_ON_ALREADY];

/** The reminder at the beginning of an output, with the blank line that parts it from what hooks add. */
export function getPlanModeLifecyclePrefix(toolName: string, output: string): string | undefined {
  if (toolName !== ToolNames.ENTER_PLAN_MODE) return undefined;
  for (const reminder of PLAN_MODE_LIFECYCLE_REMINDERS) {
    if (output === reminder) return reminder;
    if (output.startsWith(`${reminder}\n\n`)) return `${reminder}\n\n`;
  }
  return undefined;
}
