/*
 * Keeps track of which session each question of an agent belongs to, so that a chat's reply
 * reaches the right daemon session and its outcome is told to the chat. A question is pending once
 * asked, moves to the answered ones when a chat replies, and leaves both maps when the daemon
 * reports it settled or its session is forgotten. Data from the daemon is checked field by field
 * before anything is emitted, and what doesn't fit goes to reportFault.
 */
import type { EventEmitter } from 'node:events';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type {
  ChannelBridgeEvents,
  PermissionOption,
  PermissionRequestEvent,
  PermissionResponse,
} from '../channelBridge.ts';
import type { DaemonSession } from './daemonSession.ts';

type FindSession = (sessionId: string) => DaemonSession | undefined;

export interface PermissionsHost {
  bridge: Pick<EventEmitter<ChannelBridgeEvents>, 'emit'>;
  /**
   * Asked at the time of each reply, as the session may have been dropped since the question came.
   */
  findSession: FindSession;
  reportFault: (text: string, data: unknown) => void;
}

/** The questions of the agent that stand in the chats. Other clients of the daemon may answer them, too. */
export class DaemonPermissions {
  private readonly host: PermissionsHost;
  /** Each with its session. */
  private readonly pending = new Map<string, string>();
  /** Answered here. The daemon tells all of its clients how they were settled. */
  private readonly responded = new Map<string, string>();

  constructor(host: PermissionsHost) {
    this.host = host;
  }

  /**
   * Counts only questions still waiting for a reply; one answered here no longer keeps its session
   * open, even before the daemon confirms it.
   */
  hasOpen(sessionId: string): boolean {
    return [...this.pending.values()].includes(sessionId);
  }

  ask(sessionId: string, data: unknown, promptId?: string): void {
    const { bridge, reportFault } = this.host;
    const request = readPermissionRequest(sessionId, data);
    if (!request) {
      reportFault('Malformed daemon permission_request event', data);
      return;
    }
    // A process that takes over finds it among the open ones, and may be told of it, too.
    if (this.pending.has(request.requestId)) return;
    // Recorded before the events go out, so a listener that replies at once already finds the
    // question pending.
    this.pending.set(request.requestId, sessionId);
    bridge.emit('responseBoundary', sessionId);
    bridge.emit('permissionRequest', { ...request, promptId });
  }

  settle(sessionId: string, data: unknown): void {
    const { bridge, reportFault } = this.host;
    const requestId = readText(data, 'requestId');
    if (requestId === undefined) {
      reportFault('Malformed daemon permission_resolved event', data);
      return;
    }
    // Pending when another client answered it, responded when a chat did.
    const owner = this.pending.get(requestId) ?? this.responded.get(requestId);
    // The question of another client's prompt was never told here.
    if (owner === undefined) return;
    this.forget(requestId);
    if (owner !== sessionId) {
      const text = `Ignoring daemon permission_resolved for request ${requestId} from non-owning session ${sessionId}`;
      reportFault(text, data);
      return;
    }
    const outcome = parsePermissionOutcome(readMember(data, 'outcome'));
    if (outcome) bridge.emit('permissionResolved', { requestId, outcome });
    else reportFault('Malformed daemon permission_resolved outcome', data);
  }

  async respond(requestId: string, response: PermissionResponse): Promise<boolean> {
    const sessionId = this.pending.get(requestId);
    if (sessionId === undefined) return false;
    const session = this.host.findSession(sessionId);
    // Taken out before the request is sent, so a second reply made in the meantime gets false
    // instead of going to the daemon as well.
    this.forget(requestId);
    if (!session) return false;
    // The end of the question may be told before the answer to this request.
    this.remember(requestId, sessionId);
    try {
      const isTaken = await session.respondToPermission(requestId, response);
      if (!isTaken) this.responded.delete(requestId);
      return isTaken;
    } catch (error) {
      // The failure goes on to the caller, and no settlement is awaited for this reply any more.
      this.responded.delete(requestId);
      throw error;
    }
  }

  forgetSession(sessionId: string): void {
    for (const requests of [this.pending, this.responded]) {
      // A Map allows entries to be deleted while it is being walked.
      for (const [requestId, owner] of requests) {
        if (owner === sessionId) requests.delete(requestId);
      }
    }
  }

  private remember(requestId: string, sessionId: string): void {
    this.responded.set(requestId, sessionId);
    // A Map yields its keys in insertion order, so the first is the oldest. With 257 entries the
    // first pass deletes one, and the second sees 256 and returns.
    for (const oldest of this.responded.keys()) {
      if (this.responded.size <= MAX_RESPONDED) return;
      this.responded.delete(oldest);
    }
  }

  private forget(requestId: string): void {
    this.pending.delete(requestId);
    this.responded.delete(requestId);
  }
}

function readPermissionRequest(
  sessionId: string,
  data: unknown,
): PermissionRequestEvent | undefined {
  const requestId = readText(data, 'requestId');
  const toolCall = readMember(data, 'toolCall');
  const options = readMember(data, 'options');
  const isValid = readText(toolCall, 'toolCallId') !== undefined && Array.isArray(options);
  if (requestId === undefined || !isValid) return undefined;
  // One unreadable option spoils the whole request: of three given and two readable, the lengths
  // differ and nothing is returned. The chat thus never shows an incomplete choice.
  const known = options.flatMap(readOption);
  return known.length === options.length
    ? { requestId, sessionId, toolCall, options: known }
    : undefined;
}

/**
 * Gives a list of one or none, so that flatMap leaves out what can't be read. Only the optionId is
 * required; a missing name falls back to it, and a missing kind becomes an empty text.
 */
function readOption(given: unknown): PermissionOption[] {
  if (!isRecord(given) || typeof given['optionId'] !== 'string') return [];
  const { optionId, name, kind } = given;
  return [
    {
      optionId,
      name: typeof name === 'string' ? name : optionId,
      kind: typeof kind === 'string' ? kind : '',
    },
  ];
}

/**
 * A cancelled outcome needs nothing more, but a selected one counts only with its optionId:
 * 'selected' alone gives undefined.
 */
function parsePermissionOutcome(given: unknown): PermissionResponse['outcome'] | undefined {
  const outcome = readText(given, 'outcome');
  if (outcome === 'cancelled') return { outcome };
  const optionId = readText(given, 'optionId');
  return outcome === 'selected' && optionId !== undefined ? { outcome, optionId } : undefined;
}

/**
 * Bounds the memory for replies whose settlement never arrives. If one that was pushed out is
 * settled after all, it has no owner any more and is passed over silently.
 */
const MAX_RESPONDED = 256;
