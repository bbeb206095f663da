import type { OutputSegment } from '@tarn-code/channel-base/replies/outputSegment';
import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { MAX_CARD_CHARS } from '../platform.ts';
import type { CardApi } from './cardApi.ts';
import { buildOutputCard, type CardOptions } from './cardBuilder.ts';
import { measureCardText, toCardMarkdown, truncateCardText } from './cardText.ts';
import type { OpenCards } from './openCards.ts';
import { stripTables } from './tables.ts';

export interface OutputCardHost {
  cards: CardApi;
  openCards: Pick<OpenCards, 'add' | 'remove'>;
  look: Pick<CardOptions, 'words' | 'collapsible' | 'collapsibleThreshold'>;
  /** For what no card can show. Fails when it did not arrive. */
  sendText: (chatId: string, text: string, sourceLabel?: string) => Promise<void>;
  log: (text: string) => void;
}

/** The work on one message of a member. */
export interface CardRun extends Pick<OutputSegment, 'runId' | 'sessionId' | 'target'> {
  title: string;
  /** Stands before the text: whose task it is, and who is answered in a group. */
  prefix: string;
  /** The same for messages. */
  sourceLabel: string | undefined;
}

interface OutputCard {
  run: CardRun;
  /** Nothing until the card stands in the chat. */
  messageId: string | undefined;
  text: string;
  timer: NodeJS.Timeout | undefined;
  /** The showing that goes on. At most one at a time. */
  work: Promise<void>;
  isWorking: boolean;
  /** More has come meanwhile. */
  isStale: boolean;
  /** From now on only the last showing counts. */
  isFinalizing: boolean;
  /** The platform takes no card here. */
  isAbandoned: boolean;
}

export type CardEnd = 'completed' | 'failed' | 'cancelled';

/** Cards in which answers grow. After a question of the agent the next words have a card of their own. */
export class OutputCards {
  private readonly host: OutputCardHost;
  private readonly open = new Map<string, OutputCard>();

  constructor(host: OutputCardHost) {
    this.host = host;
  }

  find(runId: string): CardRun | undefined {
    return this.open.get(runId)?.run;
  }

  start(run: CardRun): void {
    const card = makeCard(run);
    this.open.set(run.runId, card);
    this.schedule(card, CREATION_MS);
  }

  /** The work goes on, though nothing was said yet. */
  touch(runId: string): void {
    const card = this.open.get(runId);
    if (card && card.messageId === undefined) this.schedule(card, CREATION_MS);
  }

  add(runId: string, text: string): void {
    const card = this.open.get(runId);
    if (!card) return;
    card.text += text;
    if (card.messageId === undefined && !card.isWorking) {
      clearTimeout(card.timer);
      card.timer = undefined;
      this.schedule(card, 0);
    } else this.schedule(card, UPDATE_MS);
  }

  /** All that was said since the last question. Fails when it did not arrive. */
  async finish(runId: string, chatId: string, text: string): Promise<void> {
    const card = this.open.get(runId);
    if (card) {
      this.release(card);
      await card.work;
    }
    const prefix = card?.run.prefix ?? '';
    // What the card has no room for follows as messages.
    const limit = MAX_CARD_CHARS - prefix.length;
    const limits = { limit, measure: measureCardText };
    const [beginning, ...rest] = splitReply(toCardMarkdown(text), limits);
    const isShown =
      card && beginning !== undefined && (await this.showLast(card, prefix + beginning));
    if (!isShown && card?.messageId) await this.host.cards.delete(card.messageId);
    this.host.openCards.remove(card?.messageId);
    for (const part of isShown ? rest : [text]) {
      if (part.trim()) await this.host.sendText(chatId, part, card?.run.sourceLabel);
    }
  }

  /** A question comes: no card above it may look as if the agent worked. */
  async clearWaiting(sessionId: string): Promise<void> {
    const waiting = [...this.open.values()].filter(
      ({ run, text }) => run.sessionId === sessionId && !text.trim(),
    );
    for (const card of waiting) {
      this.release(card);
      await card.work;
      if (card.messageId) await this.host.cards.delete(card.messageId);
      this.host.openCards.remove(card.messageId);
    }
  }

