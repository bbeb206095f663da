import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { RPC_CODES, type RpcError } from './jsonRpcFrames.ts';

/** The same refusal that a route gives, as JSON-RPC has it. What nobody has foreseen stays in the log. */
export function toRpcError(error: unknown): RpcError {
  if (!(error instanceof ServeError)) {
    return { code: RPC_CODES.internalError, message: 'Internal server error' };
  }
  const { status, code: errorKind, message, fields } = error;
  if (!(error instanceof AgentRequestError)) {
    return { code: codeOf(status), message, data: { ...fields, errorKind, httpStatus: status } };
  }
  // Clients know the agent's own codes, such as the one for a session that another process writes.
  const { rpcCode, data } = error;
  const given = isRecord(data) ? data : {};
  return { code: rpcCode, message, data: { ...given, errorKind, httpStatus: status } };
}

function codeOf(status: number): number {
  if (status === 404) return RESOURCE_NOT_FOUND;
  return status === 400 || status === 413 ? RPC_CODES.invalidParams : RPC_CODES.internalError;
}

const RESOURCE_NOT_FOUND = -32002;
