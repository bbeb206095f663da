/** One piece of a message in the form that collectors know, from the three forms that providers use. */
import { isRecord } from '../../utils/json/isRecord.ts';

export interface GenAiPart {
  type: string;
  [field: string]: unknown;
}

/** `role` for a piece that needs a message of its own, such as the result of a tool. */
export type ConvertedPart = { part: GenAiPart; role?: 'tool' };

/** Gives nothing for what it does not know. */
export type PartConverter = (item: unknown) => ConvertedPart | undefined;

const text = (content: string): ConvertedPart => ({ part: { type: 'text', content } });
const reasoning = (content: string): ConvertedPart => ({ part: { type: 'reasoning', content } });

/**
 * An undefined result is not skipped by the callers: through `convertAll` it discards the whole
 * list of messages. A piece of a new kind therefore hides the conversation until it is handled
 * here.
 */
export const openAiPart: PartConverter = item => {
  if (typeof item === 'string') return text(item);
  if (!isRecord(item)) return undefined;
  const { type, image_url: image, input_audio: audio } = item;
  if (type === 'text' && typeof item['text'] === 'string') return text(item['text']);
  // The PNG type is used only for a data URI that names no type itself; an ordinary address yields
  // a part without a MIME type.
  if (type === 'image_url' && isRecord(image)) return toMedia(image['url'], 'image', 'image/png');
  if (type === 'input_audio' && isRecord(audio) && typeof audio['data'] === 'string') {
    // The provider names just the format, so 'wav' becomes 'audio/wav'.
    const mime_type = `audio/${String(audio['format'])}`;
    return { part: { type: 'blob', mime_type, modality: 'audio', content: audio['data'] } };
  }
  return undefined;
};

export const anthropicPart: PartConverter = item => {
  if (typeof item === 'string') return text(item);
  if (!isRecord(item)) return undefined;
  const { type, id, name, input, source } = item;
  if (type === 'text' && typeof item['text'] === 'string') return text(item['text']);
  if (type === 'thinking' && typeof item['thinking'] === 'string')
    return reasoning(item['thinking']);
  if (type === 'tool_use') return { part: { type: 'tool_call', id, name, arguments: input } };
  if (type === 'tool_result') {
    const part = { type: 'tool_call_response', id: item['tool_use_id'], response: item['content'] };
    // Anthropic puts tool results into user messages. The role makes `convertMessages` split them
    // off, so they look like the tool messages of OpenAI.
    return { part, role: 'tool' };
  }
  if (type === 'image' && isRecord(source)) {
    if (source['type'] === 'url') return toMedia(source['url'], 'image', 'image/png');
    const { media_type: mime_type, data: content } = source;
    return { part: { type: 'blob', mime_type, modality: 'image', content } };
  }
  return undefined;
};

export const llmPart: PartConverter = item => {
  if (typeof item === 'string') return text(item);
  if (!isRecord(item)) return undefined;
  const { functionCall, functionResponse, inlineData, fileData } = item;
  // Text is tested first, so an item with a string under `text` is never read as a call or as
  // data, whatever else it holds.
  if (typeof item['text'] === 'string') {
    return item['thought'] === true ? reasoning(item['text']) : text(item['text']);
  }
  if (isRecord(functionCall)) {
    const { id, name, args } = functionCall;
    // A call without arguments gets an empty object, so that it differs from no value at all.
    return { part: { type: 'tool_call', id, name, arguments: args ?? {} } };
  }
  if (isRecord(functionResponse)) {
    const { id, response } = functionResponse;
    return { part: { type: 'tool_call_response', id, response }, role: 'tool' };
  }
  if (isRecord(inlineData)) {
    const { mimeType, data: content } = inlineData;
    const modality = toModality(mimeType);
    return { part: { type: 'blob', mime_type: mimeType, modality, content } };
  }
  if (isRecord(fileData)) return toMedia(fileData['fileUri'], toModality(fileData['mimeType']), '');
  return undefined;
};

function toModality(mimeType: unknown): string {
  // Takes what stands before the slash: 'image/png' gives 'image'.
  return String(mimeType).split('/', 1)[0] ?? '';
}

function toMedia(
  address: unknown,
  modality: string,
  fallbackMimeType: string,
): ConvertedPart | undefined {
  if (typeof address !== 'string') return undefined;
  // Data URIs must be caught before the address check, because they parse as valid URLs and would
  // put the whole content into `uri`.
  if (/^data:/i.test(address)) {
    const part = dataUriBlob(address, modality, fallbackMimeType);
    return part && { part };
  }
  return isValidUri(address, false) ? { part: { type: 'uri', modality, uri: address } } : undefined;
}

export function dataUriBlob(
  uri: string,
  modality: string,
  fallbackMimeType: string,
): GenAiPart | undefined {
  const comma = uri.indexOf(',');
  if (!/^data:/i.test(uri) || comma < 0) return undefined;
  // For 'data:image/png;BASE64,AA==' this cuts out 'image/png;BASE64' and splits it into the type
  // and one mark. For 'data:;base64,AA==' the type is an empty string, which is why the fallback
  // below is chosen with || and not ??.
  const [mimeType, ...marks] = uri.slice('data:'.length, comma).split(';');
  // Without this mark the data is percent-encoded text, which a blob part could not tell apart
  // from base64.
  if (!marks.some(mark => mark.toLowerCase() === 'base64')) return undefined;
  const content = uri.slice(comma + 1);
  return { type: 'blob', mime_type: mimeType || fallbackMimeType, modality, content };
}

export function isValidUri(address: string, isRelativeAllowed: boolean): boolean {
  // The URL parser is lenient: it encodes a space and accepts '%zz'. Such addresses are therefore
  // refused before it is asked.
  if (/[\x00-\x20\x7f]|%(?![0-9a-f]{2})/i.test(address)) return false;
  // The base only gives a relative address something to resolve against. Just the verdict is
  // returned, so the made-up host never shows up anywhere.
  return URL.canParse(address, isRelativeAllowed ? 'https://relative.invalid/' : undefined);
}
