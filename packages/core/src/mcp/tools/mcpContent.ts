/** What a server's tool returns, in the forms that the model and the user read. */
import type { Part } from '../../engine/content/contentTypes.ts';
import { isRecord } from '../../utils/json/isRecord.ts';

/** Takes the answer of one call. Blocks of an unknown kind are left out. */
export function transformMcpContentToParts(parts: readonly Part[]): Part[] {
  const { name, response } = parts[0]?.functionResponse ?? {};
  const content = response?.['content'];
  if (!Array.isArray(content)) return [{ text: '[Error: Could not parse tool response]' }];
  return limitMedia(
    content.filter(isRecord).flatMap(block => mcpBlockToParts(block, name || 'unknown tool')),
  );
}

/** Pictures can't be cut like text. With some hundred of them, no further request would fit into the context. */
function limitMedia(parts: readonly Part[]): Part[] {
  let count = 0;
  const kept = parts.filter(({ inlineData }) => !inlineData || ++count <= MAX_MEDIA);
  const left = count - MAX_MEDIA;
  return left > 0 ? [...kept, { text: `[${left} more pictures or files are left out.]` }] : kept;
}

const MAX_MEDIA = 20;

/** A tool is named beside data, which say nothing of where they come from. */
export function mcpBlockToParts(block: Record<string, unknown>, tool?: string): Part[] {
  switch (block['type']) {
    case 'text':
      return [{ text: readBlockText(block, 'text') }];
    case 'image':
    case 'audio': {
      const mimeType = readBlockText(block, 'mimeType') || DEFAULT_MIME_TYPE;
      const data = { inlineData: { mimeType, data: readBlockText(block, 'data') } };
      return withNote(data, tool, `${block['type']} data`);
    }
    case 'resource':
      return isRecord(block['resource']) ? resourceToParts(block['resource'], tool) : [];
    case 'resource_link': {
      const title = readBlockText(block, 'title') || readBlockText(block, 'name');
      return [{ text: `Resource Link: ${title} at ${readBlockText(block, 'uri')}` }];
    }
    default:
      return [];
  }
}

function resourceToParts(resource: Record<string, unknown>, tool: string | undefined): Part[] {
  const text = readBlockText(resource, 'text');
  if (text) return [{ text }];
  const data = readBlockText(resource, 'blob');
  if (!data) return [];
  const mimeType = readBlockText(resource, 'mimeType') || DEFAULT_MIME_TYPE;
  return withNote({ inlineData: { mimeType, data } }, tool, 'embedded resource');
}

function withNote(
  part: Part & { inlineData: { mimeType: string } },
  tool: string | undefined,
  what: string,
): Part[] {
  if (tool === undefined) return [part];
  const { mimeType } = part.inlineData;
  const text = `[Tool '${tool}' provided the following ${what} with mime-type: ${mimeType}]`;
  return [{ text }, part];
}

export function getDisplayFromParts(parts: readonly Part[]): string {
  return parts
    .flatMap(({ text, inlineData }) => text ?? (inlineData ? `[${inlineData.mimeType}]` : []))
    .join('\n');
}

export function getDisplayFromPartsWithPersistedOutput(
  parts: readonly Part[],
  files: readonly string[] = [],
): string {
  const display = getDisplayFromParts(parts);
  if (files.length === 0) return display;
  return [display, 'Output too long and was saved to:', ...files.map(it => `- ${it}`)].join('\n');
}

/** Whether the server itself reports that the call went wrong. */
export function isMCPToolError(parts: readonly Part[]): boolean {
  const error = parts[0]?.functionResponse?.response['error'];
  const isError = isRecord(error) ? error['isError'] : undefined;
  return isError === true || isError === 'true';
}

function readBlockText(block: Record<string, unknown>, member: string): string {
  const value = block[member];
  return typeof value === 'string' ? value : '';
}

const DEFAULT_MIME_TYPE = 'application/octet-stream';
