import { EventEmitter } from 'node:events';
import {
  type DaemonEventEnvelope,
  SESSION_EVENTS,
  STREAM_FRAMES,
} from '@tarn-code/acp-bridge/events/eventTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ChannelImage } from '../../inbound/envelope.ts';
import {
  type AgentCommand,
  type BtwAnswer,
  type ChannelBridge,
  type ChannelBridgeEvents,
  type PermissionResponse,
  type PromptAnswer,
  type PromptOptions,
  SessionLostError,
  type SessionOptions,
} from '../channelBridge.ts';
import { createChatPromptId, isChatPromptId } from '../promptIds.ts';
import { channelImageName, decodeChannelImage, normalizePromptImages } from '../promptImages.ts';
import { SessionAnswers } from '../sessionAnswers.ts';
import { DaemonPermissions } from './daemonPermissions.ts';
import type { DaemonSession, DaemonSessionRequest } from './daemonSession.ts';

export interface DaemonBridgeOptions {
  /** Fails with a `SessionGoneError` when a stored session is not there any more. */
  sessionFactory: (request: DaemonSessionRequest) => Promise<DaemonSession>;
  /** The answer to a prompt that an earlier process has sent. Waits while its turn runs. */
  recoverAnswer: (
    sessionId: string,
    promptId: string,
    /** Gets what the agent has asked meanwhile, and nobody has answered. */
    onQuestion: (data: unknown) => void,
  ) => Promise<string | undefined>;
  isLive: (sessionId: string) => Promise<boolean>;
  /** Gives the agent the tools for loops in a session. Without them the chat goes on. */
  offerLoopTools?: (sessionId: string) => Promise<void>;
}

/**
 * Each conversation is a session of the daemon, which the owner may watch and use as well. What he does there
 * stays between him and the agent.
 */
