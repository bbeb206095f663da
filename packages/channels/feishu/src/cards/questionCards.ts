/** The questions of the agent, as cards with buttons and fields. */
import type { SettlementReason } from '@tarn-code/channel-base/permissions/pendingPermissions';
import type {
  PermissionPresentation,
  UserInputPresentation,
} from '@tarn-code/channel-base/permissions/presentations';
import type { UserQuestion } from '@tarn-code/channel-base/permissions/questionPrompt';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { CardApi } from './cardApi.ts';
import { type Card, makeButton, makeMarkdown, makePlainText } from './cardBuilder.ts';
import { type CardWords, escapeCardMarkdown, toCardMarkdown } from './cardText.ts';

/**
 * Both kinds of card go out through `cards`. `sendFallback` is used by `present` alone;
 * `presentPermission` lets its failure reach the caller.
 */
export interface QuestionCardOptions {
  cards: CardApi;
  words: CardWords;
  /**
   * Limits only the questions shown by `present`. A permission card gets no timer here and stays
   * until it is settled, a response fails or the controller is disposed.
   */
  timeoutMs?: number;
  /** For a question that no card could show. */
  sendFallback: (chatId: string, text: string) => Promise<void>;
  onError: (operation: string, error: unknown) => void;
}

/** What a press on a card gets back at once, and what is done after that. */
export interface ClaimedAction {
  /**
   * Goes back to the platform without waiting for `deferred`. When `deferred` is absent, the press
   * changed nothing and a toast is the whole reply.
   */
  response: object;
  deferred?: () => Promise<void>;
}

type TerminalState = 'submitted' | 'cancelled' | 'expired';

/**
 * One open card. The record is in `byId` from the moment the card is sent until `finalize` or
 * `dispose` removes it, so a missing record means that the question has ended.
 */
interface QuestionRecord {
  senderId: string;
  messageId: string;
  /** A press was taken. The next ones come too late. */
  isClaimed: boolean;
  /** What the member has chosen. */
  answers: ReadonlyMap<string, string>;
  /**
   * Interprets a press without changing the record. `claim` makes the change, and only once this
   * has given an answer.
   */
  read: (action: unknown) => ReadAction;
  describe: (record: QuestionRecord) => string;
  expire: NodeJS.Timeout | undefined;
}

/**
 * `send` is not called while reading; it becomes the deferred part of the claim. `answers` is left
 * out for a cancelled question.
 */
type ReadAction =
  | { kind: 'answer'; answers?: ReadonlyMap<string, string>; send: () => Promise<boolean> }
  | { kind: 'incomplete'; text: string };

/**
 * Shows a question as a card and follows it to its end. `show` sends the card and registers a
 * record, `claim` accepts the first complete press of the asked member, and `finalize` replaces
 * the card with plain text. Settlement, timeout and a failed response can all lead to `finalize`;
 * the first one removes the record, and later ones find nothing to do.
 */
export class FeishuQuestionCardController {
  private readonly options: QuestionCardOptions;
  private readonly byId = new Map<string, QuestionRecord>();
  private count = 0;

  constructor(options: QuestionCardOptions) {
    this.options = options;
  }

  /** Fails when the card did not arrive. */
  async presentPermission(presentation: PermissionPresentation): Promise<void> {
    const { text, hint, decisions, decide } = presentation;
    const shown = toCardMarkdown(text);
    await this.show(presentation, {
      // The id travels in the value of each button and comes back with the press, which is how
      // `claim` finds the record.
      makeElements: id => [
        makeMarkdown(shown),
        ...decisions.map(({ kind, label }) => {
          const type = kind === 'deny' ? 'danger' : 'default';
          return makeButton({ label, type, value: { question: id, decision: kind } });
        }),
        makeMarkdown(toCardMarkdown(hint)),
      ],
      read: action => {
        const decision = readText(readMember(action, 'value'), 'decision');
        // The pressed value counts only if it is among the decisions offered on this card. An
        // unknown one gives a toast, and the card stays open.
        const chosen = decisions.find(({ kind }) => kind === decision);
        if (!chosen) return { kind: 'incomplete', text: this.options.words.unanswered };
        // Keeps the label, not the kind, because `describe` prints it under the text of the
        // request when the card is closed.
        const answers = new Map([['decision', chosen.label]]);
        return { kind: 'answer', answers, send: () => decide(chosen.kind) };
      },
      describe: ({ answers }) =>
        [shown, ...[...answers.values()].map(escapeCardMarkdown)].join('\n\n'),
    });
  }

