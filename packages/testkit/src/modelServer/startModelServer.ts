import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { Changes } from '../conditions/changes.ts';
import { type ClientConnection, receiveRequest, watchConnection } from './clientConnection.ts';
import type { Protocol } from './protocol.ts';
import { protocols } from './protocols.ts';
import type { ModelRequest, ModelScript, ModelStep } from './scriptTypes.ts';
import { sendAnswer, sendResponse } from './sendAnswer.ts';
import { takeResponseStep, takeStep } from './takeStep.ts';

export interface ModelServer {
  /** The server itself; `baseUrl` is the one for clients of the OpenAI protocol. */
  url: string;
  baseUrl: string;
  /** Point `tarn` at this server, through one protocol or the other. Use one of them. */
  env: Record<'OPENAI_BASE_URL' | 'OPENAI_API_KEY' | 'OPENAI_MODEL', string>;
  anthropicEnv: Record<'ANTHROPIC_BASE_URL' | 'ANTHROPIC_API_KEY' | 'ANTHROPIC_MODEL', string>;
  vururiEnv: Record<'TARN_VURURI_BASE_URL' | 'VURURI_API_KEY' | 'VURURI_MODEL', string>;
  /** All that asked the model for an answer, refused ones too. */
  requests: readonly ModelRequest[];
  /** Model lists, embeddings, probes, unknown addresses. */
  otherRequests: readonly ModelRequest[];
  /** What the script still holds, without the steps that answer always. */
  readonly unansweredSteps: ModelStep[];
  addSteps(...steps: ModelStep[]): void;
  /** Begins anew, without script and requests, for the next test that shares it. */
  reset(): void;
  /** Lets answers go on that wait for this name, now and later. */
  release(hold: string): void;
  /** Waits for the n-th request, counted from 1. */
  waitForRequest(count: number, limitMs?: number): Promise<ModelRequest>;
  /** Gives the first value that is neither undefined nor false. Looks whenever a request changes. */
  waitUntil<T>(condition: () => T | undefined | false, limitMs?: number): Promise<T>;
  close(): Promise<void>;
}

/** Starts a server on loopback that answers as language models do, from a script. */
export async function startModelServer(
  given: ModelScript | ModelStep[] = [],
): Promise<ModelServer> {
  const script: ModelScript = Array.isArray(given) ? { steps: given } : given;
  const models = script.models ?? ['test-model'];
  const isStrict = script.strict !== false;
  const steps = [...script.steps];
  const requests: ModelRequest[] = [];
  const otherRequests: ModelRequest[] = [];
  const changes = new Changes();
  const releasedHolds = new Set<string>();
  const releases = new EventEmitter().setMaxListeners(0);
  let ids = 0;

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await receiveRequest(incoming);
    const protocol = protocols.find(({ owns }) => owns(request))!;
    request.system = protocol.readSystem(request);
    request.lastMessage = protocol.readLastMessage(request);
    const connection = watchConnection(request, response, () => changes.changed());

    const asksModel = protocol.asksModel(request);
    (asksModel ? requests : otherRequests).push(request);
    const step = asksModel
      ? chooseStep(protocol, request)
      : (takeResponseStep(steps, request, protocol) ?? answerWithoutModel(protocol, request));
    changes.changed();

    await play(protocol, request, step, connection);
    if (request.closedEarlyAt === undefined) request.answeredAt = Date.now();
    changes.changed();
  }

  function chooseStep(protocol: Protocol, request: ModelRequest): ModelStep {
    const refusal = isStrict
      ? (protocol.checkKey(request, script.apiKey) ?? protocol.check(request))
      : undefined;
    const step = refusal ? undefined : takeStep(steps, request, protocol);
    if (step) return step;
    const { status, error } = refusal ?? END_OF_SCRIPT;
    request.refusal = error.message;
    return { status, error };
  }

  function answerWithoutModel(protocol: Protocol, request: ModelRequest): ModelStep {
    if (request.method === 'HEAD') return { status: 200, body: '' };
    const body = protocol.answerWithoutModel(request, models);
    const refusal = isStrict && body ? protocol.checkKey(request, script.apiKey) : undefined;
    if (refusal) return refusal;
    if (body) return { status: 200, body };
    const message = `Unknown request URL: ${request.method} ${request.path}.`;
    return { status: 404, error: { message } };
  }

  async function play(
    protocol: Protocol,
    request: ModelRequest,
    step: ModelStep,
    connection: ClientConnection,
  ): Promise<void> {
    const { gone } = connection;
    const released = (hold: string) =>
      releasedHolds.has(hold) ? undefined : once(releases, hold, { signal: gone });
    try {
      if (step.hold) await released(step.hold);
      if (step.delayMs) await wait(step.delayMs, undefined, { signal: gone });
      if ('status' in step) await sendResponse(protocol, step, connection);
      else {
        const newId = () => String(++ids);
        await sendAnswer(protocol, request, step, connection, { newId, released });
      }
    } catch (error) {
      // A client that leaves ends the waiting for it, and that is all.
      if (!gone.aborted) throw error;
    }
  }

  const server = createServer((incoming, response) => {
    // A fault of the script, such as a predicate that throws, reaches the one who asked.
    answer(incoming, response).catch(error => {
      if (!response.headersSent) response.writeHead(400);
      response.end(String(error));
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port.');

  const url = `http://127.0.0.1:${address.port}`;
  const key = script.apiKey ?? 'test-key';
  const model = models[0] ?? '';
  const waitUntil: ModelServer['waitUntil'] = (condition, limitMs) =>
    changes.until(condition, { limitMs, describe: () => describeRequests(requests) });
  return {
    url,
    baseUrl: `${url}/v1`,
    env: { OPENAI_BASE_URL: `${url}/v1`, OPENAI_API_KEY: key, OPENAI_MODEL: model },
    anthropicEnv: { ANTHROPIC_BASE_URL: url, ANTHROPIC_API_KEY: key, ANTHROPIC_MODEL: model },
    vururiEnv: { TARN_VURURI_BASE_URL: url, VURURI_API_KEY: key, VURURI_MODEL: model },
    requests,
    otherRequests,
    get unansweredSteps() {
      return steps.filter(({ times }) => times !== 'always');
    },
    addSteps: (...more) => void steps.push(...more),
    reset() {
      steps.length = 0;
      requests.length = 0;
      otherRequests.length = 0;
      releasedHolds.clear();
    },
    release(hold) {
      releasedHolds.add(hold);
      releases.emit(hold);
    },
    waitForRequest: (count, limitMs) => waitUntil(() => requests[count - 1], limitMs),
    waitUntil,
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** A status that no client tries again, so that the test fails here and now. */
const END_OF_SCRIPT = {
  status: 400,
  error: { message: 'The script of the model server has no step left for this request.' },
};

function describeRequests(requests: ModelRequest[]): string {
  const lines = requests.map(
    ({ path, lastMessage, refusal }, at) =>
      `${at + 1}. ${path} ${JSON.stringify(lastMessage.slice(0, 100))}${refusal ? `, refused: ${refusal}` : ''}`,
  );
  return ['The model server had these requests:', ...lines].join('\n');
}
