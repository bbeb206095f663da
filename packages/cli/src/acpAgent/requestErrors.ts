import { RequestError } from '@agentclientprotocol/sdk';
import { SessionWriterError } from '@tarn-code/core/sessions/lock/writerErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** The message stands alone: the library's own constructors put their words in front of it. */
export function invalidParams(message: string, data?: object): RequestError {
  return new RequestError(-32602, message, data);
}

export function internalError(message: string, data?: object): RequestError {
  return new RequestError(-32603, message, data);
}

export function sessionNotFound(sessionId: string): RequestError {
  return invalidParams(`Session not found for id: ${sessionId}`);
}

/** Clients recognise a writer error by its code and kind, so that they can say more than "failed". */
export function toRequestError(error: unknown): unknown {
  if (error instanceof RequestError) return error;
  const writerError = getSessionWriterError(error);
  if (writerError) {
    const { rpcCode, kindText, errorKind, cause } = writerError;
    // A full disk can be mended, once its owner knows.
    const message = cause ? `${kindText}\n${getErrorMessage(cause)}` : kindText;
    return new RequestError(rpcCode, message, { errorKind });
  }
  // Clients show the message alone, and the library would put "Internal error" in its place.
  return error instanceof Error ? internalError(error.message) : error;
}

export function getSessionWriterError(error: unknown): SessionWriterError | undefined {
  if (error instanceof SessionWriterError) return error;
  return error instanceof Error && error.cause !== undefined
    ? getSessionWriterError(error.cause)
    : undefined;
}
