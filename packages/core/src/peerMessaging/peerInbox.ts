/** The socket on which a session takes messages. */
import { chmod, lstat, mkdir, rmdir, unlink } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { sweepAround } from './orphanSockets.ts';
import {
  type AcceptedTokens,
  authKindOf,
  type PeerOrigin,
  toOrigin,
} from './peerAuthentication.ts';
import { createPace, serveConnection } from './peerConnection.ts';
import type { PeerFrame } from './peerFrames.ts';
import { probePeerSocketVerdict } from './sendPeerFrame.ts';
import {
  classify,
  classifyMkdirFailure,
  describeInboxFailure,
  HINT_IN_THE_WAY,
  HINT_TOO_LONG,
  InboxSetupError,
  type PeerInboxFailure,
  siblingOverflowFailure,
} from './setupFailures.ts';
import {
  listSocketPlaces,
  resolvePeerSocketCandidates,
  SOCKET_DIR_NAME,
  siblingSocketPath,
} from './socketPaths.ts';

export interface PeerInboxOptions extends AcceptedTokens {
  /** This one and no other. */
  socketPath?: string;
  take(frame: PeerFrame, origin: PeerOrigin): void;
}

export interface PeerInbox {
  readonly socketPath: string;
  close(): Promise<void>;
}

/** Nothing when there is no place for it. Why is kept for the user. */
export async function startPeerInbox(options: PeerInboxOptions): Promise<PeerInbox | undefined> {
  const places = options.socketPath ? [options.socketPath] : resolvePeerSocketCandidates();
  // With no place at all the loop below does not run, so the failure has to be there beforehand.
  let reported = places.length === 0 ? describeLackOfPlaces() : undefined;
  // One after the other, in order of preference: the first place that can be bound wins, and the
  // rest are not touched.
  for (const [index, path] of places.entries()) {
    const result = await bind(path, options);
    if ('server' in result) {
      // Forgets an earlier failure, so that the user is not shown a reason that no longer holds.
      lastFailure = undefined;
      if (index > 0) {
        logger.warn(
          `peer inbox bound at fallback path ${result.socketPath} after ${index} unusable candidate(s)`,
        );
      }
      if (process.platform !== 'win32') {
        // Not awaited: the inbox is ready without it, and a failed sweep is only logged.
        sweepAround(places, result.socketPath).catch(error =>
          logger.debug('Left-over sockets stay:', error),
        );
      }
      return createInbox(result);
    }
    logger.warn(`peer inbox could not bind at ${path} (${result.cause}): ${result.detail}`);
    // No other place would help here, so the loop ends, and this cause replaces one noted before.
    if (result.cause === 'unsupported_platform') {
      reported = result;
      break;
    }
    // Keeps the first failure, that of the preferred place, and only counts on. When three places
    // fail, the report has the cause of the first and 3 attempts.
    reported = { ...(reported ?? result), attempts: index + 1 };
  }
  lastFailure = reported;
  const reason = reported ? describeInboxFailure(reported) : '';
  logger.error(`cross-session messaging is OFF for this session: ${reason}`);
  return undefined;
}

/** Why the last start has failed. */
export function getPeerInboxFailure(): PeerInboxFailure | undefined {
  return lastFailure;
}

/**
 * One for the whole process: each start overwrites what the one before has left.
 */
let lastFailure: PeerInboxFailure | undefined;

function describeLackOfPlaces(): PeerInboxFailure {
  const [path = ''] = listSocketPlaces();
  const message = `${path || 'The path of the inbox'} is too long for a socket`;
  return classify(new InboxSetupError('path_too_long', message, HINT_TOO_LONG), path);
}

interface BoundServer {
  server: Server;
  sockets: Set<Socket>;
  socketPath: string;
}

/**
 * Tries the path itself, then the same path once a dead socket is cleared away, and last a sibling
 * name beside it. Failures of these steps come back as values, which lets the caller go on to the
 * next place.
 */
