/*
 * Opens a bridge for a test over a child process that plays the agent, and records what the bridge
 * asks of it. The wrapper put around the child's request notes method and parameters, then passes
 * the call on.
 */
import { onTestFinished } from 'vitest';
import { startAgentChild } from '../process/agentChild.ts';
import { createAcpSessionBridge } from './acpSessionBridge.ts';
import type { BridgeLimits } from './bridgeState.ts';

const workspaceCwd = process.cwd();

/** A bridge over a stand-in for the agent. `sent` is what that was asked. */
export function openTestBridge(
  program: { entryScript: string; args: string[] },
  limits: Partial<BridgeLimits> = {},
) {
  const sent: [method: string, params: object][] = [];
  const lines: string[] = [];
  const bridge = createAcpSessionBridge({
    boundWorkspace: workspaceCwd,
    async startAgent(client) {
      const child = await startAgentChild({
        ...program,
        cwd: workspaceCwd,
        env: process.env,
        ...client,
      });
      // Kept before request is replaced; the wrapper would otherwise call itself without end.
      const request = child.request.bind(child);
      child.request = (method, params, options) => {
        sent.push([method, params]);
        return request(method, params, options);
      };
      return child;
    },
    log: line => lines.push(line),
    limits,
  });
  // Runs also when the test fails, so the agents are ended then too.
  onTestFinished(() => bridge.killAllSync());
  return {
    bridge,
    sent,
    lines,
    count: (method: string) => sent.filter(([each]) => each === method).length,
    open: async (clientId?: string) =>
      (await bridge.spawnOrAttach({ workspaceCwd, clientId })).sessionId,
  };
}

export const testPrompt = { prompt: [{ type: 'text', text: 'hi' }] };
