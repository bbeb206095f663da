// The model gets more than the user typed. Views of a conversation show what was typed.
import type { Part } from '../../engine/content/contentTypes.ts';
import {
  USER_PROMPT_SUBMIT_CONTEXT_CLOSE,
  USER_PROMPT_SUBMIT_CONTEXT_OPEN,
} from '../../hooks/promptContext.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { unescapeXml } from '../../utils/text/escapeXml.ts';
import type { ChatRecord } from '../records/chatRecord.ts';

export interface UserDisplay {
  displayText?: string;
  /** The parts to show beside it. */
  parts: readonly Part[];
}

/** What people see of a prompt. A chat, for example, tells the agent much more than its member has written. */
export function projectTypedPrompt(
  record: Pick<ChatRecord, 'message' | 'systemPayload'>,
): UserDisplay {
  const typed = readText(record.systemPayload, 'displayText');
  const shown = projectUserTranscriptForDisplay(record);
  if (typed === undefined) return shown;
  return { displayText: typed, parts: shown.parts.filter(part => part.text === undefined) };
}

/** For those who look through all that was said, such as a search: what was pasted belongs to it. */
export function projectUserTranscriptForDisplay({
  message,
  systemPayload,
}: Pick<ChatRecord, 'message' | 'systemPayload'>): UserDisplay {
  const parts = message?.parts ?? [];
  const last = parts.at(-1);
  const hasHookPart = parts.length > 1 && last !== undefined && isUserPromptSubmitContextPart(last);
  const isPrompt = hasHookPart || readText(systemPayload, 'hookContext') !== undefined;
  const displayText = isPrompt
    ? readText(systemPayload, 'displayText')
    : readSpokenRequest(parts[0]?.text);
  if (displayText === undefined) return { parts: hasHookPart ? parts.slice(0, -1) : parts };
  return { displayText, parts: parts.filter(part => part.text === undefined) };
}

/** What a voice model hands to the agent stands in a frame, together with what was said before. */
function readSpokenRequest(text = ''): string | undefined {
  const request = /^<realtime_delegation>\n {2}<input>([^<]*)<\/input>\n/.exec(text)?.[1];
  return request === undefined ? undefined : unescapeXml(request);
}

/** Takes off the references to attachments that were put behind the typed text. */
export function stripGeneratedAttachmentTokens(displayText: string, payload: unknown): string {
  const references = readMember(payload, 'attachmentReferences');
  if (!Array.isArray(references)) return displayText;
  const tokens = references.flatMap(reference => {
    const id = readText(reference, 'attachmentId');
    const isResource = readMember(reference, 'type') === 'resource';
    return isResource && id !== undefined ? `@attachment:///${encodeURIComponent(id)}` : [];
  });
  if (tokens.length === 0) return displayText;
  const ending = tokens.join('\n');
  if (displayText === ending) return '';
  const isEnding = displayText.endsWith(`\n\n${ending}`);
  return isEnding ? displayText.slice(0, -ending.length - 2) : displayText;
}

export function isUserPromptSubmitContextPart(part: Part): boolean {
  return part.text !== undefined && isUserPromptSubmitContextPartText(part.text);
}

/** Whether a text is one whole block of what hooks have added to a prompt. */
export function isUserPromptSubmitContextPartText(text: string): boolean {
  const trimmed = text.trim();
  const start = `${USER_PROMPT_SUBMIT_CONTEXT_OPEN}\n`;
  const end = `\n${USER_PROMPT_SUBMIT_CONTEXT_CLOSE}`;
  if (!trimmed.startsWith(start) || !trimmed.endsWith(end)) return false;
  // One line feed can serve both tags only if there is nothing in between.
  const inner = trimmed.slice(start.length, -end.length);
  return (
    trimmed.length >= start.length + end.length &&
    !inner.includes(USER_PROMPT_SUBMIT_CONTEXT_OPEN) &&
    !inner.includes(USER_PROMPT_SUBMIT_CONTEXT_CLOSE)
  );
}
