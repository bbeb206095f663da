/**
 * What a user says, in the same form from every front end. Files, links and pictures of it are read
 * here, so that the same rules hold wherever it was typed.
 */
import type { Config } from '../../config/config.ts';
import { describeReadDenial, findReadDenial } from '../../permissions/deniedReads.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { worksForChat } from '../../sessions/worksForChat.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { getRealPath } from '../../utils/paths/paths.ts';
import { fenceText } from '../../utils/text/fencedText.ts';
import type { Part } from '../content/contentTypes.ts';
import { partToString } from '../content/parts.ts';
import type { MentionDisplay } from '../mentions/atCommandDisplay.ts';
import { findMentions } from '../mentions/mentionSyntax.ts';
import type { VisionBridgeResult } from '../visionBridge/bridgeTexts.ts';
import type { AttachedMedia } from './attachedMedia.ts';
import type { PromptRequest } from './conversation.ts';

export interface UserMessage {
  /** For the model. What stands behind an "@" is read for it: `look at @src/main.ts`. */
  text: string;
  /** What was typed, where `text` holds more than that, such as pasted lines. */
  displayText?: string;
  attachments?: readonly Attachment[];
  /** Another agent has written it in the place of the user. */
  isByAgent?: boolean;
  /** Under which names a daemon keeps the attachments. */
  attachmentReferences?: PromptRequest['attachmentReferences'];
}

export type Attachment =
  | AttachedMedia
  /** A file or a page that the front end has read. Without `text` it is none that can be read. */
  | {
      kind: 'text';
      name: string;
      text?: string;
      path?: string;
      /** Kept for the session, so that its tools can read what is no text or too long for a message. */
      keptAt?: string;
    };

/** What the user has to know about his message. */
export interface MessageNotice {
  text: string;
  /** There when another model has described pictures. */
  bridge?: VisionBridgeResult;
}

/** A message with everything that belongs to it. No hook has judged it yet. */
export interface ReadMessage {
  /** Opens a turn: `conversation.run({ ...message.request, signal }, listener)`. */
  request: Pick<PromptRequest, 'displayText' | 'attachmentReferences' | 'onAccepted'> & {
    parts: Part[];
  };
  /** The files that were read for it, shown as calls of a tool. */
  reads: readonly MentionDisplay[];
  notices: readonly MessageNotice[];
}

/** Fails when it is cancelled, or when a model that should describe a picture can't be asked. */
export async function readMessage(
  message: UserMessage,
  config: Config,
  signal: AbortSignal,
): Promise<ReadMessage> {
  const { text, displayText, attachments = [], attachmentReferences, isByAgent } = message;
  const mentioned = isByAgent ? undefined : await readMentions(text, config, signal);
  const notices: MessageNotice[] = mentioned?.notices.map(notice => ({ text: notice })) ?? [];
  const plain = text ? [{ text }] : [];
  const parts: Part[] = mentioned?.processedQuery ?? plain;
  for (const attachment of attachments) {
    if (attachment.kind === 'text') parts.push(describeText(attachment, config));
  }
  const media = attachments.filter(attachment => attachment.kind !== 'text');
  if (media.length > 0) {
    const { readAttachedMedia } = await import('./attachedMedia.ts');
    const read = await readAttachedMedia(media, text, config, signal);
    parts.push(...read.parts);
    notices.push(...read.notices);
  }
  signal.throwIfAborted();
  const hasMore = displayText !== undefined && displayText !== partToString(parts);
  return {
    request: {
      parts,
      ...(hasMore && { displayText }),
      ...(attachmentReferences && { attachmentReferences }),
      ...(mentioned && { onAccepted: mentioned.record }),
    },
    reads: mentioned?.toolDisplays ?? [],
    notices,
  };
}

/** Most messages mention nothing, and nothing of it is loaded for them. */
async function readMentions(query: string, config: Config, signal: AbortSignal) {
  if (findMentions(query).length === 0) return undefined;
  // Members of a chat would read whatever the owner can. The model has its tools, under his rules.
  if (worksForChat(config)) return undefined;
  const { handleAtCommand } = await import('../mentions/handleAtCommand.ts');
  return handleAtCommand({ query, config, signal });
}

/** Behind the message: a file may hold anything, and what looks like a mention there names nothing. */
function describeText(
  { name, text, path, keptAt }: Extract<Attachment, { kind: 'text' }>,
  config: Config,
): Part {
  if (keptAt !== undefined && (text === undefined || text.length > MAX_INLINE_LENGTH)) {
    return {
      text: `\n[The user has sent the file ${name}. Read it with ${ToolNames.READ_FILE}: ${keptAt}]\n`,
    };
  }
  if (text === undefined) return { text: `\n[${name} is no text and was left out]\n` };
  const rule = path && findReadDenial(config, path);
  if (rule) return { text: `\n[${name} was left out. ${describeReadDenial(rule)}]\n` };
  if (path && isClosedByProject(path, config)) {
    return { text: `\n[${name} was left out. The ignore rules of the project close it.]\n` };
  }
  return { text: `\n${name}\n${fenceText(hideUsedKeys(text))}\n` };
}

/** By `.tarnignore`. What git ignores may well be meant: logs, for example. */
function isClosedByProject(path: string, config: Config): boolean {
  const isClosed = config.getFileService().look({ respectGitIgnore: false });
  return isClosed(path) || isClosed(getRealPath(path));
}

/** Longer files would stay in the conversation with each request. */
const MAX_INLINE_LENGTH = 100_000;
