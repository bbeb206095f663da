import type {
  ChannelBridge,
  PermissionRequestEvent,
  PermissionResponse,
} from '../bridge/channelBridge.ts';
import { parseCommand } from '../commands/parseCommand.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import { sanitizeSenderName } from '../text/guards.ts';
import {
  type AskedMember,
  type PendingPermission,
  PendingPermissions,
} from './pendingPermissions.ts';
import {
  type AskedText,
  isMeantFor,
  type PermissionAnswer,
  readPermissionAnswer,
} from './permissionAnswers.ts';
import {
  approvalAlwaysOption,
  denialResponse,
  type PermissionDecision,
  permissionPresentationDecisions,
  permissionPresentationResponse,
} from './permissionChoices.ts';
import { ANSWER_WORDS, type PermissionLocale } from './permissionCopy.ts';
import { describeAnswers, describePermissionRequest } from './permissionPrompt.ts';
import {
  type PermissionPresentation,
  QuestionHeldError,
  type UserInputPresentation,
} from './presentations.ts';
import {
  describeUserQuestion,
  readChoice,
  readUserQuestions,
  type UserQuestion,
} from './questionPrompt.ts';

/** What the questions need of their channel. */
export interface PermissionHost {
  readonly locale: PermissionLocale;
  readonly longestQuestion: number;
  getBridge(): Pick<ChannelBridge, 'respondToPermission'>;
  /** For whom the agent works in the session. "nobody": the turn has begun by itself. */
  findAsked(sessionId: string, promptId?: string): AskedMember | 'nobody' | undefined;
  isSharedSession(target: AskedMember): boolean;
  /** The operator may have shut him out since he was asked. */
  isStillAdmitted(member: AskedMember): boolean;
  /** The operator lets the members ask, and allow nothing: with a "yes" to a plan, all that follows would be theirs. */
  readonly onlyAsks: boolean;
  /** The chat waits for what comes of its answer, though it may be nothing. */
  noteAnswer(sessionId: string, isAllowed: boolean): void;
  /** Behind all that the turn has said so far. Fails when it did not arrive. */
  sayInOrder(sessionId: string, send: () => Promise<void>): Promise<void>;
  /** Invites the member to answer, where the platform can do that. */
  sendQuestion(member: AskedMember, text: string): Promise<void>;
  presentPermission(presentation: PermissionPresentation): Promise<void>;
  /** False: each question is to be asked by a message. */
  presentUserInputRequest(presentation: UserInputPresentation): Promise<boolean>;
}

/** Something that a member has written, as an answer. */
export type MemberAnswer =
  | { kind: 'permission'; question: OpenQuestion; answer: PermissionAnswer; isMeant: boolean }
  | { kind: 'input'; question: OpenQuestion; text: string }
  /** The question is for another member, or it isn't clear which one is meant. */
  | { kind: 'unclear'; reply: string; isAsked: boolean };

export interface TakenAnswer {
  reply?: string;
  instead?: string;
  taskName?: string | undefined;
}

interface OpenQuestion extends AskedText {
  pending: PendingPermission;
  /** What is asked now, to be repeated. */
  repeat: () => Promise<void>;
  /** Only they answer it. */
  offered: readonly PermissionDecision[];
  /** Nothing while it is being sent. */
  shownAt: number | undefined;
  /** It has not arrived, and is asked anew when its member writes. */
  isHeld: boolean;
  isRepeated: boolean;
  hasHinted: boolean;
  /** Only for questions that want more than a yes. */
  input?: { questions: readonly UserQuestion[]; answers: Record<string, string>; index: number };
}

/** Brings the questions of the agent to the member for whom it works, and his answers back. */
export class PermissionDesk {
  private readonly host: PermissionHost;
  private readonly pending: PendingPermissions;
  private readonly questions = new Map<string, OpenQuestion>();

  constructor(host: PermissionHost) {
    this.host = host;
    this.pending = new PendingPermissions(() => host.getBridge());
  }

