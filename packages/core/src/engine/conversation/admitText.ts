import type { Config } from '../../config/config.ts';
import { wrapUserPromptSubmitContext } from '../../hooks/promptContext.ts';
import { fireUserPromptSubmitHook } from '../client/turnHooks.ts';
import { describeRefusedPrompt } from './turnTexts.ts';

/**
 * For words of the user that are no message of this conversation, such as a question on the side. Gives
 * them with what hooks add. Fails, with a sentence for the user, when a hook refuses them.
 */
export async function admitText(
  text: string,
  config: Config,
  signal: AbortSignal = new AbortController().signal,
): Promise<string> {
  const verdict = await fireUserPromptSubmitHook(config, text, undefined, signal);
  const { blockedBecause, context } = verdict;
  if (blockedBecause !== undefined) throw new Error(describeRefusedPrompt(blockedBecause));
  return context ? `${text}\n\n${wrapUserPromptSubmitContext(context)}` : text;
}
