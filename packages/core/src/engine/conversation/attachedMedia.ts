/*
 * Turns base64 attachments into message parts, one after the other and in the order given. What
 * the model can't take, or what can't be read, becomes a line of text for the model and a notice
 * for the user. The finished list then goes through the image description step, whose parts are
 * the ones returned.
 */
import type { Config } from '../../config/config.ts';
import { detectImageType } from '../../files/content/mediaTypes.ts';
import { getCurrentModalities } from '../../models/currentModalities.ts';
import type { Part } from '../content/contentTypes.ts';
import { clampInlineMediaPart } from '../content/inlineMedia.ts';
import { toParts } from '../content/parts.ts';
import { describeImages } from '../mentions/describeImages.ts';
import { describeRefusal } from '../mentions/handleAtCommand.ts';
import type { MessageNotice } from './userMessage.ts';

/** A picture or a recording, as base64. */
export interface AttachedMedia {
  kind: 'image' | 'audio';
  data: string;
  mimeType: string;
}

interface ReadMedia {
  parts: Part[];
  /** For the user: what the model does not get, or who has described it. */
  notices: MessageNotice[];
}

/**
 * Pictures and recordings, as small as models take them. What a provider refuses would spoil every
 * later request of the session, so it never gets into the conversation.
 */
export async function readAttachedMedia(
  attachments: readonly AttachedMedia[],
  question: string,
  config: Config,
  signal: AbortSignal,
): Promise<ReadMedia> {
  const parts: Part[] = [];
  const notices: MessageNotice[] = [];
  for (const attachment of attachments) {
    // Undefined means the model doesn't take this kind; an object without parts means that reading
    // failed and carries its own reason. The fallback below relies on this difference.
    const read = takesIt(attachment, config) ? await readMedia(attachment, signal) : undefined;
    if (read?.parts) {
      parts.push(...read.parts);
      continue;
    }
    const name = NAMES[attachment.kind];
    const reason = read?.reason ?? describeRefusal(config.getModel(), name, attachment.kind);
    notices.push({ text: reason });
    // Keeps the attachment's place, so the model knows that something was sent.
    parts.push({ text: `[The user has sent ${name}, but you can't get it.]` });
  }
  const { notice, result, ...described } = await describeImages(parts, config, question, signal);
  if (notice) notices.push({ text: notice, ...(result && { bridge: result }) });
  return { parts: described.parts, notices };
}

/**
 * A picture also passes when the model can't see it but the vision bridge would run. Recordings
 * have no such way round.
 */
function takesIt({ kind }: AttachedMedia, config: Config): boolean {
  if (getCurrentModalities(config)[kind]) return true;
  return kind === 'image' && config.getVisionBridge()?.shouldRunVisionBridge(config) === true;
}

async function readMedia(
  { kind, data, mimeType }: AttachedMedia,
  signal: AbortSignal,
): Promise<{ parts?: Part[]; reason?: string }> {
  if (kind === 'audio')
    return { parts: [clampInlineMediaPart({ inlineData: { mimeType, data } })] };
  // The kind of a picture is taken from its bytes, and the given mimeType is not looked at. A
  // recording keeps the type it came with.
  const bytes = Buffer.from(data, 'base64');
  const imageType = detectImageType(bytes);
  if (!imageType) return { reason: 'A picture is of an unknown kind, so it was left out.' };
  // Loaded only once a recognised picture needs it.
  const { fitImageForModel } = await import('../../files/content/imageForModel.ts');
  const source = { path: NAMES.image, displayName: NAMES.image, bytes };
  const { error, llmContent } = await fitImageForModel(source, imageType, { signal });
  return error === undefined ? { parts: toParts(llmContent) } : { reason: error };
}

const NAMES = { image: 'a picture', audio: 'a recording' } as const;
