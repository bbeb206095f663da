import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { LlmClient } from '../client/llmClient.ts';
import type { Part } from '../content/contentTypes.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import type { ConversationOptions, RunningPrompt } from './conversation.ts';
import type { Inbox, InboxDelivery, InboxEntry } from './inbox.ts';

interface NewsOptions extends Pick<ConversationOptions, 'audience'> {
  config: Config;
  inbox: Inbox;
  getClient: () => LlmClient;
  longWaitMs?: number;
}

/** Brings what waits in the inbox to the model, and writes down what it got. */
export class NewsDelivery {
  private readonly options: NewsOptions;

  constructor(options: NewsOptions) {
    this.options = options;
  }

  /** What others have to say joins the results of tools. Nothing when the turn has ended meanwhile. */
  async joinResults(
    prompt: RunningPrompt,
    tell: (entries: readonly InboxEntry[]) => void,
  ): Promise<Part[] | undefined> {
    const { inbox, audience } = this.options;
    const { signal } = prompt.request;
    const deliveries = await inbox.takeDeliveries(signal);
    if (signal.aborted) {
      for (const delivery of deliveries.reverse()) delivery.giveBack();
      return undefined;
    }
    for (const delivery of deliveries) delivery.accept();
    const entries = inbox.takeForResults(audience !== 'user');
    if (entries.length > 0) tell(entries);
    return [
      ...deliveries.flatMap(({ parts }: InboxDelivery) => parts),
      ...(await this.read(entries, prompt)),
    ];
  }

  /** What came while nothing ran is known to the model from the next prompt on. */
  async noteOld(): Promise<void> {
    const { inbox, audience, getClient } = this.options;
    // In front of a user the others open turns of their own.
    const entries = audience === 'user' ? inbox.takeForPrompt() : inbox.takeForResults(true);
    for (const entry of entries) {
      const part = { text: wrapSystemReminder(await readNewsText(entry)) };
      getClient().addHistory({ role: 'user', parts: [part] });
      this.record(entry, part);
    }
  }

  /** What a run without a user goes on for. */
  takeOwed(): InboxEntry[] {
    const { inbox, audience } = this.options;
    return audience === 'none' ? inbox.takeForNextTurn(true) : [];
  }

  /** Empty as soon as no work owes the model a message. Else the next turn is for that. */
  async waitForOwed(signal: AbortSignal): Promise<InboxEntry[]> {
    const { inbox, audience, longWaitMs = LONG_WAIT_MS } = this.options;
    let waitsSince = Date.now();
    while (audience === 'none' && !signal.aborted) {
      const entries = this.takeOwed();
      if (entries.length > 0 || !inbox.hasPending()) return entries;
      if (Date.now() - waitsSince >= longWaitMs) {
        waitsSince = Date.now();
        if (inbox.noteLongWait()) continue;
      }
      await inbox.waitForChange(signal);
    }
    return [];
  }

  /** The model gets them with the next message of this prompt. */
  async read(entries: readonly InboxEntry[], prompt: RunningPrompt): Promise<Part[]> {
    const parts: Part[] = [];
    for (const entry of entries) {
      const part = { text: await readNewsText(entry) };
      this.record(entry, part, prompt);
      parts.push(part, ...(entry.media ?? []));
    }
    return parts;
  }

  private record(
    { kind, displayText, isRecorded, onDelivered }: InboxEntry,
    part: Part,
    prompt?: RunningPrompt,
  ): void {
    const recorder = this.options.config.getChatRecordingService();
    const permit = prompt?.goalTurn?.permit;
    if (isRecorded) logger.debug('News were recorded when they came.');
    else if (kind === 'goal' && permit) recorder?.recordGoalRuntimeMessage([part], permit);
    else if (kind === 'schedule') recorder?.recordCronPrompt([part], displayText);
    else recorder?.recordNotification([part], displayText);
    onDelivered?.();
  }
}

const LONG_WAIT_MS = 60_000;

async function readNewsText({ modelText }: InboxEntry): Promise<string> {
  return typeof modelText === 'string' ? modelText : await modelText();
}

const logger = createDebugLogger('CONVERSATION');
