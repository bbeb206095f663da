/** What the model's tools need to see other sessions and to write to them. */
import { keepForWindow } from '../config/sessionState.ts';
import { readOwnSessionRecord } from '../sessions/sidecars/sessionRegistry.ts';
import {
  advertisablePeerAddress,
  getFullAddress,
  type IsReserved,
  resolvePeerTarget,
  suggestPeerNames,
} from './peerAddressing.ts';
import { listMessageablePeers, type PeerSessionInfo } from './peerDiscovery.ts';
import { buildUserFrame } from './peerFrames.ts';
import { getPeerInboxFailure } from './peerInbox.ts';
import { flattenPeerLabel } from './peerLabels.ts';
import { describeSendFailure, MAX_MESSAGE_LENGTH } from './peerTexts.ts';
import { refundPacedMessage, spendSendToken } from './sendPacer.ts';
import { PeerSendError, sendPeerFrame } from './sendPeerFrame.ts';
import {
  forgetSentPeerMessage,
  markSentPeerMessageUncertain,
  rememberSentPeerMessage,
} from './sentMessages.ts';

/** Where this session takes messages and receipts, as soon as it does. */
export const ownInboxOf = keepForWindow<{ address?: { socketPath: string; token: string } }>(
  () => ({}),
);

/**
 * The address is what the model hands back to sendToPeer; the description is just for reading.
 */
export interface ListedPeer {
  address: string;
  description: string;
}

export async function describePeers(
  config: object,
  isReserved: IsReserved,
): Promise<{ peers: ListedPeer[]; notice: string }> {
  // Without an inbox of its own this session could get neither answers nor receipts, so it is
  // shown no peers at all, and the notice says why.
  if (!ownInboxOf(config).address) return { peers: [], notice: describeClosedInbox() };
  const [own, peers] = await Promise.all([readOwnSessionRecord(), listMessageablePeers()]);
  // A peer without an address that can be advertised is left out, since the model could not write
  // to it.
  const listed = peers.flatMap(peer => {
    const address = advertisablePeerAddress(peer, peers, isReserved);
    return address === undefined
      ? []
      : [{ address, description: `to: ${JSON.stringify(address)} · session in ${peer.cwd}` }];
  });
  // Lets findTarget tell a session that has gone from an address that never existed. The set is
  // shared by the whole process and nothing is taken out of it.
  for (const { address } of listed) knownAddresses.add(address);
  const name = own ? flattenPeerLabel(own.name) : '';
  return {
    peers: listed,
    notice: `This session is called ${JSON.stringify(name)}. ${listed.length > 0 ? 'The other sessions are peers with users of their own, not workers of this one.' : 'No other session takes messages now.'}`,
  };
}

/** What the model has been given so far. */
const knownAddresses = new Set<string>();

/**
 * What sendToPeer needs for one message. The address is resolved again at each step, so it may
 * have gone stale since it was listed.
 */
export interface PeerLetter {
  address: string;
  text: string;
  /** The approval mode in which the user has looked at the text. Absent when nobody has. */
  reviewedIn?: string | undefined;
  isReserved: IsReserved;
}

/** Fails for an address that means no session, so that no user is asked about such a message. */
export async function assertPeer(
  config: object,
  { address, isReserved }: Pick<PeerLetter, 'address' | 'isReserved'>,
): Promise<void> {
  if (!ownInboxOf(config).address) {
    // A recorded failure is final enough to stop here. An inbox that is merely still opening
    // passes without any look at the address; sendToPeer checks both again.
    if (getPeerInboxFailure()) throw new Error(describeClosedInbox());
    // It will be open when the user has read the message.
    return;
  }
  // The result is not needed: the call is made for the errors it throws.
  findTarget(await listMessageablePeers(), address, isReserved);
}

