import type { Config } from '@tarn-code/core/config/config';
import type { LlmClient } from '@tarn-code/core/engine/client/llmClient';
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import { wrapSystemReminder } from '@tarn-code/core/engine/content/systemReminderTags';
import type { ShellExecutionResult } from '@tarn-code/core/shell/execution/executionTypes';
import { cutText } from '@tarn-code/core/utils/text/formatters';

/** The model must see all of a short output; a long one would crowd out the conversation. */
const MAX_OUTPUT_LENGTH = 10_000;

/** Tells the model what the user ran by himself. */
export function addShellCommandToLlmHistory(
  client: Pick<LlmClient, 'addHistory'>,
  command: string,
  result: string,
): void {
  const shown =
    result.length > MAX_OUTPUT_LENGTH
      ? `${cutText(result, MAX_OUTPUT_LENGTH)}\n... (truncated)`
      : result;
  const text = `I ran the following shell command:
\`\`\`sh
${command}
\`\`\`

This produced the following result:
\`\`\`
${shown}
\`\`\``;
  client.addHistory({ role: 'user', parts: [{ text }] });
}

/** The model knows of the command from now on, also after a resume; and the user finds it again. */
export function recordUserShellCommand(
  config: Pick<Config, 'getChatRecordingService' | 'getLlmClient'>,
  command: string,
  result: string,
  shownItems: readonly object[],
): void {
  const recorder = config.getChatRecordingService();
  const client = config.getLlmClient();
  for (const content of describeForModel(command, result)) {
    client?.addHistory(content);
    recorder?.recordNotification(content.parts ?? []);
  }
  recorder?.recordSlashCommand({
    phase: 'result',
    rawCommand: `!${command}`,
    outputHistoryItems: shownItems.map(item => ({ ...item, timestamp: new Date() })),
  });
}

/** Without the reminder at its end it would be taken for a prompt that nobody has answered. */
function describeForModel(command: string, result: string): Content[] {
  const entries: Content[] = [];
  addShellCommandToLlmHistory(
    { addHistory: (content: Content) => void entries.push(content) },
    command,
    result,
  );
  const text = wrapSystemReminder(
    'The user ran this command himself. It is context, not a request.',
  );
  return [...entries, { role: 'user', parts: [{ text }] }];
}

export function describeUserShellResult(result: ShellExecutionResult): string {
  const { output, error, exitCode, signal, aborted } = result;
  const end = aborted
    ? 'The user cancelled the command.'
    : error
      ? `The command could not be run: ${error.message}`
      : signal
        ? `The command was ended by signal ${signal}.`
        : exitCode
          ? `The command exited with code ${exitCode}.`
          : '';
  const text = output.trimEnd();
  return [text, end].filter(Boolean).join('\n') || '(no output)';
}
