/*
 * Tells a transcript that merely repeats the supplied terms from real speech. Both texts are cut
 * into lower-case words, and the number of matches is weighed against the transcript and against
 * the set of terms.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

/** In silence, recognisers repeat the terms that they were given. */
export function isKeytermEcho(transcript: string, keytermsContext?: string): boolean {
  if (!keytermsContext) return false;
  const words = tokenize(transcript);
  if (words.length < MIN_TRANSCRIPT_TOKENS) return false;
  const terms = new Set(tokenize(keytermsContext));
  const overlap = words.filter(word => terms.has(word)).length;
  const transcriptRatio = overlap / words.length;
  // A context without letters or digits gives 0/0 here; NaN fails the comparison below.
  const keytermRatio = overlap / terms.size;
  const isOfRatio = keytermRatio >= MIN_KEYTERM_SET_ECHO_RATIO;
  // Ten words, all among 20 terms, are an echo (10/20 is 0.5). Among 30 terms they are kept: 0.33
  // is too little, and so are 10 matches where 12 are needed.
  const isEcho =
    overlap >= MIN_KEYTERM_ECHO_TOKENS &&
    transcriptRatio >= 0.9 &&
    (isOfRatio || overlap >= MIN_ABSOLUTE_KEYTERM_ECHO_TOKENS);
  if (isEcho) {
    debugLogger.debug(
      `[voice] dropped likely keyterm echo (${isOfRatio ? 'ratio' : 'absolute'}): ${overlap} of ${terms.size} terms, ratios ${transcriptRatio.toFixed(2)} and ${keytermRatio.toFixed(2)}: ${transcript}`,
    );
  }
  return isEcho;
}

function tokenize(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
}

const MIN_TRANSCRIPT_TOKENS = 4;
const MIN_KEYTERM_ECHO_TOKENS = 4;
const MIN_KEYTERM_SET_ECHO_RATIO = 0.5;
const MIN_ABSOLUTE_KEYTERM_ECHO_TOKENS = 12;

const debugLogger = createDebugLogger('VOICE');