  /** Fails when no member can answer. Then the request has to be cancelled. */
  async ask(event: PermissionRequestEvent): Promise<void> {
    const { requestId, sessionId, promptId, options } = event;
    const member = this.host.findAsked(sessionId, promptId);
    if (!member) throw new Error('No member of a chat can answer this.');
    const isForOwner = this.host.onlyAsks && !readUserQuestions(event.toolCall);
    if (member === 'nobody' || isForOwner) {
      const message = isForOwner ? ONLY_ASKS : NOBODY_THERE;
      const refusal = { ...denialResponse(options), message };
      await this.host.getBridge().respondToPermission(requestId, refusal);
      return;
    }
    // From now on it is his, however long it takes to send it.
    const pending = this.pending.add(event, member);
    const question: OpenQuestion = {
      pending,
      text: '',
      isOvertaken: false,
      repeat: async () => {},
      offered: [],
      shownAt: undefined,
      isHeld: false,
      isRepeated: false,
      hasHinted: false,
    };
    this.questions.set(requestId, question);
    pending.onSettled(() => this.questions.delete(requestId));
    try {
      const questions = readUserQuestions(event.toolCall);
      if (questions) await this.askForInput(question, questions);
      else await this.askForPermission(question);
    } catch (error) {
      this.pending.remove(requestId, 'cancelled');
      throw error;
    }
  }

  /** The request has ended at the agent. Gives it when its chat doesn't know why. */
  end(requestId: string, isAnswered: boolean): PendingPermission | undefined {
    const pending = this.pending.get(requestId);
    // An answer from here tells its own end.
    if (!pending || pending.answering) return undefined;
    this.pending.remove(requestId, isAnswered ? 'resolved_outside_presenter' : 'cancelled');
    return pending;
  }

  endOf(sessionId: string, promptId?: string): void {
    this.pending.removeOf(sessionId, 'run_cancelled', promptId);
  }

  hasOpen(sessionId: string): boolean {
    return this.pending.hasOf(sessionId);
  }

  clear(): void {
    this.pending.clear();
  }

  /** The agent has said something else in the chat, or a colleague has. */
  noteSaid(chat: Pick<SessionTarget, 'chatId' | 'threadId'>, senderId?: string): void {
    for (const { requestId, member } of this.pending.listInChat(chat)) {
      const question = this.questions.get(requestId);
      // His own words ask him nothing.
      if (question && member.senderId !== senderId) question.isOvertaken = true;
    }
  }

  /** Who only says "yes" himself has not changed the subject. */
  noteMessage(envelope: ChannelEnvelope): void {
    const isAnswer = readPermissionAnswer(envelope.text, this.host.locale) !== undefined;
    if (!isAnswer) this.noteSaid(envelope, envelope.senderId);
  }

  /** Nothing for what is a message like any other. */
  readAnswer(envelope: ChannelEnvelope): MemberAnswer | undefined {
    const inChat = this.pending.listInChat(envelope);
    const isSaid = envelope.text.trim() !== '';
    if (inChat.length === 0 || !isSaid || isForSomebodyElse(envelope)) return undefined;
    const answer = readPermissionAnswer(envelope.text, this.host.locale);
    const own = inChat.filter(({ member }) => member.senderId === envelope.senderId);
    if (own.length === 0) return answer && this.refuseOthers(answer, inChat);
    const input = own
      .map(({ requestId }) => this.questions.get(requestId))
      .find(each => each?.input);
    const mayMeanAnother = answer !== undefined && own.length > 1;
    if (input && !mayMeanAnother && !parseCommand(envelope.text)) {
      const question = input.input?.questions[input.input.index];
      const choice = question && readChoice(envelope.text, question);
      // In a group he also talks to the others.
      const isForBot = !envelope.isGroup || envelope.isMentioned || envelope.isReplyToBot;
      if (choice === undefined && !isForBot) return undefined;
      return { kind: 'input', question: input, text: choice ?? envelope.text.trim() };
    }
    if (!answer) return undefined;
    const found = this.pending.find(envelope, answer.selector);
    if (found.kind === 'ambiguous') {
      const yes = ANSWER_WORDS[this.host.locale].yes[0];
      const words = found.numbers.map(number => `"${yes} ${number}"`).join(', ');
      const reply = `Several questions are open. Which one do you mean: ${words}?`;
      return { kind: 'unclear', isAsked: true, reply };
    }
    const question = found.kind === 'found' && this.questions.get(found.pending.requestId);
    if (!question) return { kind: 'unclear', isAsked: true, reply: 'There is no such question.' };
    if (question.input && answer.decision !== 'deny') {
      return { kind: 'unclear', isAsked: true, reply: 'This question wants more than a yes.' };
    }
    const isMeant = isMeantFor(question, answer, envelope);
    return { kind: 'permission', question, answer, isMeant };
  }

