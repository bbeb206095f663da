import { readMember, readText } from '@tarn-code/core/utils/json/members';

/** The request has not left this machine, so it can be sent again without being there twice. */
export function hasNeverConnected(error: unknown): boolean {
  for (let each = error, depth = 0; each !== undefined && depth < 5; depth++) {
    if (CONNECT_CODES.has(readText(each, 'code') ?? '')) return true;
    each = readMember(each, 'cause');
  }
  return false;
}

const CONNECT_CODES: ReadonlySet<string> = new Set([
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
]);
