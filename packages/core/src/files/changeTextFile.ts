import { hasErrorCode } from '../utils/errors/errors.ts';
import { readRegularFile } from '../utils/files/regularFile.ts';
import { decodeBufferWithEncodingInfoAsync } from './content/encodingDetection.ts';
import { canBytesBeRewritten } from './content/roundTrip.ts';
import { type PutIntoFileOptions, prepareTextForFile, putIntoFile } from './fileSystemService.ts';

/**
 * Changes a text that people have written, such as the rules of a project, and keeps its character set.
 * One that isn't there counts as empty. Gives the number of bytes.
 */
export async function changeTextFile(
  filePath: string,
  change: (text: string) => string,
  options: Omit<PutIntoFileOptions, 'encoding'> = {},
): Promise<number> {
  const bytes = readBytes(filePath);
  const { content, encoding, bom } = await decodeBufferWithEncodingInfoAsync(bytes);
  if (!(await canBytesBeRewritten(bytes))) {
    throw new Error(
      `${filePath} has bytes that are no text in its encoding, ${encoding}, and writing it would destroy them. It was not changed.`,
    );
  }
  const prepared = await prepareTextForFile(filePath, change(content), { encoding, bom });
  await putIntoFile(filePath, prepared.data, {
    ...options,
    ...(prepared.encoding && { encoding: prepared.encoding }),
  });
  return Buffer.byteLength(prepared.data);
}

function readBytes(filePath: string): Buffer {
  try {
    return readRegularFile(filePath);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return Buffer.alloc(0);
    throw error;
  }
}
