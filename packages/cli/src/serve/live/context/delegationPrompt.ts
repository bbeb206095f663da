/*
 * Builds the text that hands a spoken request to the agent, with what was said around it.
 */
import { escapeXmlText } from '@tarn-code/core/utils/text/escapeXml';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { RealtimeTranscriptEntry } from '../realtime/spokenOrder.ts';

/** `spoken`: all since the last request. The agent's model reads it nowhere else. */
export function buildDelegationPrompt(
  request: string,
  spoken: readonly RealtimeTranscriptEntry[],
): string {
  // With nothing spoken, the whole element is left out below.
  const delta = spoken.map(({ role, text }) => `${role}: ${text}`).join('\n');
  // Cut first, then escaped: the other way round, the cut could split an entity such as `&lt;`.
  const toText = (text: string) => escapeXmlText(cutText(text, MAX_COORDINATOR_REQUEST_CHARS));
  return [
    '<realtime_delegation>',
    `  <input>${toText(request)}</input>`,
    ...(delta ? [`  <transcript_delta>${toText(delta)}</transcript_delta>`] : []),
    '</realtime_delegation>',
  ].join('\n');
}

export const MAX_COORDINATOR_REQUEST_CHARS = 8_000;
