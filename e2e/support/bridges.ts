/*
 * Runs the agent bridge inside the test's own process, while the agent itself is a child started
 * from the built program and pointed at the scripted model. A test opens a bridge, creates
 * sessions on it and follows one of them; a follower gathers events in the background and works
 * out its answers from that list whenever it is asked. Home, model server and clean-up belong to
 * the running scenario, so a bridge has to be opened within a test.
 */
import { realpathSync } from 'node:fs';
import {
  type AcpSessionBridge,
  createAcpSessionBridge,
} from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import type { AcpSessionBridgeOptions } from '@tarn-code/acp-bridge/bridge/bridgeState';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { startAgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { endAfterTest, home, server } from './scenario.ts';

/** A bridge over the built agent, which is asked by the scripted model. It ends with the test. */
export function openBridge(options: Partial<AcpSessionBridgeOptions> = {}): TestBridge {
  // Links in the path are resolved once, so that the bridge, the agent's working directory and the
  // test compare one and the same spelling.
  const workspace = realpathSync(home.project);
  const bridge = createAcpSessionBridge({
    boundWorkspace: workspace,
    // Later entries win: the model server's variables replace those of the home, which replace
    // those of this process. What the bridge passes in `client` comes last and can replace any of
    // the three fields.
    startAgent: client =>
      startAgentChild({
        entryScript: tarnProgram,
        cwd: workspace,
        env: { ...process.env, ...home.env, ...server.env },
        ...client,
      }),
    log: () => {},
    ...options,
  });
  endAfterTest(() => bridge.shutdown());
  return Object.assign(bridge, { workspace });
}

export type TestBridge = AcpSessionBridge & { workspace: string };

/** All that one client of a session has been told, from now on. */
export function followSession(
  bridge: AcpSessionBridge,
  sessionId: string,
  options: Parameters<AcpSessionBridge['subscribeEvents']>[1] = {},
): Follower {
  const events: DaemonEventEnvelope[] = [];
  const subscription = bridge.subscribeEvents(sessionId, options);
  // Runs unawaited, so the caller gets its follower at once and `events` fills while the test goes
  // on. A subscription that throws makes `end` reject.
  const end = (async () => {
    for await (const event of subscription) events.push(event);
  })();
  return {
    events,
    end,
    find: type => events.filter(event => event.type === type),
    // Joined anew at each read, so it grows with `events`; destructuring it would keep only the
    // text up to that moment.
    get text() {
      return events.map(readAgentText).join('');
    },
  };
}

export interface Follower {
  events: DaemonEventEnvelope[];
  /** Completes when the session has ended. */
  end: Promise<void>;
  find: (type: string) => DaemonEventEnvelope[];
  /** What the agent has said. */
  readonly text: string;
}

/**
 * Gives an empty string for an event without data or of another kind, so the pieces "Hel" and "lo"
 * join to "Hello" whatever comes between them.
 */
function readAgentText({ data }: DaemonEventEnvelope): string {
  const { update } = (data ?? {}) as {
    update?: { sessionUpdate: string; content?: { text?: string } };
  };
  return update?.sessionUpdate === 'agent_message_chunk' ? (update.content?.text ?? '') : '';
}
