/*
 * Turns the media in a request's parts into the wire form of the chat-completions protocol, with a
 * text note standing in for what can't be sent. A part is first read into one common shape, its
 * MIME type then picks a modality, and a table of layouts builds the wire part. The key that marks
 * media as refused is taken from the same shape, so keys collected over a whole request match the
 * ones looked up when a single part is converted.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { InputModalities } from '../../models/modelModalities.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { getFunctionResponseParts } from '../content/parts.ts';
import type { RequestContext } from './requestContext.ts';
import {
  MEDIA_PART_TYPES,
  type WireMediaPart,
  type WirePart,
  type WireTextPart,
} from './wireTypes.ts';

/** A media part for the wire; text in its place when the model can't take it; else nothing. */
export function createMediaContentPart(part: Part, context: RequestContext): WirePart | undefined {
  const media = readMedia(part);
  if (!media) return undefined;
  const { mimeType, displayName } = media;
  const modality = findModality(mimeType);
  // With no modality to name, the note shows the MIME type itself, such as `text/csv`.
  if (!modality) return unsupportedModalityPlaceholder(mimeType, displayName, context);
  // The model must take the modality, and this very item must not have been refused before. When a
  // refused request is built again, this lookup is what turns its media into text.
  const isTaken = context.modalities[modality] && !context.refusedMedia?.has(keyOf(media));
  const wirePart = isTaken ? LAYOUTS[modality](media) : undefined;
  // Also reached when a layout gives nothing, as for audio known only by its address.
  return wirePart ?? unsupportedModalityPlaceholder(modality, displayName, context);
}

/** Names all media of a request, those in the results of tools too. */
export function findMediaKeys(contents: readonly Content[]): string[] {
  return contents
    .flatMap(content => content.parts ?? [])
    .flatMap(part => [part, ...(getFunctionResponseParts(part) ?? [])])
    .flatMap(part => readMedia(part) ?? [])
    .map(keyOf);
}

function keyOf({ data, url }: Media): string {
  // The same bytes under another display name or MIME type have the same key.
  return data ?? url;
}

export function isMediaPart(part: WirePart): part is WireMediaPart {
  return MEDIA_PART_TYPES.includes(part.type);
}

export function unsupportedModalityPlaceholder(
  modality: string,
  displayName: string,
  context: Pick<RequestContext, 'model'>,
): WireTextPart {
  debugLogger.warn(
    `Model '${context.model}' does not support ${modality} input. Replacing with text placeholder: ${displayName}`,
  );
  const hint =
    modality === 'pdf'
      ? `This model does not support PDF input directly. The read_file tool cannot extract PDF content either. To extract text from the PDF file, try using skills if applicable, or guide user to install pdf skill by running this slash command:\n/extensions install ${DOCUMENT_SKILLS}`
      : `This model does not support ${modality} input. The read_file tool cannot process this type of file either. To handle this file, try using skills if applicable, or any tools installed at system wide, or let the user know you cannot process this type of file.`;
  return { type: 'text', text: `[Unsupported ${modality} file: "${displayName}". ${hint}]` };
}

const DOCUMENT_SKILLS = 'https://github.com/anthropics/skills:document-skills';
const debugLogger = createDebugLogger('OPENAI_CONVERTER');

export interface Media {
  mimeType: string;
  displayName: string;
  /** A `data:` URL, or the address of the file. */
  url: string;
  /** Base64; absent when only the address is known. */
  data?: string;
}

export function readMedia({ inlineData, fileData }: Part): Media | undefined {
  if (inlineData?.data) {
    // The payload may already carry a `data:` prefix. `data:image/png;base64,AAAA` is cut to
    // `AAAA`, or the URL built below would hold two prefixes.
    const data = inlineData.data.replace(/^data:[^,]*,/, '');
    const mimeType = inlineData.mimeType || 'application/octet-stream';
    const displayName = inlineData.displayName || mimeType;
    return { mimeType, displayName, data, url: `data:${mimeType};base64,${data}` };
  }
  // Inline data goes first; an address counts only when there is none.
  if (!fileData?.fileUri) return undefined;
  const { fileUri, mimeType = '', displayName = fileUri } = fileData;
  return { mimeType, displayName, url: fileUri };
}

type Modality = keyof InputModalities;

export function findModality(mimeType: string): Modality | undefined {
  const type = mimeType.toLowerCase();
  // Comparing only the beginning lets a type with parameters through, such as `application/pdf;
  // version=1.7`.
  if (type.startsWith('application/pdf')) return 'pdf';
  return (['image', 'audio', 'video'] as const).find(kind => type.startsWith(`${kind}/`));
}

const LAYOUTS: Record<Modality, (media: Media) => WireMediaPart | undefined> = {
  image: ({ url }) => ({ type: 'image_url', image_url: { url } }),
  video: ({ url }) => ({ type: 'video_url', video_url: { url } }),
  pdf: ({ url, displayName }) => ({
    type: 'file',
    file: { filename: displayName, file_data: url },
  }),
  // The protocol has no place for the address of a recording.
  audio: ({ data, mimeType }) =>
    data
      ? { type: 'input_audio', input_audio: { data, format: audioFormat(mimeType) } }
      : undefined,
};

function audioFormat(mimeType: string): string {
  // `audio/X-WAV; rate=16000` gives `x-wav`, which the table turns into `wav`. A subtype that the
  // table lacks goes out as it is, so `audio/flac` becomes `flac`.
  const subtype = (mimeType.toLowerCase().split('/')[1] ?? '').replace(/;.*/, '').trim();
  return AUDIO_FORMATS[subtype] ?? subtype;
}

const AUDIO_FORMATS: Readonly<Record<string, string>> = {
  mpeg: 'mp3',
  'x-wav': 'wav',
  wave: 'wav',
  'vnd.wave': 'wav',
};
