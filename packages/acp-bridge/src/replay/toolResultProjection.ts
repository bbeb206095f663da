import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { projectJsonStringToByteBudget } from '@tarn-code/core/utils/json/jsonByteBudget';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

/**
 * Results of tools can be very large, and each client of a session gets them, live and in every replay.
 * So the middle of a long text is left out. The update is given back as it is when nothing is cut.
 */
export function projectAcpToolResultUpdate<Update>(update: Update): Update {
  if (!isRecord(update) || update['sessionUpdate'] !== 'tool_call_update') return update;
  if (isA2uiToolMeta(a2uiMeta(update['_meta']))) return update;
  const { content, rawOutput } = update;
  const blocks = canonicalTextBlocks(content);
  const [only] = blocks ?? [];
  // Mostly both are the same text. It is cut once, so that they stay the same.
  if (blocks?.length === 1 && only && rawOutput === only.content.text) {
    const text = projectRawOutput(only.content.text);
    return text === rawOutput
      ? update
      : { ...update, content: [toTextBlock(text)], rawOutput: text };
  }
  const projected = blocks && projectContent(blocks);
  const raw = typeof rawOutput === 'string' ? projectRawOutput(rawOutput) : rawOutput;
  if (projected === blocks && raw === rawOutput) return update;
  return {
    ...update,
    ...(projected !== blocks && { content: projected }),
    ...(raw !== rawOutput && { rawOutput: raw }),
  };
}

interface TextBlock {
  type: 'content';
  content: { type: 'text'; text: string };
}

/** Only plain texts are cut; a list with anything else in it stays whole. */
export function canonicalTextBlocks(content: unknown): readonly TextBlock[] | undefined {
  return Array.isArray(content) && content.every(isTextBlock) ? content : undefined;
}

function isTextBlock(block: unknown): block is TextBlock {
  const inner = readMember(block, 'content');
  return (
    hasOnly(block, 'type', 'content') &&
    readText(block, 'type') === 'content' &&
    hasOnly(inner, 'type', 'text') &&
    readText(inner, 'type') === 'text' &&
    readText(inner, 'text') !== undefined
  );
}

function hasOnly(value: unknown, ...names: string[]): boolean {
  return (
    isRecord(value) &&
    Object.keys(value).length === names.length &&
    names.every(name => Object.hasOwn(value, name))
  );
}

/** All texts together get the budget of one: the first ones take what they need. */
function projectContent(blocks: readonly TextBlock[]): readonly TextBlock[] {
  let left = ACP_TOOL_RESULT_TEXT_JSON_BYTE_BUDGET;
  let isCut = false;
  const projected = blocks.map(block => {
    const text = projectJsonStringToByteBudget(
      block.content.text,
      Math.max(left, MIN_BLOCK_BYTES),
      ACP_TOOL_RESULT_TEXT_TRUNCATION_MARKER,
    );
    left -= Buffer.byteLength(JSON.stringify(text));
    if (text === block.content.text) return block;
    isCut = true;
    return toTextBlock(text);
  });
  return isCut ? projected : blocks;
}

export function projectRawOutput(text: string): string {
  return projectJsonStringToByteBudget(
    text,
    ACP_TOOL_RESULT_TEXT_JSON_BYTE_BUDGET,
    ACP_TOOL_RESULT_TEXT_TRUNCATION_MARKER,
  );
}

function toTextBlock(text: string): TextBlock {
  return { type: 'content', content: { type: 'text', text } };
}

export function a2uiMeta(meta: unknown): { toolName?: string; serverId?: string } | undefined {
  const [toolName, serverId] = [readText(meta, 'toolName'), readText(meta, 'serverId')];
  if (toolName === undefined && serverId === undefined) return undefined;
  return {
    ...(toolName !== undefined && { toolName }),
    ...(serverId !== undefined && { serverId }),
  };
}

/** Tools that draw a page by commands in JSON, of which a part is worth nothing. */
export function isA2uiToolMeta(meta: ReturnType<typeof a2uiMeta>): boolean {
  return Object.values(meta ?? {}).some(name => name.toLowerCase().includes('a2ui'));
}

export const ACP_TOOL_RESULT_TEXT_JSON_BYTE_BUDGET = 64 * 1024;
export const ACP_TOOL_RESULT_TEXT_TRUNCATION_MARKER = '\n\n[… the middle was left out …]\n\n';
const MIN_BLOCK_BYTES = 1024;
