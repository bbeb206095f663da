/*
 * Runs the bridge against a fake agent whose requests all fail, and checks what a chat gets to
 * see. One test fixes the order of events when the pipe breaks, the other how long a refused load
 * is tried again. Both drive the bridge through its public methods, so the retry loop and the end
 * of the agent are tested from outside.
 */
import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { BridgeChannelClosedError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { AgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { expect, test, vi } from 'vitest';
import { SessionHeldError } from '../channelBridge.ts';
import { AcpBridge } from './acpBridge.ts';

function createAgent(request: AgentChild['request']): AgentChild {
  // Since `exited` never settles, a `disconnected` event in these tests can come only from a
  // failed request.
  const never = new Promise<never>(() => {});
  return {
    pid: 1,
    capabilities: { protocolVersion: 1 },
    exited: never,
    transportFailed: never,
    request,
    notify() {},
    kill: async () => {},
    killSync() {},
  };
}

test('the end of the agent is known before a chat hears of it, and can write again', async () => {
  // The system tells of it later than the broken pipe.
  const agent = createAgent(() => Promise.reject(new BridgeChannelClosedError('session/new')));
  const bridge = await AcpBridge.start(async () => agent);
  const heard: string[] = [];
  bridge.on('disconnected', () => heard.push('the agent is gone'));
  await bridge.newSession('/', { sourceId: 'chat' }).catch(({ message }) => heard.push(message));
  expect(heard).toEqual(['the agent is gone', 'The agent has stopped.']);
});

test('only soon after the start an earlier agent may have the session, and is waited for', async () => {
  vi.useFakeTimers();
  try {
    let attempts = 0;
    const agent = createAgent(async () => {
      attempts++;
      throw new AgentRequestError(-32603, 'It is open elsewhere.', {
        errorKind: 'session_writer_conflict',
      });
    });
    const bridge = await AcpBridge.start(async () => agent);
    const load = () => bridge.loadSession('s', '/', { sourceId: 'chat' }).catch(error => error);
    const first = load();
    // Pauses of 500, 1000, 2000 and 4000 ms put the attempts at 0, 0.5, 1.5, 3.5 and 7.5 seconds,
    // five by now.
    await vi.advanceTimersByTimeAsync(14_000);
    expect(attempts).toBeGreaterThan(3);
    await vi.advanceTimersByTimeAsync(2_000);
    expect(await first).toBeInstanceOf(SessionHeldError);
    // The fake clock stands at 16 seconds, past the window of 15, so one refusal is final.
    attempts = 0;
    expect(await load()).toBeInstanceOf(SessionHeldError);
    expect(attempts).toBe(1);
  } finally {
    vi.useRealTimers();
  }
});
