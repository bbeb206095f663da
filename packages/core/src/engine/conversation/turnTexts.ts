/**
 * How a turn goes on or ends, in the words of every front end. An interface in the language of its user
 * translates the templates; the functions give them in English.
 */
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';

export const TURN_TEXTS = {
  refusedPrompt: 'A hook did not let the prompt pass: {{reason}}',
  newAnswer: 'The answer broke off and begins anew.',
  cutAnswer: 'The answer is not complete: the model has reached its output limit.',
  fallback: '{{from}} does not answer. {{to}} takes over.',
  retry: 'Retrying in {{seconds}} seconds… (attempt {{attempt}}/{{maxRetries}})',
} as const;

export function describeRefusedPrompt(reason: string): string {
  return fillIn(TURN_TEXTS.refusedPrompt, { reason });
}

/** Why the provider is asked again, and when. A user who sees nothing for a minute takes it for a hang. */
export function describeRetry(info: RetryWait & { message: string }): string {
  return `${sanitizeLine(info.message)} ${describeRetryWait(info)}`;
}

export function describeRetryWait({ attempt, maxRetries, delayMs }: RetryWait): string {
  const seconds = Math.ceil(delayMs / 1_000);
  return fillIn(TURN_TEXTS.retry, { seconds, attempt, maxRetries });
}

interface RetryWait {
  attempt: number;
  maxRetries: number;
  delayMs: number;
}

export function describeFallback({ fromModel: from, toModel: to }: ModelChange): string {
  return sanitizeLine(fillIn(TURN_TEXTS.fallback, { from, to }));
}

interface ModelChange {
  fromModel: string;
  toModel: string;
}

function fillIn(template: string, values: Readonly<Record<string, string | number>>): string {
  return template.replace(/\{\{(\w+)\}\}/g, (_, name: string) => String(values[name]));
}
