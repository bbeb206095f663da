import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { DaemonHttpError } from '../daemonClientErrors.ts';

/** Makes what a method returns of the daemon's answer, or fails. */
export type AnswerReader<Answer> = (response: Response, label: string) => Promise<Answer>;

/** An answer whose fields no type names yet. */
export type DaemonRecord = Readonly<Record<string, unknown>>;

/** Any answer of success, as the daemon has written it. */
export async function json<Answer>(response: Response, label: string): Promise<Answer> {
  if (!response.ok) throw await failOnError(response, label);
  return readJson(response, label);
}

/** Only this status is a success. */
export function jsonWithStatus<Answer>(...statuses: number[]): AnswerReader<Answer> {
  return async (response, label) => {
    if (!statuses.includes(response.status)) throw await failOnError(response, label);
    return readJson(response, label);
  };
}

/** Only these statuses count as success; without any, all that HTTP counts as such. */
export function nothing(...statuses: number[]): AnswerReader<void> {
  return async (response, label) => {
    const isGood = statuses.length > 0 ? statuses.includes(response.status) : response.ok;
    if (!isGood) throw await failOnError(response, label);
    await discard(response);
  };
}

/** Success is 204 alone, or 404 with this code: what should go is gone. */
export function noContent(okNotFoundCode?: string): AnswerReader<void> {
  return async (response, label) => {
    if (response.status === 204) return discard(response);
    const error = await failOnError(response, label);
    const isGone = response.status === 404 && okNotFoundCode !== undefined;
    if (!isGone || error.code !== okNotFoundCode) throw error;
  };
}

/** The body is of no interest, and neither is what goes wrong with it. */
export async function discard({ body }: Response): Promise<void> {
  await body?.cancel().catch(() => {});
}

/** What a failed answer is thrown as. */
export async function failOnError(response: Response, label: string): Promise<DaemonHttpError> {
  const text = await response.text().catch(() => '');
  const body = parse(text);
  const details = { label, retryAfterSeconds: readRetryAfter(response) };
  const message = `${label}: ${describeFailure(response, body)}`;
  return new DaemonHttpError(response.status, body, message, details);
}

function describeFailure({ status, type, headers }: Response, body: unknown): string {
  // Where git has failed, `error` is a mere code.
  const said = readText(body, 'message') ?? readText(body, 'error');
  if (said !== undefined) return `${said} (${status})`;
  if (type === 'opaqueredirect' || (status >= 300 && status < 400)) {
    return `the address leads elsewhere (${status}). Use the daemon's own address.`;
  }
  const kind = isRecord(body) ? 'an error' : (headers.get('Content-Type') ?? 'no content');
  return `answered with status ${status} and ${kind}`;
}

async function readJson<Answer>(response: Response, label: string): Promise<Answer> {
  const text = await response.text();
  const answer = parse(text);
  if (typeof answer === 'object' && answer !== null) return answer as Answer;
  const { status, headers } = response;
  const kind = text === '' ? 'nothing' : (headers.get('Content-Type') ?? 'something unknown');
  const message = `${label}: expected JSON, received ${kind} (${status}). Is this the address of a daemon?`;
  throw new DaemonHttpError(status, undefined, message, { label });
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function readRetryAfter({ headers }: Response): number | undefined {
  const given = headers.get('Retry-After');
  if (!given) return undefined;
  const seconds = /^\d+$/.test(given) ? Number(given) : (Date.parse(given) - Date.now()) / 1000;
  return Number.isFinite(seconds) ? Math.max(0, Math.ceil(seconds)) : undefined;
}
