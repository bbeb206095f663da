/** What the user says while the model works joins the results of its tools, if the user's hooks let it. */
import type { Config } from '../../config/config.ts';
import { wrapUserPromptSubmitContext } from '../../hooks/promptContext.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { fireUserPromptSubmitHook } from '../client/turnHooks.ts';
import type { Part } from '../content/contentTypes.ts';
import { partToString } from '../content/parts.ts';
import type { InboxDelivery, InboxSource } from './inbox.ts';
import { preparePromptParts } from './promptParts.ts';
import { noteTypedPrompt } from './typedPrompts.ts';
import { type ReadMessage, readMessage, type UserMessage } from './userMessage.ts';

/** A front end whose user may say something while the model works. */
export interface MessageHost<Message extends UserMessage = UserMessage> {
  /** What was said since the last call, oldest first. Each message is given away once. */
  takeMessages(signal: AbortSignal): readonly Message[] | Promise<readonly Message[]>;
  /** What has become of all that was taken, in the same order. */
  settle(outcomes: ReadonlyArray<MessageOutcome<Message>>): void;
}

export type MessageOutcome<Message extends UserMessage = UserMessage> = { message: Message } & (
  | TakenMessage
  | RefusedMessage
  /** It could not join the turn, which may have ended. The host sends it as the next prompt. */
  | { kind: 'needs_answer' }
);

/** The model gets it, and it stands in the transcript. */
export interface TakenMessage extends Pick<ReadMessage, 'reads' | 'notices'> {
  kind: 'taken';
}

/** A hook does not let it be sent. The model never learns of it, and nothing is kept. */
export interface RefusedMessage {
  kind: 'refused';
  reason: string;
}

/** For `Conversation.hearUser`. */
export function createMessageSource<Message extends UserMessage>(
  config: Config,
  host: MessageHost<Message>,
): InboxSource {
  return {
    kind: 'prompt',
    async take(signal): Promise<InboxDelivery | undefined> {
      const messages = await host.takeMessages(signal);
      if (messages.length === 0) return undefined;
      const judged: Array<{ message: Message; judgement: Judgement }> = [];
      for (const message of messages) {
        judged.push({ message, judgement: await judge(message, config, signal) });
      }
      const settle = (isSent: boolean) =>
        host.settle(judged.map(({ message, judgement }) => tell(message, judgement, isSent)));
      const admitted = judged.flatMap(({ judgement }) =>
        judgement.kind === 'admitted' ? judgement : [],
      );
      if (admitted.length === 0) {
        settle(false);
        return undefined;
      }
      return {
        parts: admitted.flatMap(({ parts }) => parts),
        accept() {
          for (const message of admitted) message.record();
          settle(true);
        },
        giveBack: () => settle(false),
      };
    },
  };
}

/** The hooks have let it pass. It counts from `record` on. */
export interface AdmittedMessage extends Pick<ReadMessage, 'reads' | 'notices'> {
  kind: 'admitted';
  parts: Part[];
  record: () => void;
}

/** For a message that opens no turn: does with it what the conversation does with a prompt. */
export async function admitMessage(
  message: UserMessage,
  config: Config,
  signal: AbortSignal,
): Promise<AdmittedMessage | RefusedMessage> {
  const { request, reads, notices } = await readMessage(message, config, signal);
  const { displayText, attachmentReferences, onAccepted } = request;
  const parts = await preparePromptParts(request.parts, displayText, config);
  const prompt = partToString(parts);
  const verdict = await fireUserPromptSubmitHook(config, prompt, displayText, signal);
  if (verdict.blockedBecause !== undefined) {
    return { kind: 'refused', reason: verdict.blockedBecause };
  }
  if (verdict.context) parts.push({ text: wrapUserPromptSubmitContext(verdict.context) });
  const marked = markMessage(parts);
  const typed = message.displayText ?? message.text;
  return {
    kind: 'admitted',
    parts: marked,
    reads,
    notices,
    record() {
      noteTypedPrompt(config, typed);
      onAccepted?.();
      config
        .getChatRecordingService()
        ?.recordMidTurnUserMessage(marked, typed, undefined, attachmentReferences);
    },
  };
}

type Judgement = AdmittedMessage | RefusedMessage | { kind: 'needs_answer' };

async function judge(
  message: UserMessage,
  config: Config,
  signal: AbortSignal,
): Promise<Judgement> {
  try {
    // A file or a hook that hangs must not hold up the end of the turn.
    return await waitForAbortable(admitMessage(message, config, signal), signal);
  } catch (error) {
    logger.debug(`A message could not join the turn: ${getErrorMessage(error)}`);
    return { kind: 'needs_answer' };
  }
}

function tell<Message extends UserMessage>(
  message: Message,
  judgement: Judgement,
  isSent: boolean,
): MessageOutcome<Message> {
  if (judgement.kind !== 'admitted') return { message, ...judgement };
  const { reads, notices } = judgement;
  return isSent ? { message, kind: 'taken', reads, notices } : { message, kind: 'needs_answer' };
}

/** The model must not take it for a result of the tools that it stands behind. */
function markMessage(parts: readonly Part[]): Part[] {
  const [first, ...rest] = parts;
  if (first?.text === undefined) return [{ text: MARK }, ...parts];
  return [{ ...first, text: `${MARK}${first.text}` }, ...rest];
}

const MARK = '[Message from the user while you were working] ';
const logger = createDebugLogger('CONVERSATION');
