/** How the contents of a server's resource reach the model. */
import type { ReadResourceResult } from '@modelcontextprotocol/client';
import type { Part } from '../../engine/content/contentTypes.ts';
import { formatMemoryUsage } from '../../utils/text/formatters.ts';

type ResourceContents = ReadResourceResult['contents'][number];

/** Of one blob, written as text. */
export const MAX_MCP_RESOURCE_BLOB_CHARS = 2_000_000;

/** `takeBlob` says whether there is still room for so many characters. */
export function formatMcpResourceContents(
  uri: string,
  contents: readonly ResourceContents[],
  takeBlob: (chars: number) => boolean,
): Part[] {
  if (contents.length === 0) return [{ text: emptyMcpResourceText(uri) }];
  return contents.map(content => {
    if ('text' in content) return { text: content.text || emptyMcpResourceText(content.uri) };
    const { blob, mimeType = '' } = content;
    const canBeSeen = READABLE_MEDIA.test(mimeType);
    if (!canBeSeen || blob.length > MAX_MCP_RESOURCE_BLOB_CHARS || !takeBlob(blob.length)) {
      return { text: summarizeMcpResource(content) };
    }
    return { inlineData: { mimeType, data: blob } };
  });
}

/** For data that the model could not read anyway, or of which there is too much. */
export function summarizeMcpResource(content: ResourceContents): string {
  const { uri, mimeType = 'application/octet-stream' } = content;
  const bytes = 'blob' in content ? Math.floor((content.blob.length * 3) / 4) : content.text.length;
  return `[Resource ${uri}: ${mimeType}, ${formatMemoryUsage(bytes)}. The data is not shown.]`;
}

export function emptyMcpResourceText(uri: string): string {
  return `[Resource ${uri} is empty.]`;
}

const READABLE_MEDIA = /^(?:image|audio|video)\/|^application\/pdf$/;
