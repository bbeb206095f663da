/*
 * Puts what a chat has stored into its prompts, and turns requests to remember, correct or forget
 * into changes of the store. Prompts get the entries that bear on the messages, picked through an
 * index that is cached for each store path. A wish found in an ordinary message is held as pending
 * and asked back; a later "yes" carries it out, while direct commands change the store at once.
 * Failures of the store are logged, and then either leave the prompt without memory or become the
 * reply.
 */
import { reportSafely } from '@tarn-code/core/telemetry/reportSafely';
import {
  type ChannelMemoryRecall,
  getTelemetryExport,
} from '@tarn-code/core/telemetry/sdk/telemetrySdk';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ChannelEnvelope, getTarget } from '../inbound/envelope.ts';
import { ANSWER_WORDS, type PermissionLocale } from '../permissions/permissionCopy.ts';
import { sanitizeDisplayText } from '../text/guards.ts';
import { getDisplayText } from '../turns/promptText.ts';
import { formatChannelMemoryContext, formatRelevantChannelMemoryContext } from './memoryContext.ts';
import {
  classifyMemoryIntent,
  type MemoryMutation,
  mayChangeMemory,
  readPlainRequest,
} from './memoryIntentClassifier.ts';
import {
  createChannelMemoryRecallIndex,
  type RecallIndex,
  selectRelevantChannelMemoryFromIndex,
} from './memoryRecall.ts';
import { ChannelMemoryStore } from './memoryStore.ts';
import { PendingMutations } from './pendingMutations.ts';

/** What the memory needs of its channel. */
export interface MemoryHost {
  /**
   * Picks the words that count as yes and no. The first of each list is shown in the question.
   */
  readonly locale: PermissionLocale;
  readonly stateFolder: string;
  /** Invites the writer of the message to answer. */
  askBack(envelope: ChannelEnvelope, text: string): Promise<void>;
  /** A question beside the conversation of the chat: no tools, no trace. */
  askBeside(envelope: ChannelEnvelope, question: string): Promise<string | undefined>;
  log(text: string): void;
}

/** What a chat wants to be remembered, and how its prompts get that. */
export class MemoryFlow {
  private readonly host: MemoryHost;
  /**
   * Filled by consider and emptied by takeAnswer, so both have to be called on the same flow.
   */
  private readonly pending = new PendingMutations();
  /** The one used last stands last. */
  private readonly indexes = new Map<string, { revision: string; index: RecallIndex }>();

  constructor(host: MemoryHost) {
    this.host = host;
  }

