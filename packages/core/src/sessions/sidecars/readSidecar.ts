import { readFile } from 'node:fs/promises';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { parseJson } from '../../utils/json/parseJson.ts';

/** The value in a small JSON file. Null when there is no file or no JSON in it; other read errors are the caller's. */
export async function readSidecar(path: string, signal?: AbortSignal): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path, { encoding: 'utf8', signal });
  } catch (error) {
    signal?.throwIfAborted();
    if (hasErrorCode(error, 'ENOENT')) return null;
    throw error;
  }
  return parseJson(text) ?? null;
}
