/*
 * Connects the protocol's official client to a running daemon, over a web socket or over HTTP, and
 * plays the editor for a test. Incoming notifications and permission questions are gathered in
 * arrays that the test holds by reference, and `changes` is told so that a test can wait for them.
 * Requests go the other way over the same connection; the handshake is done before an editor is
 * handed out, so a session can be opened at once.
 */
import {
  type ClientConnection,
  client,
  type RequestPermissionRequest,
} from '@agentclientprotocol/sdk';
import { createHttpStream } from '@agentclientprotocol/sdk/experimental/http-client';
import { createWebSocketStream } from '@agentclientprotocol/sdk/experimental/ws-client';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { Changes } from '@tarn-code/testkit/conditions/changes';
import { WebSocket } from 'ws';
import type { TestDaemon } from './daemon.ts';
import { endAfterTest, home } from './scenario.ts';

export interface DaemonEditor {
  connection: ClientConnection;
  updates: Frame[];
  /** Questions that stand open in the editor. */
  questions: Frame[];
  /**
   * Told after an update, after a new question and after a question was cancelled.
   */
  changes: Changes;
  request: (method: string, params?: object) => Promise<Frame>;
  prompt: (sessionId: string, text: string) => Promise<Frame>;
  text: () => string;
  end: () => void;
}

/** An editor on any machine: the official library over its own client transports. */
export async function connectEditor(
  { url }: TestDaemon,
  transport: 'socket' | 'http',
  answer: (question: RequestPermissionRequest) => string | undefined = () => undefined,
  headers: Record<string, string> = {},
): Promise<DaemonEditor> {
  const updates: Frame[] = [];
  const questions: Frame[] = [];
  const changes = new Changes();
  const app = client({ name: 'test' })
    .onNotification('session/update', ({ params }) => {
      // Recorded before the signal, so whoever waits on `changes` finds the update already in the
      // list.
      updates.push(params.update);
      changes.changed();
    })
    .onRequest('session/request_permission', async ({ params, signal }) => {
      // Listed before `answer` is asked, so that function can already see the question among the
      // open ones.
      questions.push(params);
      changes.changed();
      const optionId = answer(params);
      // With an option id the question is closed at once. Undefined leaves it open, as with a user
      // who hasn't decided yet.
      if (optionId !== undefined) {
        // Found by identity, so the right one goes even when several are open: with A and B
        // listed, answering B leaves A.
        questions.splice(questions.indexOf(params), 1);
        return { outcome: { outcome: 'selected', optionId } };
      }
      // Stays pending until the request is aborted from outside, for example because the question
      // was settled elsewhere. The editor then takes it off its list and replies "cancelled".
      return new Promise(resolve => {
        signal.addEventListener('abort', () => {
          questions.splice(questions.indexOf(params), 1);
          changes.changed();
          resolve({ outcome: { outcome: 'cancelled' } });
        });
      });
    })
    .onNotification('*', () => {});
  // Replacing only the first "http" serves both schemes: "http:" becomes "ws:" and "https:"
  // becomes "wss:". The headers go with either transport.
  const stream =
    transport === 'http'
      ? createHttpStream(`${url}/acp`, { headers })
      : createWebSocketStream(`${url.replace('http', 'ws')}/acp`, {
          WebSocket: WebSocket as never,
          headers,
        });
  const connection = app.connect(stream);
  const request = (method: string, params: object = {}) =>
    connection.agent.request<Frame>(method, params);
  const end = () => void connection.close();
  // Registered before the handshake, so the connection is closed after the test even if that
  // fails.
  endAfterTest(async () => end());
  await request('initialize', { protocolVersion: 1, clientCapabilities: {} });
  return {
    connection,
    updates,
    questions,
    changes,
    request,
    // Completes only with the agent's answer to the whole prompt; the text arrives earlier,
    // through `updates`.
    prompt: (sessionId, text) =>
      request('session/prompt', { sessionId, prompt: [{ type: 'text', text }] }),
    // Joins the agent's pieces of all sessions on this connection, from its start on, since
    // updates are kept without their session id.
    text: () =>
      updates
        .filter(({ sessionUpdate }) => sessionUpdate === 'agent_message_chunk')
        .map(({ content }) => content.text)
        .join(''),
    end,
  };
}

/**
 * Opens the session in the test's project folder without tool servers and gives its id, which
 * `prompt` needs.
 */
export const newSession = async ({ request }: DaemonEditor): Promise<string> =>
  (await request('session/new', { cwd: home.project, mcpServers: [] }))['sessionId'];