  /** True also when the question could not be shown: its chat was told, and it was cancelled. */
  async present(presentation: UserInputPresentation): Promise<boolean> {
    const { questions, submit, cancel, member } = presentation;
    const { words, sendFallback, onError, timeoutMs = TIMEOUT_MS } = this.options;
    try {
      const id = await this.show(presentation, {
        makeElements: key => buildQuestionForm(questions, key, words),
        read: action => {
          // Cancel is looked for before the fields are read, since otherwise an empty form would
          // be refused as incomplete and the member could not leave it.
          if (readMember(readMember(action, 'value'), 'cancel') === true) {
            return { kind: 'answer', send: cancel };
          }
          const answers = readAnswers(questions, readMember(action, 'form_value'));
          if (!answers) return { kind: 'incomplete', text: words.unanswered };
          return { kind: 'answer', answers, send: () => submit(Object.fromEntries(answers)) };
        },
        describe: ({ answers }) => describeQuestions(questions, answers),
      });
      // The record can be gone already if the question was settled before this line runs. Then
      // there is nothing left to time.
      const record = this.byId.get(id);
      if (record) {
        const expire = () => {
          // Finalizing comes before `cancel`. The settlement that cancelling may bring would
          // otherwise close the card as cancelled, not as expired.
          this.finalize(id, 'expired');
          cancel().catch(error => onError('question response', error));
        };
        // `unref` keeps a waiting question from holding the process open.
        record.expire = setTimeout(expire, timeoutMs).unref();
      }
    } catch (error) {
      onError('question card', error);
      // The chat gets the questions as plain text, and the agent's request is then cancelled, as
      // no card is there to answer it.
      await sendFallback(member.chatId, fallbackText(questions, words));
      await cancel();
    }
    return true;
  }

  /** Nothing for a press on another card. */
  claim(event: unknown): ClaimedAction | undefined {
    const action = readMember(event, 'action');
    const id = readText(readMember(action, 'value'), 'question');
    // Without a question id the press belongs to some other card, so the caller can try elsewhere.
    // A known format with an unknown id is answered below as ended.
    if (id === undefined) return undefined;
    const { words, onError } = this.options;
    const record = this.byId.get(id);
    if (!record || record.isClaimed) return { response: makeToast('info', words.ended) };
    // In a group others can see the card too. The check comes before `read`, so their press
    // neither claims the question nor tells them what is unanswered.
    if (readText(readMember(event, 'operator'), 'open_id') !== record.senderId) {
      return { response: makeToast('error', words.onlyOther) };
    }
    const read = record.read(action);
    // Returns before the claim is set, so the member can fill in the rest and press again.
    if (read.kind === 'incomplete') return { response: makeToast('error', read.text) };
    record.isClaimed = true;
    // Stored before sending, because settlement may finalize the card while `send` is still
    // running, and the closing text reads these answers.
    record.answers = read.answers ?? new Map();
    const deferred = async () => {
      try {
        // On true the card is left to the settlement callback registered in `show`. False is
        // thrown into the catch below, so a refused answer and a failed call end alike: reported,
        // and the card closed as expired.
        if (await read.send()) return;
        throw new Error('Question response was no longer accepted');
      } catch (error) {
        onError('question response', error);
        this.finalize(id, 'expired');
      }
    };
    return { response: {}, deferred };
  }

  /**
   * Drops timers and records without touching the cards or cancelling the questions. A later press
   * on such a card gets the "ended" toast.
   */
  dispose(): void {
    for (const { expire } of this.byId.values()) clearTimeout(expire);
    this.byId.clear();
  }

  private async show(
    { member, onSettled }: Pick<PermissionPresentation, 'member' | 'onSettled'>,
    { makeElements, read, describe }: CardContent,
  ): Promise<string> {
    // The answer of an earlier service must not reach a question of this one.
    const id = `${process.pid}-${Date.now()}-${++this.count}`;
    const { chatId, senderId, sourceLabel } = member;
    const label = sourceLabel ? [makeMarkdown(escapeCardMarkdown(sourceLabel))] : [];
    const elements = [...label, ...makeElements(id)];
    // Sent before it is registered: if this fails, no record stays behind, and the error goes to
    // the caller.
    const messageId = await this.options.cards.send(chatId, makeCard(elements));
    this.byId.set(id, {
      senderId,
      messageId,
      isClaimed: false,
      answers: new Map(),
      read,
      describe: record =>
        [...(sourceLabel ? [escapeCardMarkdown(sourceLabel)] : []), describe(record)].join('\n\n'),
      expire: undefined,
    });
    // Registered after the record is stored, so that even a callback that comes at once finds a
    // card to close.
    onSettled(reason => this.finalize(id, toTerminalState(reason)));
    return id;
  }

