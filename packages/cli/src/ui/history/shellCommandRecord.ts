import type { LlmClient } from '@tarn-code/core/engine/client/llmClient';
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
