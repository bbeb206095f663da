import {
  CONTAINER_HOST,
  isLoopbackAddress,
  isPrivateAddress,
  toPlainHost,
} from './addressRanges.ts';

export const INTERNAL_HOST_SUFFIXES: readonly string[] = [
  '.local',
  '.internal',
  '.intranet',
  '.lan',
  '.home',
  '.corp',
  '.home.arpa',
];

/** Whether an address leads to this machine or into a private network, as far as its text tells. */
export function isPrivateHost(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { hostname } = new URL(url);
  const host = hostname.toLowerCase().replace(/\.$/, '');
  return (
    host === 'localhost' ||
    host.endsWith('.localhost') ||
    host === CONTAINER_HOST ||
    (!host.includes('.') && !host.startsWith('[')) ||
    INTERNAL_HOST_SUFFIXES.some(suffix => host.endsWith(suffix)) ||
    isPrivateIp(host)
  );
}

export function isPrivateIp(host: string): boolean {
  const address = toPlainHost(host);
  return isPrivateAddress(address) || isLoopbackAddress(address);
}

/** A redirect to another place is a question of its own. */
export function isPermittedRedirect(originalUrl: string, redirectUrl: string): boolean {
  if (!URL.canParse(originalUrl) || !URL.canParse(redirectUrl)) return false;
  const from = new URL(originalUrl);
  const to = new URL(redirectUrl);
  const getHost = ({ hostname }: URL) => toPlainHost(hostname).replace(/^www\./, '');
  return (
    from.protocol === to.protocol &&
    from.port === to.port &&
    to.username === '' &&
    to.password === '' &&
    getHost(from) === getHost(to)
  );
}

export function formatUnknownErrorMessage(error: unknown): string | undefined {
  if (typeof error === 'string') return error;
  if (['number', 'boolean', 'bigint'].includes(typeof error)) return String(error);
  if (error instanceof Error) return error.message;
  const message =
    typeof error === 'object' && error !== null && 'message' in error ? error.message : undefined;
  return typeof message === 'string' ? message : undefined;
}

/** What the network said below an error that only says that a request has failed. */
export function formatErrorCause(error: unknown): string | undefined {
  if (!(error instanceof Error) || error.cause === undefined || error.cause === null) {
    return undefined;
  }
  const { cause } = error;
  const code = typeof cause === 'object' && 'code' in cause ? String(cause.code) : undefined;
  const message = formatUnknownErrorMessage(cause);
  return code && message && !message.includes(code) ? `${code}: ${message}` : (message ?? code);
}

/** Why a request has failed, in one sentence for model and user. */
export function describeFetchError(error: unknown): string {
  const message = formatUnknownErrorMessage(error) ?? 'unknown error';
  const cause = formatErrorCause(error);
  return cause ? `${message} (${cause})` : message;
}
