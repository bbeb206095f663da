/** What the failure of a call says about the server, and what may be done about it. */
import type { ToolAnnotations } from '@modelcontextprotocol/client';
import { getErrorMessage, getErrorStatus, isAbortError } from '../../utils/errors/errors.ts';
import { getMCPServerStatus, MCPServerStatus } from '../mcpStatus.ts';

/** A slow tool of a server that is believed to be alive. */
export function isExecutionTimeoutFailure(
  error: unknown,
  server: string,
  signal: AbortSignal,
): boolean {
  return (
    !signal.aborted &&
    isRequestTimeout(error) &&
    !DEAD_SESSION.test(getErrorMessage(error)) &&
    getMCPServerStatus(server) !== MCPServerStatus.DISCONNECTED
  );
}

function isRequestTimeout(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'REQUEST_TIMEOUT';
}

/** Whether the connection is to blame, so that a new one may help. */
export function isConnectionFailure(error: unknown, server: string): boolean {
  if (isAbortError(error)) return false;
  return (
    getMCPServerStatus(server) === MCPServerStatus.DISCONNECTED ||
    isDeadSessionError(error) ||
    CONNECTION_ERRORS.test(getErrorMessage(error))
  );
}

/** The server has forgotten the session, mostly because it was started again. */
function isDeadSessionError(error: unknown): boolean {
  const status = getErrorStatus(error);
  return status === 404 || (status === 400 && DEAD_SESSION.test(getErrorMessage(error)));
}

/** A lost call may have been carried out. Only hints that a trusted server gives can rule out harm. */
export function isHarmlessToRepeat({
  readOnlyHint,
  destructiveHint,
  idempotentHint,
}: ToolAnnotations): boolean {
  if (readOnlyHint && (destructiveHint || idempotentHint === false)) return false;
  return idempotentHint === true || readOnlyHint === true;
}

export interface ParentAbort {
  isParentAbort: true;
  reason: Error;
}

/** Resolves when the caller gives up, and never fails. */
export function createParentAbortRace(
  signal: AbortSignal,
  forwardAbort?: (reason: Error) => void,
): { promise: Promise<ParentAbort>; dispose: () => void } {
  let dispose = () => {};
  const promise = new Promise<ParentAbort>(resolve => {
    const onAbort = () => {
      const reason = new ToolCallAbortError();
      forwardAbort?.(reason);
      resolve({ isParentAbort: true, reason });
    };
    if (signal.aborted) onAbort();
    else signal.addEventListener('abort', onAbort, { once: true });
    dispose = () => signal.removeEventListener('abort', onAbort);
  });
  return { promise, dispose: () => dispose() };
}

class ToolCallAbortError extends Error {
  override name = 'AbortError';

  constructor() {
    super('Tool call aborted');
  }
}

const DEAD_SESSION =
  /session.{0,40}(?:not found|expired|invalid|unknown|terminated)|(?:no valid|invalid|unknown) session/i;
const CONNECTION_ERRORS =
  /ECONNREFUSED|ECONNRESET|EPIPE|ETIMEDOUT|ENOTFOUND|EHOSTUNREACH|ENETUNREACH|socket hang up|fetch failed|Connection closed|Not connected|transport error|The connection was closed/i;
