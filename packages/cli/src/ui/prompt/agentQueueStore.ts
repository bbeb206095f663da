/*
 * Holds one store per agent that was asked for and renews its status whenever the open agents
 * change. Typed prompts either wait in that store's queue or go through one chain of deliveries to
 * the agent itself. Queue and draft of an agent are dropped together once it is no longer among
 * the open ones.
 */
import { isSettled } from '@tarn-code/core/agents/runtime/agentStatus';
import { getOpenAgents } from '@tarn-code/core/agents/runtime/openAgents';
import type { Config } from '@tarn-code/core/config/config';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { noteTypedPrompt } from '@tarn-code/core/engine/conversation/typedPrompts';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { StateStore } from '../../utils/stateStore.ts';
import type { AgentQueueState, AgentQueues } from './agentQueues.ts';

/** Follows the agents of a session, and keeps what the user has typed for each of them. */
export class AgentQueueStore implements AgentQueues {
  private readonly config: Config;
  private readonly showError: (text: string) => void;
  private readonly queues = new Map<string, StateStore<AgentQueueState>>();
  private readonly drafts = new Map<string, string>();
  /**
   * The end of the chain: each new delivery is hung behind it and then takes its place.
   */
  private deliveries: Promise<void> = Promise.resolve();

  constructor(config: Config, showError: (text: string) => void) {
    this.config = config;
    this.showError = showError;
    getOpenAgents(config).subscribe(() => this.follow());
  }

  readonly getAgent = (agentId: string): StateStore<AgentQueueState> => {
    const known = this.queues.get(agentId);
    if (known) return known;
    const queue = new StateStore<AgentQueueState>({
      status: undefined,
      streamingState: 'responding',
      queue: [],
    });
    this.queues.set(agentId, queue);
    this.follow();
    return queue;
  };

  /** One after the other, since hooks may take their time. */
  readonly enqueueMessage = (agentId: string, text: string): Promise<void> => {
    // A text that is refused does not hold up the next: `deliver` catches the error of the
    // admission itself.
    this.deliveries = this.deliveries.then(() => this.deliver(agentId, text));
    return this.deliveries;
  };

  private async deliver(agentId: string, text: string): Promise<void> {
    const { config } = this;
    try {
      const admitted = await admitText(text, config);
      // It counts like any other word of the user.
      noteTypedPrompt(config, text);
      // Asked for only after the wait, since agents may have come or gone during the admission.
      const open = getOpenAgents(config).get();
      open.find(agent => agent.agentId === agentId)?.say(admitted);
    } catch (error) {
      // A refused text comes back as the draft, unless another one is there already.
      if (!this.getDraft(agentId)) this.setDraft(agentId, text);
      this.showError(getErrorMessage(error));
    }
  }

  /** The agent gets it as soon as it has ended what it does. */
  type(agentId: string, text: string): void {
    const store = this.getAgent(agentId);
    const state = store.get();
    // A new array each time: `judgeAgentQueue` compares by identity, so a queue with one more
    // prompt no longer counts as delivered.
    store.set({ ...state, queue: [...state.queue, text] });
  }

  /** What is half typed when the user looks at somebody else. */
  getDraft(agentId: string): string {
    return this.drafts.get(agentId) ?? '';
  }

  setDraft(agentId: string, text: string): void {
    this.drafts.set(agentId, text);
  }

  private follow(): void {
    const open = getOpenAgents(this.config).get();
    for (const [agentId, store] of this.queues) {
      const status = open.find(agent => agent.agentId === agentId)?.agent.getStatus();
      if (status === undefined) {
        this.queues.delete(agentId);
        this.drafts.delete(agentId);
        continue;
      }
      const state = store.get();
      const streamingState = isSettled(status) ? 'idle' : 'responding';
      // Subscribers hear nothing where neither value differs. The queue array is handed on as it
      // is, so a change of status alone does not make a delivered queue look new.
      if (state.status !== status || state.streamingState !== streamingState) {
        store.set({ ...state, status, streamingState });
      }
    }
  }
}
