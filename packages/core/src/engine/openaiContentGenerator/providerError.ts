import { readMember } from '../../utils/json/members.ts';

/** An error that a provider reports inside an answer whose HTTP status was 200. */
export class ProviderError extends Error {
  override name = 'ProviderError';
  readonly status: number | undefined;
  readonly code: string | number | undefined;
  readonly type: string | undefined;
  readonly request_id: string | undefined;

  constructor(details: unknown, requestId?: string) {
    const { message, code, type } = readDetails(details);
    super(message);
    this.code = code;
    this.type = type;
    this.status = toHttpStatus(code);
    this.request_id = requestId;
  }
}

/** The error object of a body or of an event, when it holds one; some endpoints send it bare. */
export function findErrorDetails(body: unknown): unknown {
  if (typeof body !== 'object' || body === null) return undefined;
  if ('error' in body) return withUpstreamReason(body.error) || undefined;
  if ('object' in body && body.object === 'error') return body;
  return 'choices' in body && Array.isArray(body.choices)
    ? body.choices.map(findBrokenOff).find(Boolean)
    : undefined;
}

/** A gateway may say only with the finish reason that the model behind it has failed. */
function findBrokenOff(choice: unknown): unknown {
  if (readMember(choice, 'finish_reason') !== 'error') return undefined;
  return readMember(choice, 'error') ?? BROKEN_OFF;
}

const BROKEN_OFF = { message: 'The provider has broken off its answer', code: 502 };

/** A gateway's own sentence only says that the provider behind it refused; why stands beside it. */
function withUpstreamReason(details: unknown): unknown {
  if (typeof details !== 'object' || details === null) return details;
  const { message, metadata }: Partial<Record<string, unknown>> = { ...details };
  if (typeof metadata !== 'object' || metadata === null || !('raw' in metadata)) return details;
  const { raw } = metadata;
  return typeof raw === 'string' && raw ? { ...details, message: `${message}: ${raw}` } : details;
}

function readDetails(details: unknown): Pick<ProviderError, 'message' | 'code' | 'type'> {
  const fallback = typeof details === 'string' ? details : JSON.stringify(details);
  if (typeof details !== 'object' || details === null) {
    return { message: fallback, code: undefined, type: undefined };
  }
  const { message, code, type }: Partial<Record<string, unknown>> = { ...details };
  return {
    message: typeof message === 'string' && message ? message : fallback,
    code: typeof code === 'string' || typeof code === 'number' ? code : undefined,
    type: typeof type === 'string' ? type : undefined,
  };
}

function toHttpStatus(code: string | number | undefined): number | undefined {
  const status = Number(code);
  return Number.isInteger(status) && status >= 400 && status <= 599 ? status : undefined;
}
