import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export type JsonRpcId = string | number;

/** A message with a method is a request when it has an id, else a notification. */
export interface JsonRpcMessage {
  jsonrpc: string;
  id?: JsonRpcId;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string; data?: unknown };
}

export type JsonRpcRequest = JsonRpcMessage & { id: JsonRpcId; method: string };

export function isRequest(message: JsonRpcMessage): message is JsonRpcRequest {
  return message.method !== undefined && message.id !== undefined;
}

export function isResponse(message: JsonRpcMessage): message is JsonRpcMessage & { id: JsonRpcId } {
  return message.method === undefined;
}

/** Lists of messages are none. */
export function isJsonRpcMessage(value: unknown): value is JsonRpcMessage {
  if (!isRecord(value) || value['jsonrpc'] !== '2.0') return false;
  const hasId = Object.hasOwn(value, 'id');
  if (hasId && !isJsonRpcId(value['id'])) return false;
  if (Object.hasOwn(value, 'method')) {
    return isTextWithin(value['method'], MAX_JSON_RPC_METHOD_BYTES);
  }
  const hasError = Object.hasOwn(value, 'error');
  if (!hasId || hasError === Object.hasOwn(value, 'result')) return false;
  return !hasError || isErrorObject(value['error']);
}

/**
 * Whether walking through a message needs neither a deep stack nor unbounded work. The walk stops as
 * soon as it is clear that it doesn't.
 */
export function hasBoundedJsonStructure(message: unknown): boolean {
  // Two lists instead of one with pairs: this runs for every update of every session.
  const values = [message];
  const depths = [1];
  let nodes = 0;
  while (values.length > 0) {
    const value = values.pop();
    const depth = depths.pop() ?? 0;
    nodes++;
    if (typeof value !== 'object' || value === null) continue;
    const children: unknown[] = Array.isArray(value) ? value : Object.values(value);
    if (children.length === 0) continue;
    if (Array.isArray(value) && children.length > MAX_JSON_ARRAY_LENGTH) return false;
    if (depth >= MAX_JSON_DEPTH) return false;
    if (nodes + values.length + children.length > MAX_JSON_NODES) return false;
    for (const child of children) {
      values.push(child);
      depths.push(depth + 1);
    }
  }
  return true;
}

function isJsonRpcId(value: unknown): value is JsonRpcId {
  return typeof value === 'string' || typeof value === 'number';
}

function isErrorObject(value: unknown): boolean {
  return (
    isRecord(value) &&
    Number.isFinite(value['code']) &&
    isTextWithin(value['message'], MAX_JSON_RPC_ERROR_MESSAGE_BYTES)
  );
}

function isTextWithin(value: unknown, maxBytes: number): boolean {
  if (typeof value !== 'string') return false;
  // A character takes three bytes at most.
  return value.length * 3 <= maxBytes || Buffer.byteLength(value) <= maxBytes;
}

const MAX_JSON_RPC_METHOD_BYTES = 256;
const MAX_JSON_RPC_ERROR_MESSAGE_BYTES = 1024 * 1024;
const MAX_JSON_NODES = 1_000_000;
const MAX_JSON_DEPTH = 128;
const MAX_JSON_ARRAY_LENGTH = 200_000;