  /** The run is over. What it left half said stays, with a word about its end. */
  async end(runId: string, end: CardEnd): Promise<void> {
    const card = this.open.get(runId);
    if (!card) return;
    this.release(card);
    this.open.delete(runId);
    await card.work;
    if (!card.messageId) return;
    await this.showEnd(card, card.messageId, end);
    this.host.openCards.remove(card.messageId);
  }

  private async showEnd({ run, text }: OutputCard, messageId: string, end: CardEnd): Promise<void> {
    const { look } = this.host;
    const isSilent = end === 'completed' && !text.trim();
    if (isSilent) return void (await this.host.cards.delete(messageId));
    const statusLabel = { completed: '', failed: look.words.failed, cancelled: look.words.stopped }[
      end
    ];
    const shown = this.makeText(run, text, statusLabel.length);
    const options = { ...look, title: run.title, text: shown, statusLabel };
    if (await this.host.cards.patch(messageId, buildOutputCard(options))) return;
    await this.host.cards.delete(messageId);
    const words = [text, statusLabel].filter(Boolean).join('\n\n');
    await this.host.sendText(run.target.chatId, words, run.sourceLabel);
  }

  dispose(): void {
    for (const card of this.open.values()) this.release(card);
    this.open.clear();
  }

  /** The next words of its run begin a new card. */
  private release(card: OutputCard): void {
    clearTimeout(card.timer);
    card.isFinalizing = true;
    this.open.set(card.run.runId, makeCard(card.run));
  }

  private schedule(card: OutputCard, ms: number): void {
    if (card.timer || card.isFinalizing || card.isAbandoned) return;
    card.timer = setTimeout(() => {
      card.timer = undefined;
      if (card.isWorking) card.isStale = true;
      else card.work = this.showGrowing(card);
    }, ms).unref();
  }

  /** Never fails. */
  private async showGrowing(card: OutputCard): Promise<void> {
    card.isWorking = true;
    do {
      card.isStale = false;
      await this.showOnce(card).catch(error =>
        this.host.log(`card update error: ${getErrorMessage(error)}`),
      );
    } while (card.isStale && !card.isFinalizing);
    card.isWorking = false;
  }

  private async showOnce(card: OutputCard): Promise<void> {
    const { cards, look, log } = this.host;
    const { run } = card;
    const statusLabel = look.words.working;
    const text = this.makeText(run, card.text, statusLabel.length + STATUS_FRAME_CHARS);
    const stopValue = { stop: run.runId };
    const options = { ...look, collapsible: false, title: run.title, text, statusLabel, stopValue };
    if (card.messageId === undefined) {
      try {
        card.messageId = await cards.send(run.target.chatId, buildOutputCard(options));
        this.host.openCards.add(card.messageId);
      } catch (error) {
        card.isAbandoned = true;
        log(`createStreamingCard failed: ${getErrorMessage(error)}`);
      }
      return;
    }
    const isShown = await cards.patch(card.messageId, buildOutputCard(options));
    if (isShown || card.isFinalizing) return;
    // The platform counts the tables of a card.
    const plain = stripTables(text, look.words.table);
    if (plain !== text)
      await cards.patch(card.messageId, buildOutputCard({ ...options, text: plain }));
  }

  private async showLast({ run, messageId, isAbandoned }: OutputCard, text: string) {
    const { cards, look, log } = this.host;
    const card = buildOutputCard({ ...look, title: run.title, text });
    if (messageId) return cards.patch(messageId, card);
    if (isAbandoned) return false;
    try {
      await cards.send(run.target.chatId, card);
      return true;
    } catch (error) {
      log(`createStreamingCard failed: ${getErrorMessage(error)}`);
      return false;
    }
  }

  private makeText({ prefix }: CardRun, text: string, reserve: number): string {
    const { earlierCut } = this.host.look.words;
    // All before that is cut off in any case.
    const end = toCardMarkdown(text.slice(-2 * MAX_CARD_CHARS));
    return prefix + truncateCardText(end, earlierCut, reserve + prefix.length);
  }
}

function makeCard(run: CardRun): OutputCard {
  return {
    run,
    messageId: undefined,
    text: '',
    timer: undefined,
    work: Promise.resolve(),
    isWorking: false,
    isStale: false,
    isFinalizing: false,
    isAbandoned: false,
  };
}

const CREATION_MS = 1_500;
const UPDATE_MS = 800;
/** A line, and signs around the words. */
const STATUS_FRAME_CHARS = 8;
