import { hasErrorCode } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { parseJson } from '../../utils/json/parseJson.ts';

/** The value in a small JSON file. Null when there is no file or no JSON in it; other read errors are the caller's. */
export async function readSidecar(path: string, signal?: AbortSignal): Promise<unknown> {
  signal?.throwIfAborted();
  let text: string;
  try {
    text = readRegularText(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return null;
    throw error;
  }
  return parseJson(text) ?? null;
}
