/*
 * Drives a bridge against a scripted agent in a child process, and checks how work for the whole
 * workspace behaves when discovery ends, when it never ends, when no agent runs and when an answer
 * is malformed. The scripted answers are keyed by protocol method, so a test decides what the
 * agent says at each step. Process ids tell whether an agent was kept, replaced or never started.
 * The last test needs no agent and calls the merge of statuses directly.
 */
import { createFakeAgent } from '@tarn-code/testkit/acp/fakeAcpAgent';
import { expect, onTestFinished, test } from 'vitest';
import { startAgentChild } from '../../process/agentChild.ts';
import { SERVE_CONTROL_EXT_METHODS, SERVE_STATUS_EXT_METHODS } from '../../protocol/extMethods.ts';
import { createAcpSessionBridge } from '../acpSessionBridge.ts';
import type { BridgeLimits } from '../bridgeState.ts';
import { mergeScopedStatus } from './workspaceMcpStatus.ts';

const { workspaceMcpReload, workspaceMemoryForget, workspaceSkillsRefresh } =
  SERVE_CONTROL_EXT_METHODS;
const { workspaceMcp } = SERVE_STATUS_EXT_METHODS;
const workspaceCwd = process.cwd();

function openBridge(answers: Record<string, object[]>, limits: Partial<BridgeLimits> = {}) {
  const lines: string[] = [];
  const bridge = createAcpSessionBridge({
    boundWorkspace: workspaceCwd,
    startAgent: client =>
      startAgentChild({
        ...createFakeAgent({ answers }),
        cwd: workspaceCwd,
        env: process.env,
        ...client,
      }),
    limits,
    log: line => lines.push(line),
  });
  // Registered inside the helper, so the agent is killed even when an expectation fails halfway.
  onTestFinished(() => bridge.killAllSync());
  return { bridge, lines };
}

test('an agent that has found its tool servers outlives the deadline, and all sessions hear of it', async () => {
  const states = ['in_progress', 'completed'].map(discoveryState => ({ discoveryState }));
  const answers = { [workspaceMcpReload]: [{ accepted: true }], [workspaceMcp]: states };
  // With a limit of 4,000 ms the first look comes after 3,000 ms and hears `in_progress`. The next
  // is due at the deadline, about 1,000 ms later, and hears `completed`. Below 3,000 ms there
  // would be no room for a second look.
  const { bridge } = openBridge(answers, { mcpDiscoveryTimeoutMs: 4_000 });
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd });
  const { agentPid } = bridge;
  await bridge.reloadWorkspaceMcp();
  for await (const { type } of bridge.subscribeEvents(sessionId, { lastEventId: 0 })) {
    if (type === 'mcp_discovery_completed') break;
  }
  expect(bridge.agentPid).toBe(agentPid);
});

test('one that never ends to look for them gets nothing new, and its sessions go on', async () => {
  const answers = {
    [workspaceMcpReload]: [{ accepted: true }],
    [workspaceMcp]: [{ discoveryState: 'in_progress' }],
  };
  // The limit is shorter than the polling interval, so the first look already falls on the
  // deadline, and `in_progress` leads straight to retirement.
  const { bridge, lines } = openBridge(answers, { mcpDiscoveryTimeoutMs: 100 });
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd });
  const { agentPid } = bridge;
  await bridge.reloadWorkspaceMcp();
  // The one active session is the one opened above. Waiting for this line makes sure that the
  // prompt below reaches an agent already marked for retirement.
  await expect.poll(() => lines.join()).toContain('deferring channel retirement until 1 active');
  const prompt = { prompt: [{ type: 'text', text: 'Go on' }] };
  expect(await bridge.sendPrompt(sessionId, prompt)).toMatchObject({ stopReason: 'end_turn' });
  await bridge.spawnOrAttach({ workspaceCwd });
  expect(bridge.agentPid).not.toBe(agentPid);
});

test('without an agent, looking starts none, and a command says what is missing', async () => {
  const { bridge } = openBridge({});
  expect(await bridge.getWorkspaceMcpToolsStatus('post')).toMatchObject({
    acpChannelLive: false,
    errors: [{ kind: 'mcp_tools', status: 'not_started' }],
  });
  await expect(bridge.invokeWorkspaceCommand(workspaceSkillsRefresh)).rejects.toMatchObject({
    status: 409,
    code: 'agent_not_running',
  });
  expect(bridge.agentPid).toBeUndefined();
});

test('what an agent says about forgotten memories is taken as a whole or not at all', async () => {
  // The first answer has no `touchedScopes`, so they are derived from its topics. The second has
  // one good entry and one with an unknown topic, which must sink the good one too.
  const entry = { topic: 'user', summary: 's', filePath: '/f' };
  const { bridge } = openBridge({
    [workspaceMemoryForget]: [
      { removedEntries: [entry], touchedTopics: ['user', 'project'] },
      { removedEntries: [entry, { ...entry, topic: 'gossip' }], touchedTopics: [] },
    ],
  });
  const forget = () => bridge.runWorkspaceMemoryForget({ query: 'all' });
  expect(await forget()).toMatchObject({ touchedScopes: ['user', 'project'] });
  await expect(forget()).rejects.toThrow('Malformed workspace memory forget response');
});

test('a look at one server leaves what is known of the others', () => {
  const server = (name: string, toolCount: number) => ({ name, toolCount });
  const previous = {
    discoveryState: 'completed',
    runtimeEpoch: 1,
    servers: [server('a', 1), server('b', 1)],
  };
  const current = {
    discoveryState: 'not_started',
    runtimeEpoch: 1,
    servers: [server('b', 2), server('c', 2)],
  };
  // Only `b` was refreshed: `a` keeps its count of 1, `b` moves to 2, and `c` is left out although
  // the agent names it.
  const merged = mergeScopedStatus(new Set(['b']), previous, current);
  expect(merged).toMatchObject({ ...previous, servers: [server('a', 1), server('b', 2)] });
  // Another epoch means another agent run, so nothing is merged and the very same object comes
  // back.
  const later = { ...current, runtimeEpoch: 2 };
  expect(mergeScopedStatus(new Set(['b']), previous, later)).toBe(later);
});
