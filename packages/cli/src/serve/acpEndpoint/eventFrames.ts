import { randomUUID } from 'node:crypto';
import {
  type DaemonEventEnvelope,
  SESSION_EVENTS,
  STREAM_FRAMES,
} from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { shapeForClient } from '../http/eventShaping.ts';
import type { AcpConnection } from './acpConnection.ts';
import { notificationFrame, requestFrame } from './jsonRpcFrames.ts';

/** Says the events of a session in the words of ACP. It has none for most of them. */
export class EventTranslator {
  private readonly connection: AcpConnection;
  private readonly sessionId: string;
  private readonly isTrusted: boolean;

  constructor(connection: AcpConnection, sessionId: string, isTrusted: boolean) {
    this.connection = connection;
    this.sessionId = sessionId;
    this.isTrusted = isTrusted;
  }

  translate(event: DaemonEventEnvelope): object | undefined {
    switch (event.type) {
      case SESSION_EVENTS.update:
        return this.isOwnWord(event)
          ? undefined
          : updateFrame(this.sessionId, event, this.isTrusted);
      case SESSION_EVENTS.permissionRequest:
        return askPermission(this.connection, this.sessionId, event.data);
      case SESSION_EVENTS.permissionResolved:
        return this.withdraw(readText(event.data, 'requestId'));
      case STREAM_FRAMES.clientEvicted:
      case STREAM_FRAMES.stateResyncRequired:
        this.connection.guard('ACP events were missed', this.sessionId);
        return undefined;
      default:
        return undefined;
    }
  }

  /** Editors show what their user has typed themselves. */
  private isOwnWord({ originatorClientId, data }: DaemonEventEnvelope): boolean {
    return (
      originatorClientId === this.connection.clientId &&
      readText(readMember(data, 'update'), 'sessionUpdate') === 'user_message_chunk'
    );
  }

  /** Another client was quicker. The library then closes its question. */
  private withdraw(bridgeRequestId: string | undefined): object | undefined {
    const { pending } = this.connection;
    const [id] = [...pending].find(([, asked]) => asked.bridgeRequestId === bridgeRequestId) ?? [];
    if (id === undefined) return undefined;
    pending.delete(id);
    return notificationFrame('$/cancel_request', { requestId: id });
  }
}

export function updateFrame(
  sessionId: string,
  event: DaemonEventEnvelope,
  isTrusted: boolean,
): object | undefined {
  const { data } = shapeForClient(event, isTrusted);
  const update = readMember(data, 'update') ?? data;
  return isRecord(update) ? notificationFrame('session/update', { sessionId, update }) : undefined;
}

/** `question`: its id, the call that it is about, and the answers among which the user chooses. */
export function askPermission(
  { pending }: AcpConnection,
  sessionId: string,
  question: unknown,
): object | undefined {
  const bridgeRequestId = readText(question, 'requestId');
  if (bridgeRequestId === undefined) return undefined;
  const id = randomUUID();
  pending.set(id, { sessionId, bridgeRequestId });
  const [toolCall, options] = ['toolCall', 'options'].map(name => readMember(question, name));
  return requestFrame(id, 'session/request_permission', { sessionId, toolCall, options });
}
