/** The sending side of a connection, and the question whether anybody listens. */
import { connect } from 'node:net';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import {
  buildDeliveryStatusFrame,
  buildPeerAuthLine,
  type DeliveryStatusFields,
  type PeerFrame,
} from './peerFrames.ts';
import { isLocalIpcPath } from './socketPaths.ts';

export class PeerSendError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = 'PeerSendError';
    this.code = code;
  }
}

/** Done when the receiver has read the frame: the system would take the bytes for one that hangs, too. */
export function sendPeerFrame(socketPath: string, frame: PeerFrame, token?: string): Promise<void> {
  if (!isLocalIpcPath(socketPath)) {
    const message = `${socketPath} is no address on this machine`;
    return Promise.reject(new PeerSendError('EINVAL', message));
  }
  const lines = [...(token ? [buildPeerAuthLine(token)] : []), JSON.stringify(frame)];
  return new Promise((resolve, reject) => {
    const socket = connect({ path: socketPath, allowHalfOpen: true });
    const settle = (error?: PeerSendError) => {
      clearTimeout(timer);
      socket.destroy();
      if (error) reject(error);
      else resolve();
    };
    const timer = setTimeout(() => {
      settle(new PeerSendError('ETIMEDOUT', 'the session did not read the message'));
    }, READ_TIMEOUT_MS);
    const refuse = () => settle(new PeerSendError('EBUSY', 'the session closed the connection'));
    socket.on('error', error => {
      // It has closed its side without having read ours, as one with too many senders does.
      if (hasErrorCode(error, 'ECONNRESET', 'EPIPE')) return refuse();
      const code = 'code' in error && typeof error.code === 'string' ? error.code : 'EUNKNOWN';
      settle(new PeerSendError(code, getErrorMessage(error)));
    });
    // It says nothing, and closes its side when it has read ours to the end.
    socket.on('end', () => (socket.writableFinished ? settle() : refuse()));
    socket.resume();
    socket.end(lines.map(line => `${line}\n`).join(''));
  });
}

const READ_TIMEOUT_MS = 5_000;

/** Tells a sender what became of its message, if it can still be told. */
export async function sendDeliveryStatus(
  socketPath: string,
  fields: DeliveryStatusFields,
  token?: string,
): Promise<void> {
  try {
    await sendPeerFrame(socketPath, buildDeliveryStatusFrame(fields), token);
  } catch (error) {
    const { status } = fields;
    logger.debug(`delivery-status (${status}) to ${socketPath} failed: ${getErrorMessage(error)}`);
  }
}

export type SocketVerdict = 'alive' | 'dead' | 'unknown';

export function probePeerSocketVerdict(socketPath: string): Promise<SocketVerdict> {
  if (!isLocalIpcPath(socketPath)) return Promise.resolve('unknown');
  return new Promise(resolve => {
    const socket = connect(socketPath);
    const settle = (verdict: SocketVerdict) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(verdict);
    };
    const timer = setTimeout(() => settle('unknown'), PROBE_TIMEOUT_MS);
    timer.unref();
    socket.on('connect', () => settle('alive'));
    socket.on('error', error => {
      // Alive, but busy.
      if (hasErrorCode(error, 'EAGAIN', 'EBUSY')) return settle('alive');
      settle(hasErrorCode(error, 'ENOENT', 'ECONNREFUSED') ? 'dead' : 'unknown');
    });
  });
}

const PROBE_TIMEOUT_MS = 500;

const logger = createDebugLogger('PEER_MESSAGING');
