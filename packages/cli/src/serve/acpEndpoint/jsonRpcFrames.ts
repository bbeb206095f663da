import {
  hasBoundedJsonStructure,
  isJsonRpcMessage,
  type JsonRpcId,
  type JsonRpcMessage,
} from '@tarn-code/acp-bridge/transport/jsonRpcShape';

export const RPC_CODES = {
  invalidRequest: -32600,
  methodNotFound: -32601,
  invalidParams: -32602,
  internalError: -32603,
} as const;

export interface RpcError {
  code: number;
  message: string;
  data?: unknown;
}

export type Inbound = { ok: true; message: JsonRpcMessage } | { ok: false; error: object };

/** A message with both a result and an error is no answer. Its sender learns that it wasn't taken. */
export function parseInbound(raw: unknown): Inbound {
  if (Array.isArray(raw)) return refuseFrame('JSON-RPC batch not supported');
  return isJsonRpcMessage(raw) && hasBoundedJsonStructure(raw)
    ? { ok: true, message: raw }
    : refuseFrame('Malformed JSON-RPC message');
}

function refuseFrame(message: string): Inbound {
  return { ok: false, error: errorFrame(null, { code: RPC_CODES.invalidRequest, message }) };
}

export function resultFrame(id: JsonRpcId, result: unknown): object {
  return { jsonrpc: '2.0', id, result: result ?? {} };
}

export function errorFrame(id: JsonRpcId | null, error: RpcError): object {
  return { jsonrpc: '2.0', id, error };
}

export function requestFrame(id: JsonRpcId, method: string, params: object): object {
  return { jsonrpc: '2.0', id, method, params };
}

export function notificationFrame(method: string, params: object): object {
  return { jsonrpc: '2.0', method, params };
}
