/** Keeps what waits behind a turn with its session, for a process that ends before it can give it back. */
import type { Config } from '@tarn-code/core/config/config';
import type { ResumedSessionData } from '@tarn-code/core/sessions/records/chatRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import type { PromptQueue } from '../prompt/promptQueue.ts';

type RecordedSession = Pick<Config, 'getChatRecordingService'>;

export function recordWaitingPrompts(
  config: RecordedSession,
  queue: PromptQueue,
  isTurnRunning: () => boolean,
): void {
  let recorded = '';
  queue.state.subscribe(() => {
    const text = queue.getPromptsAsText();
    // What waits for the start of a session is no reason to keep one.
    if (text === recorded || (recorded === '' && !isTurnRunning())) return;
    recorded = text;
    config.getChatRecordingService()?.recordWaitingPrompts(text);
  });
}

/** Gives it once: from then on it is a draft like any other. */
export function takeWaitingPrompts(
  config: RecordedSession,
  { conversation }: ResumedSessionData,
): string {
  const last = conversation.messages.findLast(({ subtype }) => subtype === 'waiting_prompts');
  const text = readText(last?.systemPayload, 'text') ?? '';
  if (text) config.getChatRecordingService()?.recordWaitingPrompts('');
  return text;
}
