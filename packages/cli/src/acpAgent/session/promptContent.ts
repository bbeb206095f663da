import { isAbsolute, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ContentBlock } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import { describeReadDenial, findReadDenial } from '@tarn-code/core/permissions/deniedReads';
import { extractTurnPromptText } from '@tarn-code/core/sessions/recording/turnResult';
import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import { describeImages } from '../../mentions/describeImages.ts';
import { handleAtCommand } from '../../mentions/handleAtCommand.ts';
import { findMentions, formatMention } from '../../mentions/mentionSyntax.ts';
import { invalidParams } from '../requestErrors.ts';
import type { MessageEmitter } from '../updates/messageEmitter.ts';
import { readMedia } from './promptMedia.ts';

export interface PromptContent {
  parts: Part[];
  /** As its author would call it. */
  displayText: string;
  onAccepted?: () => void;
}

/** What the model gets for the blocks of a prompt: texts, files that they name, pictures. */
export async function buildPromptContent(
  blocks: readonly ContentBlock[],
  config: Config,
  messages: MessageEmitter,
  signal: AbortSignal,
): Promise<PromptContent> {
  const displayText = extractTurnPromptText(blocks);
  const query = joinTexts(blocks, config);
  const resources = blocks.flatMap(block => readResource(block, config));
  const media = await readMedia(blocks, config, signal);
  const mentioned = await resolveMentions(query, config, signal);
  for (const notice of [...mentioned.notices, ...media.notices]) {
    await messages.emitNotice(notice, 'mention_notice');
  }
  const described = await describeImages(media.parts, config, query, signal);
  if (described.notice && described.result) {
    await messages.emitVisionBridgeNotice(described.notice, described.result);
  }
  const parts = [...mentioned.parts, ...resources, ...described.parts];
  if (parts.length === 0) throw invalidParams('The prompt is empty.');
  return {
    parts,
    displayText,
    ...(mentioned.record && { onAccepted: mentioned.record }),
  };
}

/** Editors put references where they like, and each has to remain a word of its own. */
function joinTexts(blocks: readonly ContentBlock[], config: Config): string {
  let joined = '';
  let isBehindText = false;
  for (const block of blocks) {
    const text = readTextOf(block, config);
    if (!text) continue;
    const isText = block.type === 'text';
    const isApart = /(^|[\s([{<])$/.test(joined) || /^[\s.,;:!?)\]}>]/.test(text);
    if (!isApart) joined += isText && isBehindText ? '\n' : ' ';
    joined += text;
    isBehindText = isText;
  }
  return joined;
}

/** Links to files are mentions, as if their names had been typed. */
function readTextOf(block: ContentBlock, config: Config): string | undefined {
  switch (block.type) {
    case 'text':
      return block.text;
    case 'resource_link': {
      const path = toPath(block.uri);
      if (path === undefined) return hideMentions(`[${block.name}](${block.uri})`);
      const fromHere = relative(config.getTargetDir(), path) || '.';
      return formatMention(fromHere.startsWith('..') || isAbsolute(fromHere) ? path : fromHere);
    }
    case 'resource':
      return hideMentions(`[${block.resource.uri}]`);
    default:
      return undefined;
  }
}

/** The name of a file may hold one, too. */
function hideMentions(text: string): string {
  return text.replace(/(?<=[\s([{<])@/g, '%40');
}

/** Behind the prompt: a file may hold anything, and what looks like a mention there names nothing. */
function readResource(block: ContentBlock, config: Config): Part[] {
  if (block.type !== 'resource') return [];
  const { resource } = block;
  if (!('text' in resource)) return [{ text: `\n[${resource.uri} is no text and was left out]\n` }];
  const path = toPath(resource.uri);
  const rule = path && findReadDenial(config, path);
  if (rule) return [{ text: `\n[${resource.uri} was left out. ${describeReadDenial(rule)}]\n` }];
  return [{ text: `\n${resource.uri}\n${fenceText(resource.text)}\n` }];
}

function toPath(uri: string): string | undefined {
  try {
    // Some editors write names as they are, and a "%" may be a part of one.
    return fileURLToPath(uri.replace(/#.*$/s, '').replace(/%(?![\da-f]{2})/gi, '%25'));
  } catch {
    return undefined;
  }
}

interface Mentioned {
  parts: Part[];
  notices: readonly string[];
  record?: () => void;
}

async function resolveMentions(
  query: string,
  config: Config,
  signal: AbortSignal,
): Promise<Mentioned> {
  if (findMentions(query).length === 0)
    return { parts: query ? [{ text: query }] : [], notices: [] };
  let problem = '';
  const { processedQuery, shouldProceed, notices, record } = await handleAtCommand({
    query,
    config,
    signal,
    messageId: Date.now(),
    onDebugMessage: message => {
      problem = message;
    },
  });
  signal.throwIfAborted();
  if (!shouldProceed || !processedQuery) throw new Error(problem);
  return { parts: processedQuery, notices, record };
}
