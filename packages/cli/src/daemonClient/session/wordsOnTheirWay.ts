import { readMember } from '@tarn-code/core/utils/json/members';
import type { ContentBlock } from '../answers/prompts.ts';
import type { DaemonUiEvent } from '../events/uiEvents.ts';
import { appendLocalUserTranscriptMessage } from '../transcript/textStreams.ts';
import type { DaemonTranscriptState } from '../transcript/transcriptState.ts';

/** What the user has said and the daemon has not told yet. */
export interface SentWords {
  /** That of the prompt, or of the message to a running turn. */
  id: string;
  text: string;
  content: readonly ContentBlock[];
  /** No answer has come, so it may have arrived or not. */
  isUnanswered: boolean;
}

/** The words that an event of the daemon brings back are shown by the daemon's state from then on. */
export function dropToldWords(
  words: readonly SentWords[],
  event: DaemonUiEvent,
  clientId: string | undefined,
): readonly SentWords[] {
  if (words.length === 0 || event.type !== 'user.text.delta') return words;
  const ids = [event.promptId, readMember(event.meta, 'messageId')];
  const byId = words.findIndex(({ id }) => ids.includes(id));
  // Messages that no step of the turn has taken become a prompt under another id, each in lines of its own. Pages
  // have no name for themselves.
  const isOwn = event.originatorClientId === clientId;
  const found =
    byId >= 0 || !isOwn ? byId : words.findIndex(({ text }) => text === event.text.trim());
  return found < 0 ? words : words.toSpliced(found, 1);
}

/** Lays them over what the daemon has told. Those without an answer stand in the prompt box instead. */
export function showWords(
  state: DaemonTranscriptState,
  words: readonly SentWords[],
): DaemonTranscriptState {
  return words
    .filter(({ isUnanswered }) => !isUnanswered)
    .reduce((shown, { text, content }) => {
      const images = content.filter(({ type }) => type === 'image');
      const files = content.filter(({ type }) => type !== 'image');
      return appendLocalUserTranscriptMessage(shown, text, { images, files });
    }, state);
}
