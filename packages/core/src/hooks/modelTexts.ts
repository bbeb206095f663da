import { cutMiddle, cutText } from '../utils/text/formatters.ts';
import type { HookOutput } from './hookTypes.ts';

/** What a hook says to the model, short enough to leave room for the conversation. */
export function shortenModelTexts(output: HookOutput, hookName: string): HookOutput {
  const shortened = shortenMembers(output, ['reason', 'stopReason'], hookName);
  const { hookSpecificOutput: specific } = output;
  if (!specific) return shortened;
  const names = ['additionalContext', 'permissionDecisionReason'];
  return { ...shortened, hookSpecificOutput: shortenMembers(specific, names, hookName) };
}

export function shortenModelText(text: string, hookName: string): string {
  if (text.length <= MAX_LENGTH) return text;
  const who = `The hook "${cutText(hookName, 200)}"`;
  return `[${who} has said ${text.length} characters. Only beginning and end are here.]\n${cutMiddle(text, MAX_LENGTH)}`;
}

function shortenMembers<Members extends object>(
  members: Members,
  names: readonly string[],
  hookName: string,
): Members {
  const texts = Object.entries(members).flatMap(([name, value]) =>
    names.includes(name) && typeof value === 'string'
      ? [[name, shortenModelText(value, hookName)]]
      : [],
  );
  return { ...members, ...Object.fromEntries(texts) };
}

/** As much as a long file that the model reads. With every prompt, more would soon fill its window. */
const MAX_LENGTH = 50_000;