export class DaemonChannelBridge
  extends EventEmitter<ChannelBridgeEvents>
  implements ChannelBridge
{
  readonly supportsWorktrees = true;
  private readonly options: DaemonBridgeOptions;
  private readonly sessions = new Map<string, HeldSession>();
  /** Prompts of an earlier process. Their questions still go to the chat. */
  private readonly recovered = new Set<string>();
  private isStopped = false;
  private readonly permissions = new DaemonPermissions({
    bridge: this,
    findSession: sessionId => this.sessions.get(sessionId)?.client,
    reportFault: (text, data) => log(`${text} ${summarizeProtocolDetails(data)}`),
  });

  constructor(options: DaemonBridgeOptions) {
    super();
    this.options = options;
  }

  newSession(cwd: string, options: SessionOptions, bindingToken?: object): Promise<string> {
    return this.open({ ...options, cwd }, bindingToken);
  }

  async loadSession(
    sessionId: string,
    cwd: string,
    options: SessionOptions,
    bindingToken?: object,
  ): Promise<string> {
    return this.open({ ...options, cwd, sessionId }, bindingToken);
  }

  async prompt(
    sessionId: string,
    text: string,
    { displayText, images = [], promptId = createChatPromptId() }: PromptOptions = {},
  ): Promise<PromptAnswer> {
    const session = this.getSession(sessionId);
    const { client, answers, prompts } = session;
    const controller = new AbortController();
    prompts.set(promptId, controller);
    session.promptId = promptId;
    session.hasGap = false;
    answers.take();
    try {
      const pictures = await uploadImages(client, images);
      const content = [{ type: 'text', text }, ...pictures];
      const request = { promptId, content, ...(displayText !== undefined && { displayText }) };
      controller.signal.throwIfAborted();
      const { stopReason } = await client.prompt(request, controller.signal);
      const said = answers.take();
      // Some of it was said while there was no connection.
      const whole = session.hasGap ? await client.getAnswer(promptId) : undefined;
      return { text: whole ?? said, stopReason };
    } catch (error) {
      if (!controller.signal.aborted || error instanceof SessionLostError) throw error;
      // Chats read this, with the cause if there were one.
      throw new Error('The agent has stopped.');
    } finally {
      prompts.delete(promptId);
    }
  }

  async recoverAnswer(sessionId: string, promptId: string): Promise<string | undefined> {
    this.recovered.add(promptId);
    try {
      return await this.options.recoverAnswer(sessionId, promptId, data =>
        this.permissions.ask(sessionId, data),
      );
    } finally {
      this.recovered.delete(promptId);
    }
  }

  isLive(sessionId: string): Promise<boolean> {
    return this.options.isLive(sessionId);
  }

  /** The turn of another client goes on. */
  async cancelSession(sessionId: string): Promise<boolean> {
    const { client, prompts } = this.getSession(sessionId);
    const ended = await Promise.all([...prompts.keys()].map(id => client.withdraw(id)));
    return ended.includes(true);
  }

  async btw(sessionId: string, question: string, signal?: AbortSignal): Promise<BtwAnswer> {
    return { sessionId, answer: await this.getSession(sessionId).client.ask(question, signal) };
  }

  respondToPermission(requestId: string, response: PermissionResponse): Promise<boolean> {
    return this.permissions.respond(requestId, response);
  }

  async discardSession(sessionId: string, expectedBindingToken?: object): Promise<void> {
    const session = this.sessions.get(sessionId);
    // A newer attempt may have taken the session over.
    if (expectedBindingToken && session?.bindingToken !== expectedBindingToken) return;
    await this.unbind(sessionId)?.client.release();
  }

  /** The daemon ends it when the owner isn't there either. */
  async closeIfIdle(sessionId: string): Promise<boolean> {
    const session = this.sessions.get(sessionId);
    if (!session || session.prompts.size > 0 || this.permissions.hasOpen(sessionId)) return false;
    await this.discardSession(sessionId);
    return true;
  }

  getCommands(sessionId: string): readonly AgentCommand[] {
    return this.sessions.get(sessionId)?.answers.commands ?? [];
  }

  async waitForCommands(sessionId: string): Promise<void> {
    await this.sessions.get(sessionId)?.answers.waitForCommands();
  }

  /** The daemon and its sessions live on; only turns of the chats end. */
  async stop(): Promise<void> {
    this.isStopped = true;
    const clients = [...this.sessions.keys()].flatMap(sessionId => {
      const session = this.drop(sessionId, 'bridge_stopped');
      return session ? [session] : [];
    });
    const leave = async ({ client, prompts }: HeldSession) => {
      await Promise.allSettled([...prompts.keys()].map(id => client.withdraw(id)));
      await client.release();
    };
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise(resolve => {
      timer = setTimeout(resolve, LEAVE_MS);
    });
    await Promise.race([Promise.allSettled(clients.map(leave)), late]);
    clearTimeout(timer);
  }

  private async open(request: DaemonSessionRequest, bindingToken?: object): Promise<string> {
    const client = await this.options.sessionFactory(request);
    const { sessionId } = client;
    if (this.isStopped) {
      release(client);
      throw new Error('The connection to the daemon was closed meanwhile.');
    }
    if (request.sessionId !== undefined && request.sessionId !== sessionId) {
      release(client);
      throw new Error(`Daemon returned session ${sessionId} while loading ${request.sessionId}`);
    }
    const replaced = this.drop(sessionId, 'session_replaced');
    if (replaced) release(replaced.client);
    const session: HeldSession = {
      client,
      bindingToken,
      answers: new SessionAnswers(sessionId, this),
      life: new AbortController(),
      prompts: new Map(),
      promptId: undefined,
      hasGap: false,
      // What was said in a stored one before isn't known here.
      isShared: request.sessionId !== undefined,
    };
    this.sessions.set(sessionId, session);
    void this.pump(sessionId, session);
    // The first prompt may need them.
    await this.options.offerLoopTools?.(sessionId);
    return sessionId;
  }

  /** Changes nothing any more as soon as the session is held by another one, or by none. */
  private async pump(sessionId: string, session: HeldSession): Promise<void> {
    const isCurrent = () => this.sessions.get(sessionId) === session;
    let reason = 'stream_ended';
    try {
      for await (const event of session.client.events(session.life.signal)) {
        if (!isCurrent()) return;
        this.take(sessionId, session, event);
        if (event.type === SESSION_EVENTS.closed || event.type === SESSION_EVENTS.died) break;
      }
    } catch (error) {
      reason = getErrorMessage(error);
    }
    if (session.life.signal.aborted || !isCurrent()) return;
    this.drop(sessionId, reason);
    release(session.client);
  }

  private take(sessionId: string, session: HeldSession, event: DaemonEventEnvelope): void {
    const { type, data, promptId } = event;
    const { answers, prompts } = session;
    const isOurs = promptId !== undefined && prompts.has(promptId);
    const isUnasked = promptId === undefined;
    const isForChat =
      isOurs || (!isUnasked && (isChatPromptId(promptId) || this.recovered.has(promptId)));
    if (!isUnasked && !isForChat) session.isShared = true;
    switch (type) {
      case SESSION_EVENTS.update:
        if (isUnasked || (isOurs && promptId === session.promptId)) {
          answers.follow(readMember(data, 'update'), isOurs);
        }
        break;
      case SESSION_EVENTS.turnComplete:
        if (isUnasked && readText(data, 'promptId') === undefined) answers.endUnasked();
        break;
      case SESSION_EVENTS.permissionRequest:
        if (isUnasked ? session.isShared : !isForChat) break;
        // What was said so far stands before the question.
        answers.take();
        this.permissions.ask(sessionId, data, promptId);
        break;
      case SESSION_EVENTS.permissionResolved:
        this.permissions.settle(sessionId, data);
        break;
      case STREAM_FRAMES.stateResyncRequired:
        session.hasGap = true;
        break;
    }
  }

  private getSession(sessionId: string): HeldSession {
    const session = this.sessions.get(sessionId);
    if (!session) throw new Error('The agent has stopped.');
    return session;
  }

  private drop(sessionId: string, reason: string): HeldSession | undefined {
    const session = this.unbind(sessionId);
    if (session) this.emit('sessionDied', { sessionId, reason });
    return session;
  }

  private unbind(sessionId: string): HeldSession | undefined {
    const session = this.sessions.get(sessionId);
    if (!session) return undefined;
    this.sessions.delete(sessionId);
    this.permissions.forgetSession(sessionId);
    session.life.abort();
    for (const controller of session.prompts.values()) controller.abort();
    return session;
  }
}

