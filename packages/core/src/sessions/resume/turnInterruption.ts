import { isClearedMediaPlaceholder } from '../../engine/compression/toolResultClearing.ts';
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { isPostCompactAttachmentEntry } from '../../engine/content/startupEntries.ts';
import { isSystemReminderContent } from '../../engine/content/systemReminderTags.ts';

/** What a session was in the middle of when it ended. */
export type TurnInterruption =
  | { kind: 'none' }
  /** The model has not answered. */
  | { kind: 'interrupted_prompt'; parts: Part[] }
  /** Tools have not returned. */
  | { kind: 'interrupted_turn'; danglingCalls: Array<{ callId: string; name: string }> };

export function detectTurnInterruption(history: readonly Content[]): TurnInterruption {
  const last = history.at(-1);
  if (last?.role === 'model') {
    const danglingCalls = (last.parts ?? []).flatMap(({ functionCall }) =>
      functionCall?.id ? { callId: functionCall.id, name: functionCall.name || 'unknown' } : [],
    );
    return danglingCalls.length > 0
      ? { kind: 'interrupted_turn', danglingCalls }
      : { kind: 'none' };
  }
  // What the engine has put into the conversation, also beside a summary, asks for no answer.
  const start = history.findLastIndex(
    entry =>
      entry.role !== 'user' ||
      isSystemReminderContent(entry) ||
      isPostCompactAttachmentEntry(entry),
  );
  const parts = history.slice(start + 1).flatMap(entry => entry.parts ?? []);
  if (parts.length === 0) return { kind: 'none' };
  const responses = parts.filter(part => part.functionResponse);
  const others = parts.filter(part => !part.functionResponse);
  return { kind: 'interrupted_prompt', parts: structuredClone([...responses, ...others]) };
}

export type ResumeOutcomeKind =
  'clean' | 'degraded_history' | 'interrupted_prompt' | 'interrupted_turn';

/** What the user is told, in every front end alike. */
export function buildVisibleNotice(
  kind: ResumeOutcomeKind,
  repairs: ReadonlyArray<{ type: string }>,
  gaps: readonly unknown[],
): string | undefined {
  switch (kind) {
    case 'clean':
      return undefined;
    case 'degraded_history':
      return `Resumed session history is incomplete: detected ${gaps.length} missing parent link(s). Automatic continuation is disabled for this recovery.`;
    case 'interrupted_prompt':
      return 'Previous session appears to have stopped after user input before the model completed a response.';
    case 'interrupted_turn': {
      const synthesized = repairs.filter(({ type }) => type === 'synthesized_tool_result').length;
      const text = 'Previous session appears to have stopped during tool execution.';
      return synthesized > 0
        ? `${text} Synthesized ${synthesized} failed tool result(s) so the history can continue safely.`
        : text;
    }
  }
}

export interface ApiPromptOptions {
  /** Texts of the engine that look like a prompt, such as notices. */
  excludeTextPart?: (text: string) => boolean;
  /** A prompt that was only an image which is no longer there doesn't count. */
  excludeClearedMediaPlaceholders?: boolean;
}

/** Whether an entry of the model's history is something that a user has said. */
export function isApiUserPrompt(
  content: Content,
  { excludeTextPart, excludeClearedMediaPlaceholders = false }: ApiPromptOptions = {},
): boolean {
  const { role, parts = [] } = content;
  if (role !== 'user' || parts.some(part => part.functionResponse)) return false;
  if (isSystemReminderContent(content)) return false;
  const texts = parts.flatMap(part => part.text || []);
  if (excludeTextPart && texts.some(excludeTextPart)) return false;
  return texts.some(text => !excludeClearedMediaPlaceholders || !isClearedMediaPlaceholder(text));
}
