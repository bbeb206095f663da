import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { fenceText } from '@tarn-code/core/utils/text/fencedText';

/**
 * Editors take every text for Markdown: the lines of a file or a program would run together there, and what
 * looks like a tag would vanish.
 */
export function keepLines<Given extends { sessionUpdate: string; _meta?: unknown }>(
  update: Given,
): Given {
  const { sessionUpdate, _meta } = update;
  const content = readMember(update, 'content');
  if (sessionUpdate === 'agent_message_chunk' && readText(_meta, 'source') === 'slash_command') {
    const text = readText(content, 'text') ?? '';
    // Its neighbours must not touch the fence.
    return hasLayout(text)
      ? { ...update, content: { type: 'text', text: `\n${fenceText(text)}\n` } }
      : update;
  }
  const isOfLines = LINE_TOOLS.has(readText(_meta, 'toolName') ?? '');
  if (sessionUpdate !== 'tool_call_update' || !isOfLines || !Array.isArray(content)) return update;
  const isResult = readMember(update, 'status') === 'completed';
  return { ...update, content: content.map(entry => fenceEntry(entry, isResult)) };
}

const LINE_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.SHELL,
  ToolNames.READ_FILE,
  ToolNames.GREP_SEARCH,
  ToolNames.GLOB,
  ToolNames.LIST_DIRECTORY,
  ToolNames.LSP,
]);

/** What went wrong is told in a sentence, unless a program tells it. */
function fenceEntry(entry: unknown, isResult: boolean): unknown {
  const text = readText(readMember(entry, 'content'), 'text');
  if (!isRecord(entry) || !text || !(isResult || MANY_LINES.test(text))) return entry;
  return { ...entry, content: { type: 'text', text: fenceText(text.replace(/\n$/, '')) } };
}

/** Some commands have the model answer, and that is Markdown. */
function hasLayout(text: string): boolean {
  return MANY_LINES.test(text) && !/^(?:#{1,6} |```|[-*>] |\d+\. )/m.test(text);
}

const MANY_LINES = /[^\n]\n[^\n]/;
