/*
 * Turns the pictures and recordings among a prompt's blocks into parts for the model and skips the
 * other blocks. Each one is first checked against what the current model takes, then read.
 * Whatever fails either step becomes a notice for the user and a line of text for the model, so a
 * bad picture doesn't fail the prompt.
 */
import type { ContentBlock } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import { clampInlineMediaPart } from '@tarn-code/core/engine/content/inlineMedia';
import { toParts } from '@tarn-code/core/engine/content/parts';
import { detectImageType } from '@tarn-code/core/files/content/mediaTypes';
import { getCurrentModalities } from '@tarn-code/core/models/currentModalities';
import { describeRefusal } from '../../mentions/handleAtCommand.ts';

export interface PromptMedia {
  parts: Part[];
  /** For the user: what the model does not get. */
  notices: string[];
}

type MediaBlock = Extract<ContentBlock, { type: 'image' | 'audio' }>;

/**
 * Pictures and recordings, as small as models take them. What a provider refuses would spoil every
 * later request of the session, so it never gets into the conversation.
 */
export async function readMedia(
  blocks: readonly ContentBlock[],
  config: Config,
  signal: AbortSignal,
): Promise<PromptMedia> {
  const media: PromptMedia = { parts: [], notices: [] };
  for (const block of blocks) {
    if (block.type !== 'image' && block.type !== 'audio') continue;
    // Undefined means that the model doesn't take this kind; a result without parts means that the
    // data itself was unfit. The notice below differs accordingly.
    const read = takesIt(block, config) ? await readBlock(block, signal) : undefined;
    if (read?.parts) {
      media.parts.push(...read.parts);
      continue;
    }
    const name = NAMES[block.type];
    media.notices.push(read?.reason ?? describeRefusal(config.getModel(), name, block.type));
    // The line stands where the medium would have been, so the order of the parts still follows
    // that of the blocks.
    media.parts.push({ text: `[The user has sent ${name}, but you can't get it.]` });
  }
  return media;
}

function takesIt({ type }: MediaBlock, config: Config): boolean {
  if (getCurrentModalities(config)[type]) return true;
  // A picture has a second way in: the vision bridge may handle it for a model that sees none. A
  // recording has no such way.
  return type === 'image' && config.getVisionBridge()?.shouldRunVisionBridge(config) === true;
}

async function readBlock(
  { type, data, mimeType }: MediaBlock,
  signal: AbortSignal,
): Promise<{ parts?: Part[]; reason?: string }> {
  if (type === 'audio')
    return { parts: [clampInlineMediaPart({ inlineData: { mimeType, data } })] };
  const bytes = Buffer.from(data, 'base64');
  // The bytes decide the type of a picture; the `mimeType` that the client declares is used for
  // audio only.
  const imageType = detectImageType(bytes);
  if (!imageType) return { reason: 'A picture is of an unknown kind, so it was left out.' };
  const { fitImageForModel } = await import('@tarn-code/core/files/content/imageForModel');
  const source = { path: NAMES.image, displayName: NAMES.image, bytes };
  const { error, llmContent } = await fitImageForModel(source, imageType, { signal });
  return error === undefined ? { parts: toParts(llmContent) } : { reason: error };
}

const NAMES = { image: 'a picture', audio: 'a recording' } as const;
