/** A resumed conversation shows files as they were read. Those that are still the same need no second look. */
import { readFile, stat } from 'node:fs/promises';
import type { Config } from '../../config/config.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import type { Content } from '../content/contentTypes.ts';

export async function restoreReads(
  config: Pick<Config, 'getTargetDir' | 'getFileReadCache' | 'getFileReadCacheDisabled'>,
  history: readonly Content[],
): Promise<void> {
  if (config.getFileReadCacheDisabled()) return;
  const newest = [...findShownTexts(config.getTargetDir(), history)].slice(-MAX_FILES);
  await Promise.all(
    newest.map(async ([path, shown]) => {
      const status = await stat(path, { bigint: true }).catch(() => undefined);
      // A character takes at most three bytes for each unit of its length.
      if (!status?.isFile() || status.size > shown.length * 3) return;
      const text = await readFile(path, 'utf8').catch(() => undefined);
      if (text !== shown) return;
      config.getFileReadCache().recordRead(path, status, { full: true, cacheable: false });
    }),
  );
}

/** By path, those read last at the end. */
function findShownTexts(folder: string, history: readonly Content[]): Map<string, string> {
  const paths = new Map<string, string>();
  const texts = new Map<string, string>();
  for (const { functionCall, functionResponse } of history.flatMap(({ parts = [] }) => parts)) {
    const given = functionCall?.args?.['file_path'];
    if (
      functionCall?.name === ToolNames.READ_FILE &&
      functionCall.id &&
      typeof given === 'string'
    ) {
      paths.set(functionCall.id, resolvePath(folder, given));
    }
    const path = functionResponse?.id && paths.get(functionResponse.id);
    const output = functionResponse?.response['output'];
    if (!path || typeof output !== 'string') continue;
    texts.delete(path);
    texts.set(path, output);
  }
  return texts;
}

const MAX_FILES = 50;
