import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import {
  decodeBufferWithEncodingInfoAsync,
  isUtf8CompatibleEncoding,
} from './encodingDetection.ts';
import { prepareTextFileContentAsync } from './textEncoding.ts';

/** Whether the text alone shows that no byte of its file was lost: UTF-8 marks each that would be. */
export function isExactText(content: string, encoding: string): boolean {
  return isUtf8CompatibleEncoding(encoding) && !content.includes('\ufffd');
}

/**
 * Whether a file's bytes survive being read as text and written again. Where they don't, changing
 * one line would destroy others.
 */
export async function canBeRewritten(filePath: string): Promise<boolean> {
  return canBytesBeRewritten(await readFile(filePath));
}

export async function canBytesBeRewritten(bytes: Buffer): Promise<boolean> {
  if (isUtf8(bytes)) return true;
  const { content, encoding, bom } = await decodeBufferWithEncodingInfoAsync(bytes);
  try {
    const { data } = await prepareTextFileContentAsync('', content, { encoding, bom });
    return bytes.equals(typeof data === 'string' ? Buffer.from(data) : data);
  } catch {
    return false;
  }
}