/** Gives what the model is told. Fails with what it can do about it. */
export async function sendToPeer(config: object, letter: PeerLetter): Promise<string> {
  const { address, text, reviewedIn, isReserved } = letter;
  const own = ownInboxOf(config).address;
  if (!own) throw new Error(describeClosedInbox());
  // formatPeerEnvelope cuts above the same limit, so a longer text would lose its end there. Here
  // the model can still choose another way.
  if (text.length > MAX_MESSAGE_LENGTH) {
    throw new Error(
      'The message is too long for another session. Write the text to a file, and send a short message with its path.',
    );
  }
  const peers = await listMessageablePeers();
  const target = findTarget(peers, address, isReserved);
  const record = await readOwnSessionRecord();
  // The frame is built before pacing because it brings the message id under which the token, the
  // record and later the receipts are kept.
  const frame = buildUserFrame({
    from: own.socketPath,
    replyToken: own.token,
    fromName: record?.name,
    fromMode: reviewedIn,
    toSessionId: target.sessionId,
    content: text,
  });
  const { msgId } = frame;
  const { ipcPath, ipcToken } = target;
  // Takes the token before anything goes out. In the two refusals below nothing was spent or
  // remembered yet, so there is nothing to undo.
  const pacing = spendSendToken(ipcPath, target.sessionId, { messageId: msgId, text });
  if (pacing.kind === 'wait') {
    throw new Error(
      `Not sent: "${address}" takes a few messages at a time. Wait ${pacing.seconds} seconds, or put what you have to say into one message.`,
    );
  }
  if (pacing.kind === 'repeated') {
    throw new Error(`Not sent: "${address}" has this message already. Do not repeat it.`);
  }
  rememberSentPeerMessage(msgId, { address, ipcPath });
  try {
    await sendPeerFrame(ipcPath, frame, ipcToken);
  } catch (error) {
    const reason = describeSendFailure(error);
    // After a timeout the message may still be read. Its record stays, so that a late receipt can
    // settle it, and its token stays spent, so that the same text counts as repeated for a while.
    if (error instanceof PeerSendError && error.code === 'ETIMEDOUT') {
      markSentPeerMessageUncertain(msgId);
      throw new Error(`Perhaps not sent to "${address}": ${reason}`);
    }
    forgetSentPeerMessage(msgId);
    // Gives back the token, the text and the place in the burst: the model may try the same
    // message again at once.
    refundPacedMessage(ipcPath, msgId);
    throw new Error(`Not sent to "${address}": ${reason}`);
  }
  // Success means that the other session has read the frame, not that its user has accepted it.
  return `Sent to "${address}". Its user may look at the message first. An answer comes as a message of its own, and you are told if this one is not read, so do not wait or ask.`;
}

/**
 * Returns the one session that an address means, or throws an error that tells the model how to go
 * on: with the full addresses if several match, with the stale notice if the address was listed
 * before, and otherwise with similar names.
 */
function findTarget(
  peers: readonly PeerSessionInfo[],
  address: string,
  isReserved: IsReserved,
): PeerSessionInfo {
  const found = resolvePeerTarget(peers, address);
  if (found.kind === 'one') return found.peer;
  const quote = (names: readonly string[]) => names.map(name => JSON.stringify(name)).join(', ');
  if (found.kind === 'ambiguous') {
    throw new Error(
      `Several sessions are called "${address}". Use one of these: ${quote(found.matches.map(getFullAddress))}.`,
    );
  }
  // Borrows the wording for ENOENT, as if the sending itself had failed. The empty message of this
  // error is not seen, because the code has a text of its own.
  if (knownAddresses.has(address)) {
    throw new Error(
      `Not sent to "${address}": ${describeSendFailure(new PeerSendError('ENOENT', ''))}`,
    );
  }
  const similar = suggestPeerNames(peers, address, undefined, isReserved);
  const hint = similar.length > 0 ? `Did you mean ${quote(similar)}? ` : '';
  throw new Error(`Nobody has the address "${address}". ${hint}list_agents shows all there are.`);
}

/**
 * No recorded failure is taken to mean that the inbox is still opening, so this text suits just
 * callers that have found no address.
 */
function describeClosedInbox(): string {
  const failure = getPeerInboxFailure();
  return failure
    ? `Messages to other sessions are off, because this one could not open its inbox: ${failure.detail}. ${failure.hint}`
    : 'This session is still opening its inbox for other sessions. Try again in a moment.';
}
