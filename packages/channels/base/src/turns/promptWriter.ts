import type { PairingStore } from '../access/pairingStore.ts';
import { mayBeOverheard } from '../access/preflight.ts';
import { isSharedSession } from '../access/sharedSessions.ts';
import type { ChannelConfig } from '../config/channelConfig.ts';
import type { GroupHistory } from '../groups/groupHistory.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { MemoryFlow } from '../memory/memoryFlow.ts';
import { makePromptText } from './promptText.ts';

export interface PromptWriterOptions {
  config: ChannelConfig;
  memory: Pick<MemoryFlow, 'describeFor'>;
  groupHistory: Pick<GroupHistory, 'prepend'>;
  pairing: Pick<PairingStore, 'isApproved'>;
  /** What the agent has to know of the channel before all else. */
  introduce: () => ReadonlyArray<string | undefined>;
}

/** Puts together what the model reads of a message, and of what belongs to it. */
export class PromptWriter {
  private readonly options: PromptWriterOptions;
  /** They have heard who they are and how to behave. */
  private readonly instructedSessions = new Set<string>();

  constructor(options: PromptWriterOptions) {
    this.options = options;
  }

  async write(envelopes: readonly ChannelEnvelope[], sessionId: string): Promise<string> {
    const [first] = envelopes;
    if (!first) return '';
    const { config, memory, groupHistory, pairing, introduce } = this.options;
    const remembered = await memory.describeFor(envelopes);
    const text = makePromptText(envelopes, isSharedSession(config, first));
    const isKnown = this.instructedSessions.has(sessionId);
    this.instructedSessions.add(sessionId);
    const parts = [
      ...(isKnown ? [] : introduce()),
      remembered,
      groupHistory.prepend(text, first, senderId =>
        mayBeOverheard({ chatId: first.chatId, senderId }, { config, pairing }),
      ),
    ];
    return parts.filter(Boolean).join('\n\n');
  }

  forget(sessionId: string): void {
    this.instructedSessions.delete(sessionId);
  }
}
