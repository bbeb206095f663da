/*
 * Shows the expanded prompt to the `UserPromptExpansion` hooks and turns their output into a
 * verdict. Hooks get the prompt as text, but the original content is what comes back, so parts
 * that are not text survive. A block is judged before any additional context, which is appended
 * only when the prompt may go on.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { partToString, toParts } from '@tarn-code/core/engine/content/parts';
import { t } from '../../i18n/translate.ts';

/**
 * `content` is filled even when the prompt is blocked, so a caller has to look at `blocked` before
 * sending it.
 */
export interface ExpansionVerdict {
  content: PartUnion;
  /** What the user reads in place of an answer, when the prompt must not be sent. */
  blocked?: { type: 'message'; messageType: 'error'; content: string };
}

/** The user's hooks see what a command has made of a few words, before the model does. */
export async function fireUserPromptExpansionHook(
  config: Config,
  commandName: string,
  commandArgs: string,
  content: PartUnion,
  signal?: AbortSignal,
): Promise<ExpansionVerdict> {
  const isWanted = !config.getDisableAllHooks() && config.hasHooksForEvent('UserPromptExpansion');
  // Without a hook system the call below yields undefined, and the content passes unchanged.
  const hooks = isWanted ? config.getHookSystem() : undefined;
  const prompt = partToString(content, { verbose: true });
  const output = await hooks?.fireUserPromptExpansionEvent(
    commandName,
    commandArgs,
    prompt,
    signal,
  );
  if (!output) return { content };
  const { blocked, reason } = output.getBlockingError();
  if (blocked || output.shouldStopExecution()) {
    // The blocking error's own reason comes first; a hook that merely stops execution may have
    // given none there.
    const said = reason || output.getEffectiveReason();
    const text = t('A hook did not let the prompt pass: {{reason}}', { reason: said });
    return { content, blocked: { type: 'message', messageType: 'error', content: text } };
  }
  const context = output.getAdditionalContext();
  return { content: appendUserPromptExpansionAdditionalContext(content, context) };
}

export function appendUserPromptExpansionAdditionalContext(
  content: PartUnion,
  additionalContext: string | undefined,
): PartUnion {
  if (!additionalContext) return content;
  const added = `\n\n${additionalContext}`;
  // A string stays a string; anything else becomes a new list with the context as its last part,
  // so the caller's content is not changed.
  return typeof content === 'string' ? content + added : [...toParts(content), { text: added }];
}
