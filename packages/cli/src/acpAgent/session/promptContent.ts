import { basename, isAbsolute, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ContentBlock } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import type { AttachmentReference } from '@tarn-code/core/engine/chat/chatTypes';
import type {
  Attachment,
  MessageNotice,
  UserMessage,
} from '@tarn-code/core/engine/conversation/userMessage';
import { formatMention } from '@tarn-code/core/engine/mentions/mentionSyntax';
import { extractTurnPromptText } from '@tarn-code/core/sessions/recording/turnResult';
import { getAttachmentFolder } from '@tarn-code/core/sessions/store/sessionPaths';
import type { MessageEmitter } from '../updates/messageEmitter.ts';

/** What the user says in the blocks of a client: texts, files that they name, pictures. */
export function toUserMessage(blocks: readonly ContentBlock[], targetDir: string): UserMessage {
  return {
    text: joinTexts(blocks, targetDir),
    displayText: extractTurnPromptText(blocks),
    attachments: blocks.flatMap(block => toAttachment(block, targetDir)),
  };
}

/** The same for blocks in which a daemon has put files that it keeps in the place of their references. */
export function toMessageWithReferences(
  blocks: readonly ContentBlock[],
  attachmentReferences: readonly AttachmentReference[],
  config: Pick<Config, 'getTargetDir' | 'getStorage' | 'getSessionId'>,
): UserMessage {
  const folder = getAttachmentFolder(config.getStorage(), config.getSessionId());
  const paths = new Map(
    attachmentReferences.map(({ attachmentId: id }) => [
      `attachment:///${encodeURIComponent(id)}`,
      { name: id, keptAt: join(folder, basename(id)) },
    ]),
  );
  const { text, attachments = [] } = toUserMessage(blocks, config.getTargetDir());
  return {
    text,
    displayText: joinTypedTexts(blocks),
    attachments: attachments.map(it => ({ ...it, ...(it.kind === 'text' && paths.get(it.name)) })),
    attachmentReferences,
  };
}

/** What was typed. The references are shown beside it. */
export function joinTypedTexts(blocks: readonly ContentBlock[]): string {
  return blocks
    .map(block => (block.type === 'text' ? block.text : ''))
    .join('\n')
    .trim();
}

export async function showNotices(
  notices: readonly MessageNotice[],
  messages: MessageEmitter,
): Promise<void> {
  for (const { text, bridge } of notices) {
    if (bridge) await messages.emitVisionBridgeNotice(text, bridge);
    else await messages.emitNotice(text, 'mention_notice');
  }
}

/** Editors put references where they like, and each has to remain a word of its own. */
function joinTexts(blocks: readonly ContentBlock[], targetDir: string): string {
  let joined = '';
  let isBehindText = false;
  for (const block of blocks) {
    const text = readTextOf(block, targetDir);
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
function readTextOf(block: ContentBlock, targetDir: string): string | undefined {
  switch (block.type) {
    case 'text':
      return block.text;
    case 'resource_link': {
      const path = toPath(block.uri);
      if (path === undefined) return hideMentions(`[${block.name}](${block.uri})`);
      const fromHere = relative(targetDir, path) || '.';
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

function toAttachment(block: ContentBlock, targetDir: string): Attachment[] {
  switch (block.type) {
    case 'image':
    case 'audio':
      return [{ kind: block.type, data: block.data, mimeType: block.mimeType }];
    case 'resource': {
      const { resource } = block;
      const text = 'text' in resource ? resource.text : undefined;
      // Some editors give a path where the protocol wants an address, and rules hold for that, too.
      const isPath = !/^[a-z][a-z\d+.-]+:/i.test(resource.uri);
      const path = isPath ? resolve(targetDir, resource.uri) : toPath(resource.uri);
      return [
        {
          kind: 'text',
          name: resource.uri,
          ...(text !== undefined && { text }),
          ...(path !== undefined && { path }),
        },
      ];
    }
    default:
      return [];
  }
}

function toPath(uri: string): string | undefined {
  try {
    // Some editors write names as they are, and a "%" may be a part of one.
    return fileURLToPath(uri.replace(/#.*$/s, '').replace(/%(?![\da-f]{2})/gi, '%25'));
  } catch {
    return undefined;
  }
}
