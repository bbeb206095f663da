/*
 * Takes one agent through responding, idle and failed, and watches its queue and what is sent. The
 * store is real; only enqueueMessage is a mock.
 */
import { expect, test, vi } from 'vitest';
import { StateStore } from '../../../utils/stateStore.ts';
import { type AgentQueueState, AgentQueuesContext } from '../../prompt/agentQueues.ts';
import { showView } from '../../testView.tsx';
import { AgentQueueFlusher } from './AgentQueueFlusher.tsx';

test('an agent gets its prompts as one message when it is idle, and none when it has ended', async () => {
  const agent = new StateStore<AgentQueueState>({
    status: 'running',
    streamingState: 'responding',
    queue: ['a', 'b', 'c'],
  });
  const enqueueMessage = vi.fn();
  showView(
    <AgentQueuesContext value={{ getAgent: () => agent, enqueueMessage }}>
      <AgentQueueFlusher agentId="1" />
    </AgentQueuesContext>,
  );
  // While the agent responds, its prompts stay where they are.
  await vi.waitFor(() => expect(agent.get().queue).toHaveLength(3));
  agent.set({ ...agent.get(), streamingState: 'idle' });
  await vi.waitFor(() => expect(enqueueMessage.mock.calls).toEqual([['1', 'a\nb\nc']]));
  // The queue is emptied here as well, but the count below stays at 1: 'd' was dropped, not sent.
  agent.set({ status: 'failed', streamingState: 'idle', queue: ['d'] });
  await vi.waitFor(() => expect(agent.get().queue).toEqual([]));
  expect(enqueueMessage).toHaveBeenCalledTimes(1);
});
