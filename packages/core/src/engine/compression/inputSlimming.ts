/** Makes a history shorter for the model that condenses it: what tools returned is mostly bulk. */
import type { InputModalities } from '../../models/modelModalities.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { approxBase64Bytes } from '../content/inlineMedia.ts';
import { supportsMimeType } from '../content/mediaSupport.ts';
import { getFunctionResponseParts } from '../content/parts.ts';

export interface SlimmingOptions {
  /** Characters that stay of a tool's output: half of them from its beginning, half from its end. */
  maxOutputChars: number;
  /** Characters that stay of the arguments of a call. */
  maxArgumentChars: number;
  /**
   * What one image or document counts for, whatever its real size; `estimatePartChars` turns it
   * into characters.
   */
  imageTokens: number;
}

/**
 * One object for each run of `slimCompactionInput`, which the helpers count up in place.
 */
export interface SlimStats {
  imagesStripped: number;
  documentsStripped: number;
  /**
   * Arguments count once per call, a response once for each field that was cut.
   */
  textPartsTruncated: number;
}

/** Media that the model takes stay. What needs no change is returned as it is, not copied. */
export function slimCompactionInput(
  history: readonly Content[],
  modalities: InputModalities,
  options: SlimmingOptions,
): { slimmedHistory: readonly Content[]; stats: SlimStats } {
  const stats = { imagesStripped: 0, documentsStripped: 0, textPartsTruncated: 0 };
  const slimmed = history.map(content => {
    const parts = content.parts?.map(part => slimPart(part, modalities, options, stats));
    // Parts are compared by identity, so a helper must hand back the same object for a part that
    // it leaves alone, or the entry counts as changed.
    const isChanged = parts?.some((part, index) => part !== content.parts?.[index]);
    return isChanged ? { ...content, parts } : content;
  });
  const isChanged = slimmed.some((content, index) => content !== history[index]);
  return { slimmedHistory: isChanged ? slimmed : history, stats };
}

/** How much room a part takes, in characters. */
export function estimatePartChars(part: Part, imageTokens: number): number {
  if (part.inlineData || part.fileData) return imageTokens * CHARS_PER_TOKEN;
  if (part.text !== undefined) return part.text.length;
  if (!part.functionResponse) return JSON.stringify(part).length;
  const { output, error } = part.functionResponse.response;
  const text = [output, error].find(it => typeof it === 'string') ?? '';
  const nested = getFunctionResponseParts(part) ?? [];
  // An output of 100 characters with one picture at 100 tokens makes 100 + 64 + 400 = 564.
  return nested.reduce(
    (sum, it) => sum + estimatePartChars(it, imageTokens),
    text.length + RESPONSE_FRAME_CHARS,
  );
}

const CHARS_PER_TOKEN = 4;
const RESPONSE_FRAME_CHARS = 64;

function slimPart(
  part: Part,
  modalities: InputModalities,
  options: SlimmingOptions,
  stats: SlimStats,
): Part {
  if (part.inlineData || part.fileData) return slimMedia(part, modalities, stats);
  const size = estimatePartChars(part, options.imageTokens);
  if (part.functionCall && size > options.maxArgumentChars) {
    // The size above covers the whole part with name and id, so the arguments are measured again
    // by themselves.
    const text = JSON.stringify(part.functionCall.args ?? {});
    if (text.length <= options.maxArgumentChars) return part;
    stats.textPartsTruncated++;
    // JSON that was cut can't be parsed any more, so it goes as a string under one key, and `args`
    // stays an object.
    const args = { truncated: `${cutText(text, options.maxArgumentChars)}…` };
    return { ...part, functionCall: { ...part.functionCall, args } };
  }
  // The size includes the frame and nested media, so a response over the limit need not hold a
  // long text: `shorten` measures each field again.
  if (!part.functionResponse || size <= options.maxOutputChars) return part;
  return slimResponse(part, modalities, options, stats);
}

function slimResponse(
  part: Part,
  modalities: InputModalities,
  options: SlimmingOptions,
  stats: SlimStats,
): Part {
  const { functionResponse } = part;
  if (!functionResponse) return part;
  const shorten = ([key, value]: [string, unknown]) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    // `JSON.stringify` gives undefined for an undefined value, which then stays as it is.
    if (!text || text.length <= options.maxOutputChars) return [key, value];
    stats.textPartsTruncated++;
    return [key, keepBothEnds(text, options.maxOutputChars)];
  };
  const response = Object.fromEntries(Object.entries(functionResponse.response).map(shorten));
  // Nested parts go through the same steps as outer ones and count into the same `stats`.
  const parts = functionResponse.parts?.map(it => slimPart(it, modalities, options, stats));
  return { ...part, functionResponse: { ...functionResponse, response, ...(parts && { parts }) } };
}

/** Of a text that was cut before, the figure still tells how much is missing of the whole. */
export function keepBothEnds(text: string, maxChars: number): string {
  const half = Math.floor(maxChars / 2);
  // Without an earlier mark `exec` gives null, and the defaults stand for a mark of no length and
  // nothing left out.
  const [mark = '', earlier = '0'] = CUT_MARK.exec(text) ?? [];
  // The mark isn't counted, so a text that was already cut to this limit comes back unchanged.
  if (text.length - mark.length <= half * 2) return text;
  // For a text cut from 3,000 to 2,000 and now to 1,000: 2,000 still there + 1,000 from the mark -
  // 1,000 that stay = 2,000 missing.
  const omitted = text.length - mark.length + Number(earlier) - 2 * half;
  return `${cutText(text, half)}\n[… ${omitted} characters left out …]\n${cutTextStart(text, half)}`;
}

/**
 * Has to match the line that `keepBothEnds` writes, or the earlier figure is lost.
 */
const CUT_MARK = /\n\[… (\d+) characters left out …\]\n/;

/** One line that names kind and size. */
function slimMedia(part: Part, modalities: InputModalities, stats: SlimStats): Part {
  const { inlineData, fileData } = part;
  const mimeType = inlineData?.mimeType ?? fileData?.mimeType;
  if (supportsMimeType(mimeType, modalities)) return part;
  // Media without a type count as a document.
  const isImage = mimeType?.startsWith('image/') ?? false;
  if (isImage) stats.imagesStripped++;
  else stats.documentsStripped++;
  const bytes = inlineData && approxBase64Bytes(inlineData.data);
  // Rounded up: 4,000 characters of base64 are about 3,000 bytes and give 3 KB. For `fileData`
  // there are no bytes to measure, so the size is left out.
  const size = bytes === undefined ? '' : `, ${Math.ceil(bytes / 1024)} KB`;
  return { text: `[${isImage ? 'image' : 'document'}: ${mimeType ?? 'unknown type'}${size}]` };
}
