/*
 * Builds one notice from the single tasks that came due unattended: a header that makes the model
 * ask the user first, then a block for each task with its schedule, creation time and prompt.
 */
import { ToolNames } from '../tools/base/toolNames.ts';
import { fenceText } from '../utils/text/fencedText.ts';
import { humanReadableCron } from './cronExpression.ts';
import { CRON_TASKS_DISPLAY_PATH, type DurableCronTask } from './scheduledTaskFile.ts';

/** What the model is told of prompts that were due while nothing ran. */
export function buildMissedCronNotification(missed: readonly DurableCronTask[]): string {
  const tool = ToolNames.ASK_USER_QUESTION;
  // The entries leave the file only once delivery of this notice is recorded. An empty list would
  // get the plural header, but `catchUp` returns before that.
  const header =
    missed.length === 1
      ? `The following one-shot scheduled task was missed while Tarn Code was not running. With this notice it leaves ${CRON_TASKS_DISPLAY_PATH} and will not fire again.\n\nDo NOT execute this prompt yet. First ask the user whether to run it now (use the ${tool} tool if available). Only execute if the user confirms.`
      : `The following one-shot scheduled tasks were missed while Tarn Code was not running. With this notice they leave ${CRON_TASKS_DISPLAY_PATH} and will not fire again.\n\nDo NOT execute these prompts yet. First ask the user whether to run each one now (use the ${tool} tool if available). Only execute if the user confirms.`;
  const blocks = missed.map(({ cron, createdAt, prompt }) => {
    const created = new Date(createdAt).toLocaleString();
    // The fence sets the stored prompt apart from the instructions above it.
    return `[${humanReadableCron(cron)}, created ${created}]\n${fenceText(prompt)}`;
  });
  return [header, ...blocks].join('\n\n');
}
