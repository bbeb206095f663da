/** What clients ask to be written, and the bytes that it becomes in a certain file. */
import { isContentHash, MAX_WRITE_BYTES } from '@tarn-code/acp-bridge/files/contentHash';
import { canBytesBeRewritten } from '@tarn-code/core/files/content/roundTrip';
import type { TextFileMeta } from '@tarn-code/core/files/content/textEncoding';
import { prepareTextForFile } from '@tarn-code/core/files/fileSystemService';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';
import { assertHash } from './atomicPublish.ts';
import { FsError } from './fsError.ts';
import { createTooLargeError, readTextSnapshot, type TextSnapshot } from './textReads.ts';

export type WriteTextAtomicOptions = { lineEnding?: 'lf' | 'crlf' } & (
  | { mode: 'create' }
  /** Who replaces a file must have read it. */
  | { mode: 'replace'; expectedHash: string }
);

export function validateWriteTextAtomicOptions(given: unknown): WriteTextAtomicOptions {
  const [mode, expectedHash, lineEnding] = ['mode', 'expectedHash', 'lineEnding'].map(name =>
    readMember(given, name),
  );
  if (mode !== 'create' && mode !== 'replace') {
    throw refuseWrite('mode must be either "create" or "replace"');
  }
  const hash = readExpectedHash(expectedHash);
  if (lineEnding !== undefined && lineEnding !== 'lf' && lineEnding !== 'crlf') {
    throw refuseWrite('lineEnding must be "lf" or "crlf"');
  }
  const form: { lineEnding?: 'lf' | 'crlf' } = lineEnding ? { lineEnding } : {};
  if (mode === 'create') return { mode, ...form };
  if (hash === undefined) throw refuseWrite('expectedHash is required when mode is "replace"');
  return { mode, expectedHash: hash, ...form };
}

export function readExpectedHash(given: unknown): string | undefined {
  if (given === undefined || isContentHash(given)) return given;
  throw refuseWrite('expectedHash must match sha256:<64 lowercase hex chars>');
}

export interface TextEdit {
  oldText: string;
  newText: string;
  expectedHash?: string | undefined;
}

/** `target` is where the file is reached at the moment, `path` what people call it. */
export interface EditedFile {
  target: string;
  path: string;
}

/** The whole new text in the form of the old one: its character set, mark and line ends. */
export async function encodeReplacement(
  { target, path }: EditedFile,
  content: string,
  { expectedHash, lineEnding }: { expectedHash: string; lineEnding?: 'lf' | 'crlf' },
): Promise<Uint8Array> {
  const before = await readTextSnapshot(target, path);
  assertHash(expectedHash, before.hash);
  await assertRewritable(before, path);
  const text = lineEnding === 'lf' ? content.replaceAll('\r\n', '\n') : content;
  return encodeText(target, text, { ...before, ...(lineEnding && { lineEnding }) });
}

/** The text with one place changed, and the hash of what it was made from. */
export async function encodeEdit(
  { target, path }: EditedFile,
  { oldText, newText, expectedHash }: TextEdit,
): Promise<{ bytes: Uint8Array; hash: string }> {
  const before = await readTextSnapshot(target, path);
  const { hash, lineEnding } = before;
  if (expectedHash !== undefined) assertHash(expectedHash, hash);
  await assertRewritable(before, path);
  // Pages in a browser know no other line ends than LF.
  const toLines = (text: string) => (lineEnding === 'crlf' ? text.replaceAll('\r\n', '\n') : text);
  const [text, wanted] = [toLines(before.content), toLines(oldText)];
  const at = text.indexOf(wanted);
  if (at < 0) {
    throw new FsError('hash_mismatch', `oldText is not in the file: ${path}`, {
      hint: 're-read the file and repeat the edit on its current text',
    });
  }
  if (text.includes(wanted, at + 1)) {
    throw refuseWrite(`oldText is in the file several times: ${path}`, 'add lines around it');
  }
  const edited = text.slice(0, at) + toLines(newText) + text.slice(at + wanted.length);
  return { bytes: await encodeText(target, edited, before), hash };
}

export async function encodeText(
  target: string,
  text: string,
  { encoding, bom, lineEnding }: TextFileMeta = {},
): Promise<Uint8Array> {
  const meta = {
    ...(encoding !== undefined && { encoding }),
    ...(bom !== undefined && { bom }),
    ...(lineEnding !== undefined && { lineEnding }),
  };
  // The mark is written anyway.
  const content = bom ? text.replace(/^\ufeff/, '') : text;
  const { data } = await prepareTextForFile(target, content, meta).catch(error => {
    // What the system refuses has a code. Without one, the text doesn't fit the character set.
    throw readMember(error, 'code') === undefined ? refuseWrite(getErrorMessage(error)) : error;
  });
  const bytes = typeof data === 'string' ? Buffer.from(data) : data;
  if (bytes.length > MAX_WRITE_BYTES) throw createTooLargeError('the text', MAX_WRITE_BYTES);
  return bytes;
}

async function assertRewritable({ bytes }: TextSnapshot, path: string): Promise<void> {
  if (await canBytesBeRewritten(bytes)) return;
  throw refuseWrite(
    `the file has bytes that are no text in its encoding: ${path}`,
    'change it with a program that keeps bytes as they are',
  );
}

function refuseWrite(message: string, hint?: string): FsError {
  return new FsError('parse_error', message, { hint });
}
