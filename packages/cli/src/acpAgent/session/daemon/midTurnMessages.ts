/*
 * Fetches from the client what was typed during a turn and gives it to the conversation while the
 * turn can still take it. What misses the turn is handled by `settle`: after a cancel it joins the
 * model's history, otherwise it goes to the inbox as a prompt. An open request is kept across
 * calls, since an answer that comes after the time limit still holds messages. Answers are
 * filtered block by block before they become messages, and late messages have to be admitted
 * before they are delivered.
 */
import type { ContentBlock } from '@agentclientprotocol/sdk';
import { MID_TURN_QUEUE_DRAIN_METHOD } from '@tarn-code/acp-bridge/protocol/extMethods';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { Config } from '@tarn-code/core/config/config';
import {
  type AdmittedMessage,
  admitMessage,
  type MessageOutcome,
} from '@tarn-code/core/engine/conversation/midTurnMessages';
import { describeRefusedPrompt } from '@tarn-code/core/engine/conversation/turnTexts';
import type { UserMessage } from '@tarn-code/core/engine/conversation/userMessage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';
import {
  joinTypedTexts,
  showNotices,
  toMessageWithReferences,
  toUserMessage,
} from '../promptContent.ts';
import { readDaemonAttachmentReferences } from './attachmentReferences.ts';

/** Gets from the client what the user says while the model works. */
export class MidTurnMessages {
  private readonly session: Session;
  /** The client gives each message away only once, so its answer counts also when it comes late. */
  private asked: Promise<UserMessage[]> | undefined;
  /** The turn has ended before they could join it. */
  private left: UserMessage[] = [];

  constructor(session: Session) {
    this.session = session;
  }

  /** Only clients that keep such messages are asked. Gives what ends it. */
  follow(): () => void {
    if (!this.session.client.offers(MID_TURN_QUEUE_DRAIN_METHOD)) return () => {};
    return this.session.conversation.hearUser({
      takeMessages: signal => this.ask(signal),
      settle: outcomes => {
        for (const outcome of outcomes) this.take(outcome);
      },
    });
  }

  /** After each turn. The user has ended it, or else the model still has to hear what comes late. */
  async settle(isCancelled: boolean): Promise<void> {
    const { asked } = this;
    // Only an open request is waited for, at most one more second; no new one is sent. If the
    // answer misses that second too, it stays in `asked` for the next turn.
    if (isCancelled && asked) this.left.push(...(await this.ask(AbortSignal.timeout(LATE_MS))));
    // Empties the shared list in the same step that reads it, so what is added during the awaits
    // below is neither lost nor handled twice.
    const left = this.left.splice(0);
    if (isCancelled) {
      for (const message of left) await this.admit(message, this.keep);
      return;
    }
    // Cleared before the answer is there: the next turn then sends a request of its own, and these
    // messages are not handed out a second time.
    this.asked = undefined;
    // Not awaited, so a slow client does not hold up the end of the turn. A failed request does
    // not reject here, as `ask` has turned it into an empty list.
    void Promise.resolve(asked ?? []).then(async late => {
      for (const message of [...left, ...late]) await this.admit(message, this.queue);
    });
  }

  private take(outcome: MessageOutcome): void {
    if (outcome.kind === 'needs_answer') this.left.push(outcome.message);
    else if (outcome.kind === 'refused') this.notify(describeRefusedPrompt(outcome.reason));
    else showNotices(outcome.notices, this.session.messages).catch(() => {});
  }

  /** What comes too late for a turn passes the same steps as all that the user says. */
  private async admit(
    message: UserMessage,
    deliver: (message: UserMessage, admitted: AdmittedMessage) => void,
  ): Promise<void> {
    const { config, messages } = this.session;
    try {
      // One signal serves both the admission and the wait around it, so the 10 seconds hold even
      // if the admission does not react to it. Running out of time ends in the catch below, and
      // the user is told.
      const signal = AbortSignal.timeout(READ_MS);
      const admitted = await waitForAbortable(admitMessage(message, config, signal), signal);
      if (admitted.kind === 'refused') {
        this.notify(describeRefusedPrompt(admitted.reason));
        return;
      }
      deliver(message, admitted);
      await showNotices(admitted.notices, messages);
    } catch (error) {
      this.notify(`Your message did not reach the model: ${getErrorMessage(error)}`);
    }
  }

  /** The user has stopped the agent: it reads the message with the next prompt. */
  private readonly keep = (_: UserMessage, { parts, record }: AdmittedMessage): void => {
    // Recorded at once, because the message enters the history right here. `queue` passes `record`
    // on as `onDelivered` instead, since its message has yet to be delivered.
    record();
    this.session.config.getLlmClient()?.addHistory({ role: 'user', parts });
  };

