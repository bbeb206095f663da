/** A resumed conversation shows files as they were read. Those that are still the same need no second look. */
import { readFile, stat } from 'node:fs/promises';
import type { Config } from '../../config/config.ts';
import { UNCHANGED_FILE } from '../../files/fileReadCache.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { restoreShownFiles } from '../../tools/shell/commandFiles.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import type { Content } from '../content/contentTypes.ts';
import { listToolParts } from '../content/parts.ts';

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
  for (const { command, directory, output } of findCommands(history).slice(-MAX_FILES)) {
    const folder = resolvePath(config.getTargetDir(), directory);
    await restoreShownFiles(config, command, folder, output);
  }
}

function findCommands(history: readonly Content[]) {
  const commands = new Map<string, { command: string; directory: string }>();
  return listToolParts(history).flatMap(({ functionCall, functionResponse }) => {
    const { command, directory = '.' } = functionCall?.args ?? {};
    if (functionCall?.id && functionCall.name === ToolNames.SHELL) {
      if (typeof command === 'string' && typeof directory === 'string')
        commands.set(functionCall.id, { command, directory });
    }
    const call = commands.get(functionResponse?.id ?? '');
    const output = functionResponse?.response['output'];
    return call && typeof output === 'string' ? [{ ...call, output }] : [];
  });
}

/** By path, those read or changed last at the end. */
function findShownTexts(folder: string, history: readonly Content[]): Map<string, string> {
  const calls = new Map<string, FileCall>();
  const texts = new Map<string, string>();
  for (const { functionCall, functionResponse } of listToolParts(history)) {
    const { file_path: given, ...args } = functionCall?.args ?? {};
    if (functionCall?.id && functionCall.name && typeof given === 'string') {
      const { id, name } = functionCall;
      calls.set(id, { name, path: resolvePath(folder, given), args });
    }
    const call = functionResponse?.id ? calls.get(functionResponse.id) : undefined;
    const output = functionResponse?.response['output'];
    if (!call || typeof output !== 'string') continue;
    const text = findTextBehind(call, output, texts.get(call.path));
    if (text === undefined) continue;
    texts.delete(call.path);
    texts.set(call.path, text);
  }
  return texts;
}

interface FileCall {
  name: string;
  path: string;
  args: Record<string, unknown>;
}

/** What the model knows of the file after the call. It may be wrong: only the file itself can tell. */
function findTextBehind(
  { name, args }: FileCall,
  output: string,
  before: string | undefined,
): string | undefined {
  const { content, old_string: oldString, new_string: newString } = args;
  // A part of a file that was read as a whole before, or the remark that it is still the same.
  const isSecondLook = Object.keys(args).length > 0 || output === UNCHANGED_FILE;
  if (name === ToolNames.READ_FILE) return isSecondLook ? before : output;
  if (name === ToolNames.WRITE_FILE && typeof content === 'string') return content;
  if (name !== ToolNames.EDIT || typeof newString !== 'string') return undefined;
  if (!oldString) return newString;
  return typeof oldString === 'string' ? before?.replaceAll(oldString, () => newString) : undefined;
}

const MAX_FILES = 50;