async function bind(
  path: string,
  options: PeerInboxOptions,
): Promise<BoundServer | PeerInboxFailure> {
  const folder = dirname(path);
  if (process.platform !== 'win32') {
    try {
      // Not recursive: a missing parent is reported and not created. The mode counts only for a
      // folder made here, so one that exists goes through the check below.
      await mkdir(folder, { mode: 0o700 });
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) return classifyMkdirFailure(error, path, folder);
    }
  }
  try {
    await assertOwnFolder(folder);
    return await listen(path, options);
  } catch (error) {
    // A path in use is the one error that does not end the attempt, as its owner may be gone.
    if (!hasErrorCode(error, 'EADDRINUSE')) return classify(error, path);
  }
  try {
    // A process that was killed had the same id.
    if ((await probePeerSocketVerdict(path)) === 'dead') {
      // Only after the verdict 'dead'. Removing the file of a living session would leave it
      // listening where nobody can reach it.
      await unlink(path);
      return await listen(path, options);
    }
  } catch (error) {
    // Between the removal and the new attempt another process may have taken the path. That leads
    // on to the sibling too.
    if (!hasErrorCode(error, 'EADDRINUSE')) return classify(error, path);
  }
  const sibling = options.socketPath ? undefined : siblingSocketPath(path);
  if (sibling) {
    return await listen(sibling, options).catch(error => classify(error, sibling));
  }
  return siblingOverflowFailure(path);
}

/** In a shared folder somebody else may have made it, and could then put his socket in our place. */
async function assertOwnFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  // lstat does not follow links, so a link to a folder is refused as no folder.
  const stats = await lstat(folder);
  if (!stats.isDirectory()) {
    throw new InboxSetupError('not_directory', `${folder} is no folder`, HINT_IN_THE_WAY);
  }
  // The mask keeps the bits of group and others: 0o755 leaves 0o055 and is refused, 0o700 leaves 0
  // and passes.
  if (stats.uid !== process.getuid?.() || (stats.mode & 0o077) !== 0) {
    throw new InboxSetupError('permission', `${folder} is open to other users`);
  }
}

async function listen(socketPath: string, options: PeerInboxOptions): Promise<BoundServer> {
  const sockets = new Set<Socket>();
  // One pace for all connections of this server, so that many senders together get no more than
  // one.
  const pace = createPace();
  const server = createServer(socket => {
    // The 33rd connection is closed at once and never enters the set. A place becomes free when a
    // socket closes.
    if (sockets.size >= MAX_CONNECTIONS) return void socket.destroy();
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    serveConnection(socket, {
      authenticate: token => {
        // Compared anew for each connection, with the controllers as readControllers gives them at
        // that moment.
        const kind = authKindOf(options, token);
        return kind && toOrigin(kind);
      },
      take: options.take,
      pace,
    });
  });
  await new Promise<void>((resolve, reject) => {
    // The listener has to be there before listen is called, or a path in use would end the process
    // instead of rejecting.
    server.once('error', reject).listen(socketPath, () => resolve());
  });
  // The first listener could only reject a promise that is already settled, and would swallow the
  // next error. The one that follows logs, and keeps later errors from being thrown.
  server.removeAllListeners('error');
  server.on('error', error => logger.warn('The peer inbox has failed:', error));
  // The interface keeps the process alive, and this must not.
  server.unref();
  // Until now only the folder has kept others out.
  if (process.platform !== 'win32') await chmod(socketPath, 0o600);
  return { server, sockets, socketPath };
}

const MAX_CONNECTIONS = 32;

function createInbox({ server, sockets, socketPath }: BoundServer): PeerInbox {
  let closed: Promise<void> | undefined;
  const close = async () => {
    // A server finishes closing only when its last connection has ended, so without this the wait
    // below could last until the senders fall silent.
    for (const socket of sockets) socket.destroy();
    await new Promise<void>(resolve => server.close(() => resolve()));
    await unlink(socketPath).catch(() => {});
    // rmdir takes only an empty folder. One that still holds another socket stays, and the error
    // is dropped.
    const folder = dirname(socketPath);
    // Made for this session alone.
    if (folder.includes(`${SOCKET_DIR_NAME}-`)) await rmdir(folder).catch(() => {});
    logger.debug(`peer inbox closed: ${socketPath}`);
  };
  // The promise is kept, so a second call waits for the same closing and does not start another.
  return { socketPath, close: () => (closed ??= close()) };
}

const logger = createDebugLogger('PEER_MESSAGING');