  /**
   * Text and media travel separately: the parts "a", an image and "b" become the model text "ab"
   * and one medium, so their order relative to each other is not kept.
   */
  private readonly queue = (
    { text, displayText = text }: UserMessage,
    { parts, record }: AdmittedMessage,
  ): void => {
    this.session.conversation.inbox.add({
      kind: 'prompt',
      displayText,
      isRecorded: true,
      modelText: parts.flatMap(part => part.text ?? []).join(''),
      media: parts.filter(part => part.text === undefined),
      onDelivered: record,
    });
  };

  /** A slow client must not stop the turn. */
  private async ask(signal: AbortSignal): Promise<UserMessage[]> {
    const { client, config, id: sessionId } = this.session;
    // A request left open by an earlier call is taken up again instead of asking twice. A failed
    // one counts as an empty answer, and the call after that asks anew.
    this.asked ??= client.request(MID_TURN_QUEUE_DRAIN_METHOD, { sessionId }).then(
      answer => readMidTurnDrainResponse(answer, config),
      error => {
        logger.warn(`The client did not say what was typed meanwhile: ${formatError(error)}`);
        return [];
      },
    );
    // Ends only the waiting, at the caller's signal or after 5 seconds, whichever comes first. The
    // request itself does not get this signal and goes on.
    const limit = AbortSignal.any([signal, AbortSignal.timeout(DRAIN_TIMEOUT_MS)]);
    try {
      const messages = await waitForAbortable(this.asked, limit);
      // Reached only with an answer in hand. After a time-out the promise stays, so that a later
      // `ask` or `settle` can collect its messages.
      this.asked = undefined;
      return messages;
    } catch {
      return [];
    }
  }

  private notify(text: string): void {
    this.session.messages.emitNotice(text, 'mid_turn_message').catch(() => {});
  }
}

/** Leaves out what is no message. */
function readMidTurnDrainResponse(response: unknown, config: Config): UserMessage[] {
  const items = readMember(response, 'items');
  const texts = readMember(response, 'messages');
  // `items` takes precedence, so an answer with both lists is not read twice. Plain texts count
  // only when there is no array of items.
  if (Array.isArray(items)) return items.flatMap(item => readItem(item, config));
  if (!Array.isArray(texts)) return [];
  return texts.flatMap(text => (typeof text === 'string' && text.trim() !== '' ? { text } : []));
}

function readItem(item: unknown, config: Config): UserMessage[] {
  const given = readMember(item, 'content');
  if (!Array.isArray(given)) {
    logger.warn('Dropped invalid mid-turn item: it has no content');
    return [];
  }
  const content = given.filter(isContentBlock);
  // References that fail the check count as none, and the message is then built from its content
  // alone.
  const references = readDaemonAttachmentReferences(readMember(item, 'attachmentReferences'));
  const displayText = joinTypedTexts(content) || '[User message with attachments]';
  const droppedCount = given.length - content.length;
  if (droppedCount > 0) {
    logger.warn(
      `Dropped ${droppedCount} invalid mid-turn content block(s): ${cutText(displayText, 80)}`,
    );
  }
  // Without a single valid block there is no message, even if the references were in order.
  if (content.length === 0) return [];
  const message = references
    ? toMessageWithReferences(content, references, config)
    : { ...toUserMessage(content, config.getTargetDir()), displayText };
  const isByAgent = readMember(readMember(item, '_meta'), DAEMON_META_KEYS.writtenByAgent) === true;
  return [{ ...message, isByAgent }];
}

/** Links are left out: the daemon resolves them before. */
function isContentBlock(value: unknown): value is ContentBlock {
  const type = readText(value, 'type');
  // The family of the MIME type has to match the block: an `image` with `image/png` passes, an
  // `image` with `audio/wav` does not.
  const isOfType = readText(value, 'mimeType')?.startsWith(`${type}/`) === true;
  switch (type) {
    case 'text':
      return readText(value, 'text') !== undefined;
    case 'image':
    case 'audio':
      return isOfType && readText(value, 'data') !== undefined;
    case 'resource': {
      const resource = readMember(value, 'resource');
      const content = readText(resource, 'text') ?? readText(resource, 'blob');
      return readText(resource, 'uri') !== undefined && content !== undefined;
    }
    case 'resource_link':
    case undefined:
      return false;
    default:
      logger.warn(`Unknown ContentBlock type: ${type}`);
      return false;
  }
}

const DRAIN_TIMEOUT_MS = 5_000;
/** After a cancel the client still waits for the end of its prompt. */
const LATE_MS = 1_000;
const READ_MS = 10_000;
const logger = createDebugLogger('ACP');