  /** What is left of the message for the agent and for which task, and what the chat has to read. */
  async take(answer: MemberAnswer): Promise<TakenAnswer> {
    if (answer.kind === 'unclear') return { reply: answer.reply };
    const { question } = answer;
    const { pending } = question;
    if (pending.settled) return { reply: ENDED };
    if (question.isHeld || isTooSoon(question, answer)) {
      question.isRepeated = true;
      await this.show(question);
      return {};
    }
    if (answer.kind === 'input') return this.takeInput(question, answer.text);
    const { decision, instead } = answer.answer;
    // To refuse does no harm.
    if (!answer.isMeant && decision !== 'deny') {
      question.isRepeated = false;
      await this.show(question);
      return {};
    }
    const response = permissionPresentationResponse(pending.options, decision);
    const isOffered = decision === 'deny' || question.offered.includes(decision);
    if (!response || !isOffered) return { reply: 'I have not offered this answer.' };
    // What he wants instead is answer enough.
    const isTaken = instead
      ? await this.pending.respond(pending, response)
      : await this.respond(pending, response, decision);
    if (!isTaken) return { reply: ENDED };
    return instead ? { instead, taskName: pending.member.taskName } : {};
  }

  /** Once for each question: its member has written something else, which has to wait. Gives the hint. */
  async remind(sessionId: string, envelope: ChannelEnvelope): Promise<string | undefined> {
    const waiting = this.pending
      .listInChat(envelope)
      .filter(each => each.sessionId === sessionId && each.member.senderId === envelope.senderId)
      .map(({ requestId }) => this.questions.get(requestId))
      .find(question => question && (question.isHeld || !question.hasHinted));
    if (!waiting) return undefined;
    if (waiting.isHeld) {
      await this.show(waiting);
      return undefined;
    }
    waiting.hasHinted = true;
    const { yes, no } = ANSWER_WORDS[this.host.locale];
    const choice = waiting.input ? '.' : `: ${yes[0]} or ${no[0]}?`;
    return `I come to that when you have answered my question${choice}`;
  }

  private async askForPermission(question: OpenQuestion): Promise<void> {
    const { host } = this;
    const { pending } = question;
    const { options, member, sessionId, toolCall } = pending;
    const text = describePermissionRequest(toolCall, host.longestQuestion);
    const decisions = permissionPresentationDecisions(options, host.locale);
    if (text === undefined || !decisions) {
      // Nobody can allow what he can't read, but in smaller steps it may go on.
      const message = `The member of the chat who has to allow this can read at most ${host.longestQuestion} characters of it there, and no keys. Do it in smaller steps. What can't be done so, only the owner of this machine can allow: say that in your answer.`;
      await this.pending.respond(pending, { ...denialResponse(options), message });
      return;
    }
    question.offered = decisions.map(({ kind }) => kind);
    const always = approvalAlwaysOption(options, host.locale);
    const isOnly = this.pending.listInChat(member).length === 1;
    const presentation: PermissionPresentation = {
      sessionId,
      member,
      text,
      decisions,
      hint: describeAnswers(decisions, {
        locale: host.locale,
        ...(always && { always: always.label }),
        ...(!isOnly && { number: pending.number }),
      }),
      decide: async decision => {
        const response = permissionPresentationResponse(options, decision);
        if (!response || !question.offered.includes(decision)) return false;
        return (await this.mayPress(pending)) && this.respond(pending, response, decision);
      },
      onSettled: listener => pending.onSettled(listener),
    };
    question.text = `${text}\n${presentation.hint}`;
    question.repeat = () => host.presentPermission(presentation);
    await this.show(question);
  }

