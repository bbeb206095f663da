import type { VoterContext } from '@tarn-code/acp-bridge/bridge/clients';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import type { AcpConnection } from './acpConnection.ts';
import type { AcpParams } from './acpParams.ts';
import type { DeliveryOutcome, FrameLane } from './frameLane.ts';
import type { SessionBinding } from './sessionBinding.ts';

/** What a method is answered with. */
export interface AcpCall {
  daemon: ServeDaemon;
  runtime: WorkspaceRuntime;
  connection: AcpConnection;
  params: AcpParams;
  /** Who asks, for the bridge. */
  context: VoterContext & { clientId: string };
  /** Aborted when the client takes the request back or goes away. */
  signal: AbortSignal;
  /** Follows a session, from the event on that the client has seen. */
  follow: (binding: SessionBinding, lastEventId: number) => void;
}

export interface SessionCall extends AcpCall {
  sessionId: string;
  binding: SessionBinding;
}

/** An answer that opens a session: its events come behind it. */
export class OpenedSession {
  /** A client that hears of the session only now has no stream for it yet. */
  readonly lane: FrameLane;
  readonly result: object;
  readonly onSent: (outcome: Promise<DeliveryOutcome>) => void;

  constructor(
    lane: FrameLane,
    result: object,
    onSent: (outcome: Promise<DeliveryOutcome>) => void,
  ) {
    this.lane = lane;
    this.result = result;
    this.onSent = onSent;
  }
}

/** A method about a session is answered only to those who have opened it. */
export type AcpMethod =
  | { kind: 'connection'; isNotification?: boolean; handle: (call: AcpCall) => unknown }
  | { kind: 'session'; isNotification?: boolean; handle: (call: SessionCall) => unknown };
