/** Says in plain words why a certificate can't be that of a server. */
import { X509Certificate } from 'node:crypto';

export interface DerElement {
  tag: number;
  /** Of its content. */
  start: number;
  end: number;
}

/** What a chain says against itself: that of the server first, then those who have signed the one before. */
export function describeChainDefect(chain: readonly X509Certificate[]): string | undefined {
  const [server, ...issuers] = chain;
  const defect = server && tlsServerPurposeDefect(server);
  if (defect) return defect;
  for (const [below, issuer] of issuers.entries()) {
    const name = issuer.subject.replaceAll('\n', ', ');
    if (cannotIssueCertificates(issuer)) return `${name} may not sign certificates`;
    const limit = pathLengthConstraint(issuer);
    if (limit !== undefined && below > limit) {
      return `${name} allows at most ${limit} authorities below it, and there are ${below}`;
    }
  }
  return undefined;
}

/** Nothing for a certificate that serves. One without any restriction does. */
export function tlsServerPurposeDefect(certificate: X509Certificate): string | undefined {
  const usages = readKeyUsages(certificate);
  if (usages !== undefined && (usages & SERVER_KEY_USAGES) === 0) {
    return 'its keyUsage permits none of digitalSignature, keyEncipherment, or keyAgreement';
  }
  // Node.js has them under this name.
  const purposes: readonly string[] | undefined = certificate.keyUsage;
  return purposes && !purposes.includes(SERVER_AUTH)
    ? 'its extendedKeyUsage does not include serverAuth'
    : undefined;
}

export function cannotIssueCertificates(certificate: X509Certificate): boolean {
  const usages = readKeyUsages(certificate);
  if (usages !== undefined && (usages & KEY_CERT_SIGN) === 0) return true;
  if (certificateExtension(certificate, BASIC_CONSTRAINTS)) return !certificate.ca;
  // The first version knew no restrictions.
  return usages === undefined && !isOfFirstVersion(certificate);
}

/** How many authorities may stand between this one and the server. Nothing where it doesn't say so. */
export function pathLengthConstraint(certificate: X509Certificate): number | undefined {
  const value = certificateExtension(certificate, BASIC_CONSTRAINTS);
  const list = value && derElementAt(value, 0);
  if (!value || list?.tag !== SEQUENCE) return undefined;
  const limit = listElements(value, list).find(({ tag }) => tag !== BOOLEAN);
  if (limit?.tag !== INTEGER) return undefined;
  return value.subarray(limit.start, limit.end).reduce((sum, byte) => sum * 256 + byte, 0);
}

/** The first eight bits. Nothing for a certificate that may be used for anything. */
function readKeyUsages(certificate: X509Certificate): number | undefined {
  const usage = certificateExtension(certificate, KEY_USAGE);
  if (!usage) return undefined;
  const bits = derElementAt(usage, 0);
  // The first byte counts the bits of the last one that mean nothing.
  return bits && bits.start + 1 < bits.end ? (usage[bits.start + 1] ?? 0) : 0;
}

function isOfFirstVersion({ raw }: X509Certificate): boolean {
  const certificate = derElementAt(raw, 0);
  const signed = certificate && derElementAt(raw, certificate.start);
  return signed !== undefined && derElementAt(raw, signed.start)?.tag !== VERSION;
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
const INTEGER = 0x02;
const VERSION = 0xa0;
const EXTENSIONS = 0xa3;
/** 2.5.29.15 */
const KEY_USAGE = Uint8Array.of(0x55, 0x1d, 0x0f);
/** 2.5.29.19 */
const BASIC_CONSTRAINTS = Uint8Array.of(0x55, 0x1d, 0x13);
const KEY_CERT_SIGN = 0x04;
/** digitalSignature, keyEncipherment, keyAgreement */
const SERVER_KEY_USAGES = 0xa8;
const SERVER_AUTH = '1.3.6.1.5.5.7.3.1';
