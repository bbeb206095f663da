/*
 * Runs stripPersistenceEnvelope over a table of texts. The last column holds what must follow the
 * `<persisted-stub>` tag; undefined there means that the text has to come back unchanged.
 */
import { expect, test } from 'vitest';
import {
  FULL_OUTPUT_DIGEST_LABEL,
  OUTPUT_TOO_LARGE_PREFIX,
  PERSISTED_OUTPUT_OPEN,
  STUB_PREVIEW_MARKER,
  STUB_TRUNCATED_PART_MARKER,
  TOOL_OUTPUT_TRUNCATED_PREFIX,
} from '../toolOutput/stubTexts.ts';
import { stripPersistenceEnvelope } from './persistedOutputStub.ts';

/**
 * Sixteen digits four times make the 64 lower-case hex digits that the digest pattern demands. The
 * rows with one digit more, or with upper case, therefore must not match.
 */
const digest = '0123456789abcdef'.repeat(4);
const line = (text: string) => FULL_OUTPUT_DIGEST_LABEL + text;

const saved = `${PERSISTED_OUTPUT_OPEN}\n${OUTPUT_TOO_LARGE_PREFIX}1 KB). Full output saved to: /a\n`;

test.each([
  ['an ordinary text', `x\n${line(digest)}`, undefined],
  ['a digest', `${saved}${line(digest)}\r\nx`, `sha256:${digest}`],
  ['a digest at the end', `${OUTPUT_TOO_LARGE_PREFIX}1 KB).\n${line(digest)}`, `sha256:${digest}`],
  [
    'wrong digests before the right one',
    `${saved} x ${line('f'.repeat(64))}\n${line(`${digest}0`)}\n${line(digest)}`,
    `sha256:${digest}`,
  ],
  [
    'upper-case digits',
    `${saved}${line(digest.toUpperCase())}\n${STUB_PREVIEW_MARKER}x</persisted-output>y`,
    'payload:x',
  ],
  [
    'a shortened text',
    `${TOOL_OUTPUT_TRUNCATED_PREFIX} /a\n${STUB_TRUNCATED_PART_MARKER}x`,
    'payload:x',
  ],
  ['neither', `${saved}x`, `raw:${saved}x`],
])('%s', (_, text, form) => {
  expect(stripPersistenceEnvelope(text)).toBe(form ? `<persisted-stub>${form}` : text);
});
