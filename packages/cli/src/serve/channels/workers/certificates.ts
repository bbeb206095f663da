/** Says in plain words why a certificate can't be that of a server. */
import { X509Certificate } from 'node:crypto';

export interface DerElement {
  tag: number;
  /** Of its content. */
  start: number;
  end: number;
}

/** Nothing for a certificate that serves. One without any restriction does. */
export function tlsServerPurposeDefect(certificate: X509Certificate): string | undefined {
  const usage = certificateExtension(certificate, KEY_USAGE);
  if (usage) {
    const bits = derElementAt(usage, 0);
    // The first byte counts the bits of the last one that mean nothing.
    const flags = bits && bits.start + 1 < bits.end ? (usage[bits.start + 1] ?? 0) : 0;
    if ((flags & SERVER_KEY_USAGES) === 0) {
      return 'its keyUsage permits none of digitalSignature, keyEncipherment, or keyAgreement';
    }
  }
  // Node.js has them under this name.
  const purposes: readonly string[] | undefined = certificate.keyUsage;
  return purposes && !purposes.includes(SERVER_AUTH)
    ? 'its extendedKeyUsage does not include serverAuth'
    : undefined;
}

/** Those that can't be read are left out. */
export function parseCertChain(content: Buffer): X509Certificate[] {
  const blocks = content.toString('utf8').match(PEM_BLOCK) ?? [content];
  return blocks.flatMap(block => {
    try {
      return [new X509Certificate(block)];
    } catch {
      return [];
    }
  });
}

export function derElementAt(der: Uint8Array, offset: number): DerElement | undefined {
  const [tag, first] = [der[offset], der[offset + 1]];
  if (tag === undefined || first === undefined) return undefined;
  const count = first < 0x80 ? 0 : first & 0x7f;
  if (first >= 0x80 && (count < 1 || count > 4)) return undefined;
  const start = offset + 2 + count;
  const length = der.slice(offset + 2, start).reduce((sum, byte) => sum * 256 + byte, 0);
  const end = start + (first < 0x80 ? first : length);
  return end <= der.length ? { tag, start, end } : undefined;
}

/** The value of an extension, by the bytes of its identifier. */
export function certificateExtension(
  { raw }: Pick<X509Certificate, 'raw'>,
  identifier: Uint8Array,
): Uint8Array | undefined {
  const certificate = derElementAt(raw, 0);
  const signed = certificate && derElementAt(raw, certificate.start);
  const field = signed && listElements(raw, signed).find(({ tag }) => tag === EXTENSIONS);
  const list = field && derElementAt(raw, field.start);
  if (list?.tag !== SEQUENCE) return undefined;
  for (const extension of listElements(raw, list)) {
    if (extension.tag !== SEQUENCE) return undefined;
    const [name, ...rest] = listElements(raw, extension);
    const value = rest.find(({ tag }) => tag !== BOOLEAN);
    if (!name || !value) return undefined;
    if (Buffer.compare(raw.subarray(name.start, name.end), identifier) === 0) {
      return raw.subarray(value.start, value.end);
    }
  }
  return undefined;
}

function listElements(der: Uint8Array, { start, end }: DerElement): DerElement[] {
  const found: DerElement[] = [];
  for (let offset = start; offset < end; ) {
    const element = derElementAt(der, offset);
    if (!element) break;
    found.push(element);
    offset = element.end;
  }
  return found;
}

const PEM_BLOCK = /-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g;
const SEQUENCE = 0x30;
const BOOLEAN = 0x01;
const EXTENSIONS = 0xa3;
/** 2.5.29.15 */
const KEY_USAGE = Uint8Array.of(0x55, 0x1d, 0x0f);
/** digitalSignature, keyEncipherment, keyAgreement */
const SERVER_KEY_USAGES = 0xa8;
const SERVER_AUTH = '1.3.6.1.5.5.7.3.1';
