import { BridgeChannelClosedError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { AgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { expect, test } from 'vitest';
import { AcpBridge } from './acpBridge.ts';

test('the end of the agent is known before a chat hears of it, and can write again', async () => {
  const never = new Promise<never>(() => {});
  const agent: AgentChild = {
    pid: 1,
    capabilities: { protocolVersion: 1 },
    // The system tells of it later than the broken pipe.
    exited: never,
    transportFailed: never,
    request: () => Promise.reject(new BridgeChannelClosedError('session/new')),
    notify() {},
    kill: async () => {},
    killSync() {},
  };
  const bridge = await AcpBridge.start(async () => agent);
  const heard: string[] = [];
  bridge.on('disconnected', () => heard.push('the agent is gone'));
  await bridge.newSession('/', { sourceId: 'chat' }).catch(({ message }) => heard.push(message));
  expect(heard).toEqual(['the agent is gone', 'The agent has stopped.']);
});
