import type { EventEmitter } from 'node:events';
import type { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { ChannelImage } from '../inbound/envelope.ts';
import type { ChannelLoopMcpServer } from '../loops/loopMcpServer.ts';

/** How chats reach agents: through a child process, or through a daemon. */
export interface ChannelBridge
  extends Pick<EventEmitter<ChannelBridgeEvents>, 'on' | 'off' | 'once'> {
  /** Whether a session can have a git worktree of its own, and is found there again. */
  readonly supportsWorktrees?: boolean;
  /**
   * Gives the id of the session. The token names who asked for it: only he can take back what he no longer
   * needs.
   */
  newSession(cwd: string, options: SessionOptions, bindingToken?: object): Promise<string>;
  /**
   * Goes on with a stored session. Fails with a `SessionGoneError` when there is none any more, and with a
   * `SessionHeldError` when it is in other hands.
   */
  loadSession(
    sessionId: string,
    cwd: string,
    options: SessionOptions,
    bindingToken?: object,
  ): Promise<string>;
  prompt(sessionId: string, text: string, options?: PromptOptions): Promise<PromptAnswer>;
  /**
   * The answer to a prompt that an earlier process has sent, once it is there. Nothing when it is lost.
   * Missing where agents end with the service.
   */
  recoverAnswer?(sessionId: string, promptId: string): Promise<string | undefined>;
  /** Whether there was something to cancel. */
  cancelSession(sessionId: string): Promise<boolean>;
  /** Asks about the conversation, which never learns of it. */
  btw(sessionId: string, question: string, signal?: AbortSignal): Promise<BtwAnswer>;
  /** False when the question isn't open any more. */
  respondToPermission(requestId: string, response: PermissionResponse): Promise<boolean>;
  discardSession(sessionId: string, expectedBindingToken?: object): Promise<void>;
  /** Whether a session goes on without this process. Missing where none does. */
  isLive?(sessionId: string): Promise<boolean>;
  /** Closes a session in which nothing goes on, and tells whether it did. */
  closeIfIdle?(sessionId: string): Promise<boolean>;
  /** Offers the tools for loops to the agent. */
  registerLoopServer?(server: ChannelLoopMcpServer): void;
  /** The commands that the agent has offered last. */
  getCommands(sessionId: string): readonly AgentCommand[];
  /** Until the agent has offered some. */
  waitForCommands(sessionId: string): Promise<void>;
  stop(): Promise<void>;
}

export interface ChannelBridgeEvents {
  /** More of the answer to a running prompt. `isNext`: the agent has done something since the last words. */
  textChunk: [sessionId: string, text: string, isNext: boolean];
  /** What was said so far is complete: a question follows. */
  responseBoundary: [sessionId: string];
  toolCall: [event: ToolCallEvent];
  /** What the agent says unasked: of work in the background, or on its way to a goal. */
  backgroundResponse: [sessionId: string, text: string];
  sessionDied: [event: { sessionId: string; reason?: string }];
  /** The agent is gone, and every session with it. */
  disconnected: [];
  permissionRequest: [event: PermissionRequestEvent];
  permissionResolved: [event: PermissionResolvedEvent];
}

export interface SessionOptions {
  /** The name of the channel. */
  sourceId: string;
  approvalMode?: ApprovalMode;
  /** It works in a git worktree of its own, or not at all. */
  worktree?: true;
}

export interface PromptOptions {
  /** What the user has typed. */
  displayText?: string;
  /** By it, a later process can ask for the answer. */
  promptId?: string;
  images?: readonly ChannelImage[];
}

export interface BtwAnswer {
  sessionId: string;
  answer: string | undefined;
}

export interface PromptAnswer {
  /** Since the last boundary. */
  text: string;
  stopReason: string;
}

export interface AgentCommand {
  name: string;
  description: string;
  altNames?: readonly string[];
}

export interface ToolCallEvent {
  sessionId: string;
  toolCallId: string;
  kind?: string;
  title?: string;
  status?: string;
}

export interface PermissionRequestEvent {
  requestId: string;
  sessionId: string;
  /** For which the agent asks. Its turn may have ended long ago. */
  promptId?: string | undefined;
  toolCall: unknown;
  options: readonly PermissionOption[];
}

export interface PermissionResolvedEvent {
  requestId: string;
  outcome: PermissionResponse['outcome'];
}

export interface PermissionOption {
  optionId: string;
  name: string;
  kind: string;
}

export interface PermissionResponse {
  outcome: { outcome: 'cancelled' } | { outcome: 'selected'; optionId: string };
  /** To questions that want more than a yes, by their position. */
  answers?: Readonly<Record<string, string>>;
  /** Tells the model why it was refused. */
  message?: string;
}

/** No later attempt will find the session. */
export class SessionGoneError extends Error {
  override readonly name = 'SessionGoneError';
}

/**
 * The owner may have opened it in a terminal or in his browser, or have put it into the archive. Only a copy can
 * go on here.
 */
export class SessionHeldError extends Error {
  override readonly name = 'SessionHeldError';
  /** The session that the owner has begun in its place. */
  readonly successor: string | undefined;

  constructor(message: string, options: { cause: unknown; successor?: string | undefined }) {
    super(message, options);
    this.successor = options.successor;
  }
}

/** Something else has written the session, or taken its lock. Until it is opened anew it answers nobody. */
export class SessionLostError extends Error {
  override readonly name = 'SessionLostError';

  constructor() {
    super('Another program has changed our conversation. Please write that again.');
  }
}

export function isLostSessionCode(code: string | undefined): boolean {
  return code === 'session_writer_lost' || code === 'session_transcript_changed';
}

/** What agents and daemons call it. */
export function isHeldSessionCode(code: string | undefined): boolean {
  return code !== undefined && HELD_SESSION_CODES.has(code);
}

const HELD_SESSION_CODES: ReadonlySet<string> = new Set([
  'session_writer_conflict',
  // Nobody can tell whose lock it is, and no later attempt would get rid of it.
  'session_writer_unavailable',
  'session_archived',
  'session_conflict',
  'worktree_session_superseded',
]);
