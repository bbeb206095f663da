/** Which requests of the webhook come from the platform. */
import { createDecipheriv, createHash, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { WebhookConfig } from './feishuConfig.ts';

export type WebhookRequest =
  | { kind: 'event'; event: unknown }
  /** The platform tries the address, and wants the text back. */
  | { kind: 'challenge'; challenge: string }
  | { kind: 'refused'; reason: string };

export function readWebhookRequest(
  headers: IncomingHttpHeaders,
  body: Buffer,
  { encryptKey, verificationToken }: WebhookConfig,
  now = Date.now(),
): WebhookRequest {
  // With an encryptKey the body is only a wrapper, and token, type and time are read from the
  // decrypted text inside.
  const outer = parseJson(body.toString());
  const encrypted = readText(outer, 'encrypt');
  if (encryptKey && encrypted === undefined) return refuseWebhook('it is not encrypted');
  const event = encryptKey ? parseJson(decrypt(encrypted ?? '', encryptKey)) : outer;
  const header = readMember(event, 'header');
  // The token stands in the header of an event or, where there is none, at the top level, as may
  // be the case with a challenge.
  const token = readText(header, 'token') ?? readText(event, 'token') ?? '';
  if (verificationToken && !isSame(token, verificationToken)) return refuseWebhook('wrong token');
  const challenge = readText(event, 'challenge');
  if (readText(event, 'type') === 'url_verification' && challenge !== undefined) {
    return { kind: 'challenge', challenge };
  }
  const time = readHeader(headers, 'x-lark-request-timestamp');
  if (encryptKey) {
    const nonce = readHeader(headers, 'x-lark-request-nonce');
    // Of the very bytes that came: JSON can be written in many ways.
    const hash = createHash('sha256').update(time + nonce + encryptKey);
    const signature = readHeader(headers, 'x-lark-signature');
    // The hash runs over timestamp, nonce, key and body in just this order. Another order gives
    // another signature.
    if (!isSame(signature, hash.update(body).digest('hex')))
      return refuseWebhook('wrong signature');
  }
  // The header counts seconds, create_time milliseconds: 1700000000 becomes 1700000000000. A
  // missing header gives 0 and so leads to create_time.
  const sentAt = Number(time) * 1_000 || Number(readText(header, 'create_time'));
  // Written as a negation because a time that can't be read is NaN, for which each comparison is
  // false, and so it is refused. Times too far in the future are refused as well.
  if (!(Math.abs(now - sentAt) <= MAX_AGE_MS)) return refuseWebhook('too old');
  return { kind: 'event', event };
}

function refuseWebhook(reason: string): WebhookRequest {
  return { kind: 'refused', reason };
}

/** The empty text for what was encrypted with another key. */
function decrypt(text: string, key: string): string {
  const data = Buffer.from(text, 'base64');
  try {
    // AES-256 needs a key of 32 bytes, which SHA-256 makes from a key of whatever length. The
    // first 16 bytes of the data are the initialization vector, the rest is the encrypted text.
    const hash = createHash('sha256').update(key).digest();
    const decipher = createDecipheriv('aes-256-cbc', hash, data.subarray(0, 16));
    return Buffer.concat([decipher.update(data.subarray(16)), decipher.final()]).toString();
  } catch {
    return '';
  }
}

/** Takes the same time for all texts. */
function isSame(given: string, wanted: string): boolean {
  // timingSafeEqual throws for inputs of different length, while the hashes have 32 bytes each.
  const [a, b] = [given, wanted].map(text => createHash('sha256').update(text).digest());
  return a !== undefined && b !== undefined && timingSafeEqual(a, b);
}

function readHeader(headers: IncomingHttpHeaders, name: string): string {
  // Node gives header names in lower case, so the name has to be passed that way.
  const value = headers[name];
  return typeof value === 'string' ? value : '';
}

const MAX_AGE_MS = 5 * 60_000;
