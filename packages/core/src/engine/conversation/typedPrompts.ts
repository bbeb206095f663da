/**
 * What the user himself has typed in this session. Reminders, finished commands, hooks and other agents
 * stand in the history as his turns too, and don't speak for the user.
 */
import type { Config } from '../../config/config.ts';
import { keepForSession } from '../../config/sessionState.ts';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { getRecordProvenance } from '../../sessions/records/recordKinds.ts';
import { readText } from '../../utils/json/members.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { Part } from '../content/contentTypes.ts';

const MAX_PROMPTS = 20;
const MAX_LENGTH = 4_000;

/** Nothing before the first question or prompt. */
const promptsOf = keepForSession<{ texts: string[] | undefined }>(() => ({ texts: undefined }));

type PromptOwner = Pick<Config, 'getResumedSessionData'>;

export function noteTypedPrompt(config: PromptOwner, text: string): void {
  if (text.trim() === '') return;
  promptsOf(config).texts = [...getTypedPrompts(config), cutText(text, MAX_LENGTH)].slice(
    -MAX_PROMPTS,
  );
}

/** The newest of them, oldest first. */
export function getTypedPrompts(config: PromptOwner): readonly string[] {
  const state = promptsOf(config);
  state.texts ??= readTypedPrompts(config.getResumedSessionData()?.conversation.messages ?? []);
  return state.texts;
}

/** What the user has taken back, he no longer wants. These records are left. */
export function keepTypedPrompts(config: PromptOwner, records: readonly ChatRecord[]): void {
  promptsOf(config).texts = readTypedPrompts(records);
}

/** For a prompt that was taken back before the model had answered. */
export function forgetTypedPrompt(config: PromptOwner, text: string): void {
  const texts = [...getTypedPrompts(config)];
  const index = texts.lastIndexOf(cutText(text, MAX_LENGTH));
  if (index !== -1) promptsOf(config).texts = texts.toSpliced(index, 1);
}

function readTypedPrompts(records: readonly ChatRecord[]): string[] {
  return records
    .filter(record => getRecordProvenance(record) === 'real_user')
    .slice(-MAX_PROMPTS)
    .map(record => cutText(readTypedText(record), MAX_LENGTH))
    .filter(Boolean);
}

function readTypedText({ systemPayload, message }: ChatRecord): string {
  return readText(systemPayload, 'displayText') ?? joinTexts(message?.parts ?? []);
}

export function joinTexts(parts: readonly Part[]): string {
  return parts.flatMap(({ text, thought }) => (thought ? [] : (text ?? []))).join('\n');
}
