/**
 * A provider refuses the whole request for one file that it can't read, such as a protected PDF. In the
 * history that file would make every later request fail.
 */
import { getErrorStatus } from '../../utils/errors/errors.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { isMediaPart } from '../content/parts.ts';
import { getRateLimitErrorDetails, getRawErrorMessage } from '../retry/errorClassification.ts';

/** The history with a line of text in place of what was refused. Nothing when it was something else. */
export function replaceRefusedFiles(
  history: readonly Content[],
  refusal: unknown,
): Content[] | undefined {
  if (!REFUSED_STATUS.has(getErrorStatus(refusal) ?? 0)) return undefined;
  const reason =
    getRateLimitErrorDetails(refusal).providerMessage ?? getRawErrorMessage(refusal) ?? '';
  const kinds = FILE_KINDS.filter(({ name }) => name.test(reason)).map(({ type }) => type);
  if (kinds.length === 0) return undefined;
  const isRefused = (part: Part) =>
    isMediaPart(part) && kinds.some(type => type.test(readMediaType(part)));
  // What the provider has answered already was in order.
  const newest = history.findLastIndex(({ role }) => role === 'model') + 1;
  return (
    replaceParts(history, newest, isRefused, reason) ?? replaceParts(history, 0, isRefused, reason)
  );
}

const REFUSED_STATUS: ReadonlySet<number> = new Set([400, 415, 422]);

const FILE_KINDS = [
  { name: /\b(?:pdf|document)\b/i, type: /^application\/pdf/i },
  { name: /\bimage\b|image_url/i, type: /^image\//i },
  { name: /\baudio\b/i, type: /^audio\//i },
  { name: /\bvideo\b/i, type: /^video\//i },
  { name: /\b(?:file|media|mime)\b/i, type: /^/ },
];

function replaceParts(
  history: readonly Content[],
  start: number,
  isRefused: (part: Part) => boolean,
  reason: string,
): Content[] | undefined {
  let isChanged = false;
  const replace = (part: Part): Part => {
    const { functionResponse } = part;
    if (functionResponse?.parts) {
      return {
        ...part,
        functionResponse: { ...functionResponse, parts: functionResponse.parts.map(replace) },
      };
    }
    if (!isRefused(part)) return part;
    isChanged = true;
    return { text: describeRefusedFile(part, reason) };
  };
  const replaced = history.map((entry, index) =>
    index < start || !entry.parts ? entry : { ...entry, parts: entry.parts.map(replace) },
  );
  return isChanged ? replaced : undefined;
}

function describeRefusedFile(part: Part, reason: string): string {
  const name = (part.inlineData ?? part.fileData)?.displayName ?? readMediaType(part);
  return `[${name} is not shown: the provider refused it. It said: ${cutText(reason, MAX_REASON_CHARS)}]`;
}

const MAX_REASON_CHARS = 300;

function readMediaType({ inlineData, fileData }: Part): string {
  return (inlineData ?? fileData)?.mimeType ?? '';
}