interface HeldSession {
  client: DaemonSession;
  answers: SessionAnswers;
  bindingToken: object | undefined;
  /** Ends the reading of its events. */
  life: AbortController;
  /** Those of this process, until their turns have ended. */
  prompts: Map<string, AbortController>;
  /** The one that was sent last. */
  promptId: string | undefined;
  /** Events of the running prompt may be missing. */
  hasGap: boolean;
  /** Its owner may have sent prompts, too: then what nobody is known to have asked for may be his. */
  isShared: boolean;
}

async function uploadImages(
  client: DaemonSession,
  images: readonly ChannelImage[],
): Promise<object[]> {
  const uploaded: object[] = [];
  for (const [index, { data, mimeType }] of normalizePromptImages(images).entries()) {
    const name = channelImageName(mimeType, index);
    const decoded = decodeChannelImage(data);
    const problem = name === undefined ? `unknown type ${mimeType}` : decoded.problem;
    if (name === undefined || !decoded.bytes) log(`A picture is left out: ${problem}`);
    else uploaded.push(await client.upload(decoded.bytes, name, mimeType));
  }
  return uploaded;
}

function release(client: DaemonSession): void {
  client
    .release()
    .catch(error => log(`session ${client.sessionId} was not left: ${getErrorMessage(error)}`));
}

/** Names what a faulty event is about, and nothing of its content. */
function summarizeProtocolDetails(data: unknown): string {
  if (!isRecord(data)) return JSON.stringify({ type: typeof data });
  const known = Object.entries(data).filter(
    ([name, value]) => SUMMARIZED.includes(name) && typeof value === 'string',
  );
  return JSON.stringify(Object.fromEntries(known));
}

function log(text: string): void {
  writeStderrLineSafe(`[DaemonBridge] ${sanitizeLogText(text, 700)}`);
}

const SUMMARIZED: readonly string[] = ['requestId', 'sessionId', 'toolCallId', 'kind'];
const LEAVE_MS = 3_000;