  /** Takes the buttons away, and says how it has ended. */
  private finalize(id: string, state: TerminalState): void {
    const record = this.byId.get(id);
    if (!record) return;
    // Removed before the patch, which is not awaited. This makes a second call for the same id a
    // no-op.
    this.byId.delete(id);
    clearTimeout(record.expire);
    const { cards, words } = this.options;
    const text = `**${words.states[state]}**\n\n${record.describe(record)}`;
    void cards.patch(record.messageId, makeCard([makeMarkdown(text)]));
  }
}

interface CardContent {
  makeElements: (id: string) => object[];
  read: QuestionRecord['read'];
  describe: QuestionRecord['describe'];
}

export function makeToast(type: 'info' | 'error', content: string): object {
  return { toast: { type, content } };
}

/**
 * `update_multi` marks the card as shared, so that the patch in `finalize` changes it for everyone
 * who sees it.
 */
function makeCard(elements: object[]): Card {
  return { schema: '2.0', config: { update_multi: true }, body: { elements } };
}

/**
 * Never gives "expired"; that state comes only from the timer and from a failed response.
 */
function toTerminalState(reason: SettlementReason): TerminalState {
  return reason === 'resolved_outside_presenter' ? 'submitted' : 'cancelled';
}

/**
 * Builds the field names `choice_<answerKey>` and `words_<answerKey>`, which `readAnswers` looks
 * up again; change them in both places. An option is sent as its index, so its label can be cut or
 * formatted for display without affecting the answer. A question without options gets just the
 * text field.
 */
function buildQuestionForm(
  questions: readonly UserQuestion[],
  id: string,
  words: CardWords,
): object[] {
  const fields = questions.flatMap(question => {
    const { answerKey, options, isMultiple } = question;
    const choice = {
      tag: isMultiple ? 'multi_select_static' : 'select_static',
      name: `choice_${answerKey}`,
      placeholder: makePlainText(words.choose),
      options: options.map(({ label, description }, index) => ({
        text: makePlainText(description ? `${label}: ${description}` : label),
        value: String(index),
      })),
    };
    const input = {
      tag: 'input',
      name: `words_${answerKey}`,
      ...(options.length > 0 && { placeholder: makePlainText(words.ownWords) }),
    };
    return [
      makeMarkdown(describeQuestion(question)),
      ...(options.length > 0 ? [choice] : []),
      input,
    ];
  });
  const submit = makeButton({
    label: words.submit,
    type: 'primary',
    value: { question: id },
    isSubmit: true,
  });
  // The cancel button stands outside the form, and its value carries the flag that `read` checks.
  return [
    { tag: 'form', name: 'questions', elements: [...fields, submit] },
    makeButton({ label: words.cancel, value: { question: id, cancel: true } }),
  ];
}

/** By the key of each question. Nothing while one is open. */
function readAnswers(
  questions: readonly UserQuestion[],
  form: unknown,
): Map<string, string> | undefined {
  const answers = new Map<string, string>();
  for (const { answerKey, options } of questions) {
    // Spaces alone count as no text, because the trimmed string is empty and the choice is used
    // instead.
    const own = readText(form, `words_${answerKey}`)?.trim();
    const chosen = isRecord(form) ? form[`choice_${answerKey}`] : undefined;
    // A single choice arrives as one value and a multiple one as a list; `flat` makes both a list.
    // With options A, B and C, the values "0" and "2" give "A, C". No choice becomes index -1,
    // which matches no option and adds nothing.
    const labels = [chosen].flat().flatMap(index => options[Number(index ?? -1)]?.label ?? []);
    // Typed words replace the chosen options; they are not added to them.
    const answer = own || labels.join(', ');
    if (!answer) return undefined;
    answers.set(answerKey, answer);
  }
  return answers;
}

function describeQuestion({ header, question }: UserQuestion): string {
  const title = header ? `**${escapeCardMarkdown(header)}**\n` : '';
  return title + toCardMarkdown(question);
}

/**
 * Text for the closed card. An answered question shows its answer under the header; one that was
 * cancelled or expired unanswered shows the question itself.
 */
function describeQuestions(
  questions: readonly UserQuestion[],
  answers: ReadonlyMap<string, string>,
): string {
  return questions
    .map(({ header, question, answerKey }) => {
      const answer = answers.get(answerKey);
      const details = answer ? escapeCardMarkdown(answer) : toCardMarkdown(question);
      return `**${escapeCardMarkdown(header)}**\n${details}`;
    })
    .join('\n\n');
}

function fallbackText(questions: readonly UserQuestion[], words: CardWords): string {
  const lines = questions.map(
    ({ question, options }) => `- ${question}: ${options.map(({ label }) => label).join(', ')}`,
  );
  return [words.undelivered, ...lines].join('\n');
}

/**
 * Four and a half minutes, counted from when the card has been sent, unless the options give
 * another time.
 */
const TIMEOUT_MS = 270_000;
