import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** For what the user can change. Its text may be shown to every client. */
export class VoiceError extends Error {
  override name = 'VoiceError';
}

/** A client may be somebody else's, so it reads nothing of what the service has said. */
export function describeForClient(error: unknown): string {
  return error instanceof VoiceError ? getErrorMessage(error) : GENERIC_TRANSCRIPTION_ERROR;
}

const GENERIC_TRANSCRIPTION_ERROR = 'Transcription failed. Try again.';

/** What a speech service says about a failure may repeat the request's key. */
export function sanitizeVoiceErrorMessage(raw: string, apiKey?: string): string {
  let text = raw;
  for (const [pattern, replacement] of SECRETS) text = text.replace(pattern, replacement);
  if (apiKey) text = text.replaceAll(apiKey, '[REDACTED]');
  return text.length > MAX_TRANSCRIPTION_ERROR_LENGTH
    ? `${text.slice(0, MAX_TRANSCRIPTION_ERROR_LENGTH)}...`
    : text;
}

const SECRETS: ReadonlyArray<readonly [RegExp, string]> = [
  [/Authorization:\s*(?:(?:Bearer|ApiKey|Basic|Token)\b)?\s*\S+/gi, 'Authorization: [REDACTED]'],
  [/Bearer\s+\S+/gi, 'Bearer [REDACTED]'],
  [/\b(?:api[-_ ]?key|token|secret)=\S+/gi, '[REDACTED]'],
  [/\bsk-[\w.-]{4,}\b/g, '[REDACTED]'],
];

const MAX_TRANSCRIPTION_ERROR_LENGTH = 300;
