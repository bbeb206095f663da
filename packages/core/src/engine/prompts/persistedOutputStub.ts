/** Equal outputs are saved under different names. Without the names, their stand-ins are equal too. */
import {
  FULL_OUTPUT_DIGEST_LABEL,
  PERSISTED_OUTPUT_CLOSE,
  STUB_PREVIEW_MARKER,
  STUB_PRODUCER_PREFIXES,
  STUB_TRUNCATED_PART_MARKER,
} from '../toolOutput/stubTexts.ts';

/** The normal form of a stand-in for a saved output; any other text stays as it is. */
export function stripPersistenceEnvelope(text: string): string {
  if (!STUB_PRODUCER_PREFIXES.some(prefix => text.startsWith(prefix))) return text;
  const digest = extractAnchoredStubDigest(text);
  if (digest) return `<persisted-stub>sha256:${digest}`;
  for (const marker of [STUB_PREVIEW_MARKER, STUB_TRUNCATED_PART_MARKER]) {
    const start = text.indexOf(marker);
    if (start < 0) continue;
    const [payload = ''] = text.slice(start + marker.length).split(PERSISTED_OUTPUT_CLOSE, 1);
    return `<persisted-stub>payload:${payload}`;
  }
  return `<persisted-stub>raw:${text}`;
}

/** Only a line of its own counts: the output itself may quote the label. */
export function extractAnchoredStubDigest(text: string): string | undefined {
  return DIGEST_LINE.exec(text)?.[1];
}

const DIGEST_LINE = new RegExp(`(?:^|\\n)${FULL_OUTPUT_DIGEST_LABEL}([0-9a-f]{64})(?![^\\r\\n])`);
