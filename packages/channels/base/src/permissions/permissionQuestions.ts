import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type {
  PermissionOption,
  PermissionRequestEvent,
  PermissionResponse,
} from '../bridge/channelBridge.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';

/** The member for whom the agent works. Only he can answer. */
export type AskedMember = Pick<ChannelEnvelope, 'chatId' | 'threadId' | 'senderId' | 'senderName'>;

export interface PermissionQuestion {
  event: PermissionRequestEvent;
  member: AskedMember;
  text: string;
  askedAt: number;
}

export interface PermissionAnswer {
  isAllowed: boolean;
  /** What he wants instead: "no, use pnpm". */
  instead: string;
}

/** The questions that stand open in the chats of a channel. */
export class PermissionQuestions {
  private readonly open = new Map<string, PermissionQuestion>();

  add(question: PermissionQuestion): void {
    this.open.set(question.event.requestId, question);
  }

  /** Whoever takes it out answers it, or tells its end. */
  take(requestId: string): PermissionQuestion | undefined {
    const question = this.open.get(requestId);
    this.open.delete(requestId);
    return question;
  }

  /** The oldest one in the chat that this member can answer, or else one of another member. */
  find({ chatId, threadId, senderId }: ChannelEnvelope): PermissionQuestion | undefined {
    const ofChat = [...this.open.values()].filter(
      ({ member }) => member.chatId === chatId && member.threadId === threadId,
    );
    return ofChat.find(({ member }) => member.senderId === senderId) ?? ofChat[0];
  }
}

/** Nothing for a text that is no answer. */
export function readPermissionAnswer(text: string): PermissionAnswer | undefined {
  if (/^\s*(?:yes|\/approve)\s*[.!]*\s*$/i.test(text)) return { isAllowed: true, instead: '' };
  const refusal = /^\s*(?:no|\/deny)(?:\s*[,.;:!]+\s*([\s\S]*)|\s*)$/i.exec(text);
  return refusal ? { isAllowed: false, instead: refusal[1]?.trim() ?? '' } : undefined;
}

/** Nothing when the request doesn't offer it. */
export function findOnceOption(options: readonly PermissionOption[]): PermissionOption | undefined {
  return options.find(({ kind }) => kind === 'allow_once');
}

export function makeRefusal(options: readonly PermissionOption[]): PermissionResponse {
  const refusal = options.find(({ kind }) => kind === 'reject_once');
  if (!refusal) return { outcome: { outcome: 'cancelled' } };
  return { outcome: { outcome: 'selected', optionId: refusal.optionId } };
}

/** A question with choices. Accepted without answers, the agent asks it in plain words. */
export function isUserQuestion({ toolCall }: PermissionRequestEvent): boolean {
  return readText(readMember(toolCall, '_meta'), 'tarnInteractionKind') === 'user_question';
}