  /**
   * What a prompt should know of a chat, for messages that are read together. A turn that nobody watches gets
   * all of it.
   */
  async describeFor(envelopes: readonly ChannelEnvelope[]): Promise<string | undefined> {
    // The first message decides which store is read and whether all of it is told, so the messages
    // have to belong to one chat.
    const [envelope] = envelopes;
    if (!envelope) return undefined;
    const store = this.getStore(envelope);
    const recall = startRecall();
    try {
      if (envelope.syntheticText) {
        const entries = await store.list();
        const text = entries.map(entry => entry.text).join('\n');
        recall.end('none', entries.length);
        return entries.length > 0 ? formatChannelMemoryContext(text) : undefined;
      }
      const { index, cache } = await this.getIndex(store);
      const selected = selectRelevantChannelMemoryFromIndex(getDisplayText(envelopes), index);
      recall.end(cache, selected.length);
      return selected.length > 0 ? formatRelevantChannelMemoryContext(selected) : undefined;
    } catch (error) {
      // A memory that can't be read doesn't stop the turn: the prompt goes out without it, and the
      // look is counted as an error.
      recall.end('none', undefined);
      this.host.log(`the memory ${store.path} can't be read: ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  /** Each of these gives the reply. */
  async remember(envelope: ChannelEnvelope, fact: string): Promise<string> {
    return this.change(envelope, { kind: 'add', text: fact });
  }

  async list(envelope: ChannelEnvelope): Promise<string> {
    const store = this.getStore(envelope);
    try {
      const entries = await store.list();
      if (entries.length === 0) return 'I remember nothing for this chat.';
      return entries.map(({ id, text }) => `${id}: ${shorten(text)}`).join('\n');
    } catch (error) {
      return this.explain(store, error);
    }
  }

  /** By its id, or by words that only one entry holds. */
  async forget(envelope: ChannelEnvelope, what: string): Promise<string> {
    const store = this.getStore(envelope);
    try {
      const entries = await store.list();
      const words = what.toLowerCase();
      // An id wins over words. Ids are in small letters, so lowering the input also finds one that
      // was typed in capitals.
      const named = entries.filter(({ id }) => id === words);
      const found =
        named.length > 0 ? named : entries.filter(({ text }) => text.toLowerCase().includes(words));
      const [entry] = found;
      if (!entry) return 'I remember no such thing.';
      // Passes on the entry as it was read here. The store compares its text again under the lock,
      // so an entry that changed in between is not removed.
      if (found.length === 1) return await this.change(envelope, { kind: 'remove', entry });
      const lines = found.map(({ id, text }) => `${id}: ${shorten(text)}`);
      return ['Which one do you mean?', ...lines].join('\n');
    } catch (error) {
      return this.explain(store, error);
    }
  }

  /** True for a message that is about the memory and nothing else. What it wants has to be confirmed. */
  async consider(envelope: ChannelEnvelope): Promise<boolean> {
    // The word test comes first because it is cheap; what passes it costs a question to the model.
    if (envelope.syntheticText || !mayChangeMemory(envelope.text)) return false;
    let mutation: MemoryMutation | undefined;
    try {
      const entries = await this.getStore(envelope).list();
      const ask = (question: string) => this.host.askBeside(envelope, question);
      mutation = await classifyMemoryIntent(envelope.text, entries, ask);
    } catch (error) {
      // Reached when the store can't be read, the question fails or the reply holds no JSON
      // object. A missing reply counts as an empty one and ends here too. An action of "none"
      // doesn't throw, and the message goes on to the agent.
      mutation = readPlainRequest(envelope.text);
      // Otherwise the agent reads it like any other message.
      if (!mutation) this.host.log(`not known as a wish for the memory: ${getErrorMessage(error)}`);
    }
    if (!mutation) return false;
    const { yes, no } = ANSWER_WORDS[this.host.locale];
    const text = `${describeMutation(mutation)}\n${yes[0]} or ${no[0]}?`;
    // The mutation waits for an answer only once the question has been sent. When sending fails,
    // the error goes on to the caller.
    await this.pending.deliver(envelope, mutation, () => this.host.askBack(envelope, text));
    return true;
  }

  /** Whether the message is a "yes" or "no" that was meant for the memory. */
  isAnswer(envelope: ChannelEnvelope): boolean {
    // Looks without taking, so takeAnswer can still find the mutation afterwards.
    return this.readAnswer(envelope) !== undefined && this.pending.has(envelope);
  }

  /** Gives the reply to such a message. Nothing for all others. */
  takeAnswer(envelope: ChannelEnvelope): (() => Promise<string>) | undefined {
    const answer = this.readAnswer(envelope);
    // Any other message leaves the mutation waiting. An answer takes it out at once and not when
    // the returned function runs, so a second "yes" can't apply it again. A "no" drops it the same
    // way.
    const mutation = answer && this.pending.take(envelope);
    if (!mutation) return undefined;
    return async () =>
      answer === 'yes' ? this.change(envelope, mutation) : 'I leave my memory as it is.';
  }

  private readAnswer({ text }: ChannelEnvelope): 'yes' | 'no' | undefined {
    // "Yes!!" is read as "yes". The whole message has to be one of the words, so "yes, but later"
    // is no answer.
    const word = text
      .trim()
      .toLowerCase()
      .replace(/(?<![.!。！])[.!。！]+$/, '');
    const words = ANSWER_WORDS[this.host.locale];
    return (['yes', 'no'] as const).find(answer => words[answer].includes(word));
  }

  private async change(envelope: ChannelEnvelope, mutation: MemoryMutation): Promise<string> {
    const store = this.getStore(envelope);
    try {
      switch (mutation.kind) {
        case 'add': {
          const { text } = await store.add(mutation.text, envelope.senderId);
          return `I remember for this chat: ${shorten(text)}`;
        }
        case 'update': {
          const { entry } = mutation;
          // The text that was seen when the wish was classified goes along. If the entry has
          // changed before the "yes" came, the store refuses.
          const { text } = await store.update(entry.id, mutation.text, entry.text);
          return `I remember for this chat: ${shorten(text)}`;
        }
        case 'remove':
          await store.remove([mutation.entry]);
          return `I have forgotten: ${shorten(mutation.entry.text)}`;
      }
    } catch (error) {
      return this.explain(store, error);
    }
  }

  private explain({ path }: ChannelMemoryStore, error: unknown): string {
    this.host.log(`the memory ${path} is as it was: ${getErrorMessage(error)}`);
    return `My memory is as it was: ${getErrorMessage(error)}`;
  }

  private async getIndex(store: ChannelMemoryStore): Promise<FoundIndex> {
    // The revision has to be read before the entries. If the file changes between the two, the
    // newer entries stand under the older revision, and the next look builds the index again. The
    // other way round, old entries could pass as current.
    const revision = await store.getRevision();
    const known = this.indexes.get(store.path);
    const isKnown = known?.revision === revision;
    const index = isKnown ? known.index : createChannelMemoryRecallIndex(await store.list());
    // A Map keeps the order of insertion, and setting a known key doesn't move it. Deleting it
    // first puts it at the end, so the first key is the one unused for longest. With 100 indexes
    // kept, the 101st drops that one.
    this.indexes.delete(store.path);
    this.indexes.set(store.path, { revision, index });
    const [oldest] = this.indexes.keys();
    const isFull = this.indexes.size > CHANNEL_MEMORY_RECALL_CACHE_MAX_TARGETS;
    if (isFull && oldest !== undefined) this.indexes.delete(oldest);
    return { index, cache: isKnown ? 'hit' : 'miss' };
  }

  private getStore(envelope: ChannelEnvelope): ChannelMemoryStore {
    // Made anew for each call, since the store keeps nothing but its paths. The same target gives
    // the same path, under which the index is found again.
    return new ChannelMemoryStore(this.host.stateFolder, getTarget(envelope));
  }
}

interface FoundIndex {
  index: RecallIndex;
  cache: 'hit' | 'miss';
}

/** For the figures of a service whose owner has telemetry on. No count: the look has failed. */
function startRecall() {
  const startedAt = performance.now();
  return {
    end(cache: ChannelMemoryRecall['cache'], selectedCount: number | undefined) {
      const durationMs = performance.now() - startedAt;
      const found = selectedCount ? 'selected' : 'empty';
      // Zero and undefined both give "empty" in the line above, so a failed look has to be told
      // apart here.
      const result = selectedCount === undefined ? 'error' : found;
      const recall = { cache, result, durationMs, selectedCount: selectedCount ?? 0 } as const;
      reportSafely(() => getTelemetryExport()?.recordChannelMemoryRecallMetrics(recall));
    },
  };
}

function describeMutation(mutation: MemoryMutation): string {
  switch (mutation.kind) {
    case 'add':
      return `Shall I remember this for this chat: "${shorten(mutation.text)}"?`;
    case 'update':
      return `Shall I remember "${shorten(mutation.text)}" instead of "${shorten(mutation.entry.text)}"?`;
    case 'remove':
      return `Shall I forget "${shorten(mutation.entry.text)}"?`;
  }
}

function shorten(text: string): string {
  return sanitizeDisplayText(text, 500);
}

const CHANNEL_MEMORY_RECALL_CACHE_MAX_TARGETS = 100;
