import type { Config } from '@tarn-code/core/config/config';
import { findMentions } from '../mentions/mentionSyntax.ts';
import { isSlashCommand } from '../slashCommands/model/matchSlashCommand.ts';
import type {
  HeadlessCommandOptions,
  HeadlessCommandResult,
} from '../slashCommands/registry/runHeadlessSlashCommand.ts';

/** What the model gets for the text of a prompt, or the answer when the text was a command. */
export async function buildPromptParts(
  text: string,
  config: Config,
  signal: AbortSignal,
  { isPlainText = false, ...options }: HeadlessCommandOptions & { isPlainText?: boolean },
): Promise<HeadlessCommandResult> {
  if (!isPlainText && isSlashCommand(text)) {
    const { runHeadlessSlashCommand } = await import(
      '../slashCommands/registry/runHeadlessSlashCommand.ts'
    );
    const result = await runHeadlessSlashCommand(text, config, signal, options);
    // Some texts only look like a command, and come back as they were.
    if (result.kind !== 'prompt' || result.content !== text) return result;
  }
  if (findMentions(text).length === 0) return { kind: 'prompt', content: text };
  return addMentions(text, config, signal);
}

async function addMentions(
  query: string,
  config: Config,
  signal: AbortSignal,
): Promise<HeadlessCommandResult> {
  const { handleAtCommand } = await import('../mentions/handleAtCommand.ts');
  let problem = '';
  const { processedQuery, shouldProceed, notices, record } = await handleAtCommand({
    query,
    config,
    signal,
    messageId: Date.now(),
    onDebugMessage: message => {
      problem = message;
    },
  });
  config.warnings.push(...notices);
  // The caller looks at the signal next.
  if (signal.aborted) return { kind: 'prompt', content: query };
  if (!shouldProceed || !processedQuery) throw new Error(problem);
  const isPlain = processedQuery.length === 1;
  return { kind: 'prompt', content: isPlain ? query : processedQuery, onAccepted: record };
}