  private async askForInput(
    question: OpenQuestion,
    questions: readonly UserQuestion[],
  ): Promise<void> {
    const { pending } = question;
    const { member, sessionId } = pending;
    let isPresented = false;
    await this.host.sayInOrder(sessionId, async () => {
      isPresented = await this.host.presentUserInputRequest({
        sessionId,
        member,
        questions,
        submit: async answers => (await this.mayPress(pending)) && this.submit(pending, answers),
        cancel: () => this.respond(pending, denialResponse(pending.options), 'deny'),
        onSettled: listener => pending.onSettled(listener),
      });
    });
    if (isPresented) return;
    const input = { questions, answers: {}, index: 0 };
    question.input = input;
    question.repeat = async () => {
      const current = questions[input.index];
      if (current) await this.host.sendQuestion(member, describeUserQuestion(current));
    };
    await this.show(question);
  }

  private async takeInput(question: OpenQuestion, text: string): Promise<{ reply?: string }> {
    const { pending, input } = question;
    const current = input?.questions[input.index];
    if (!input || !current) return {};
    input.answers[current.answerKey] = text;
    input.index++;
    if (input.index < input.questions.length) {
      question.isRepeated = false;
      await this.show(question);
      return {};
    }
    const isTaken = await this.submit(pending, input.answers);
    return isTaken ? {} : { reply: ENDED };
  }

  /** Buttons outlive the rights of the member who was asked. Without him, nobody can answer. */
  private async mayPress(pending: PendingPermission): Promise<boolean> {
    if (this.host.isStillAdmitted(pending.member)) return true;
    const refusal = { ...denialResponse(pending.options), message: SHUT_OUT };
    await this.pending.respond(pending, refusal);
    return false;
  }

  private submit(
    pending: PendingPermission,
    answers: Readonly<Record<string, string>>,
  ): Promise<boolean> {
    const response = permissionPresentationResponse(pending.options, 'allow_once');
    return response
      ? this.respond(pending, { ...response, answers }, 'allow_once')
      : Promise.resolve(false);
  }

  private async respond(
    pending: PendingPermission,
    response: PermissionResponse,
    decision: PermissionDecision,
  ): Promise<boolean> {
    this.host.noteAnswer(pending.sessionId, decision !== 'deny');
    return this.pending.respond(pending, response);
  }

  private async show(question: OpenQuestion): Promise<void> {
    question.shownAt = undefined;
    try {
      await this.host.sayInOrder(question.pending.sessionId, () => {
        question.isOvertaken = false;
        return question.repeat();
      });
      question.isHeld = false;
      question.shownAt = Date.now();
    } catch (error) {
      if (!(error instanceof QuestionHeldError)) throw error;
      question.isHeld = true;
    }
  }

  private refuseOthers(
    { isWord }: PermissionAnswer,
    inChat: readonly PendingPermission[],
  ): MemberAnswer | undefined {
    // In his own conversation a "yes" of another member may well mean something else.
    const question = inChat.find(({ member }) => !isWord || this.host.isSharedSession(member));
    if (!question) return undefined;
    const name = sanitizeSenderName(question.member.senderName ?? question.member.senderId);
    return { kind: 'unclear', isAsked: false, reply: `Only ${name} can answer this.` };
  }
}

/** He was still answering something else. A command can be meant for nothing else once the question is there. */
function isTooSoon({ shownAt, isRepeated }: OpenQuestion, answer: MemberAnswer): boolean {
  if (isRepeated) return false;
  if (shownAt === undefined) return true;
  const isCommand = answer.kind === 'permission' && !answer.answer.isWord;
  return !isCommand && Date.now() - shownAt < READING_MS;
}

/** In a group "ok" may answer a colleague. */
export function isForSomebodyElse(envelope: ChannelEnvelope): boolean {
  const { isGroup, isMentioned, isReplyToBot, isNoAnswer, referencedText } = envelope;
  if (isNoAnswer) return true;
  return isGroup && !isMentioned && !isReplyToBot && referencedText !== undefined;
}

const ENDED = 'This question has already ended.';
const ONLY_ASKS =
  'The members of this chat may only ask, so they can not allow this, nor have a plan carried out: that can the owner of this machine. Plan mode stays on. Answer with what you know, or with the plan.';
const NOBODY_THERE =
  'This prompt runs by itself, and nobody is there to answer. Do what you can without it, and say in your answer what you could not do.';
const SHUT_OUT =
  'The member who was asked may not talk to you any more, so nobody can allow this. End your work.';
/** Nobody reads a question faster. */
const READING_MS = 2_000;
