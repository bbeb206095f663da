/*
 * Sets up the receiving side of messages between sessions. A frame that reaches the inbox goes to
 * the receipt reader if it is a control frame and to the gate otherwise; the gate delivers through
 * PeerMessaging, whose submit function puts the message into the conversation's inbox. A set of
 * message ids tracks what has been accepted but not yet delivered, and limits it. The parts refer
 * to each other through callbacks, so submit is attached before the inbox starts to listen, and
 * the address is published last.
 */
import { randomBytes } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import { keepForWindow } from '@tarn-code/core/config/sessionState';
import { getInbox } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { readPeerControllerRegistrySync } from '@tarn-code/core/peerMessaging/controllerRegistry';
import { DropReceiptCoalescer } from '@tarn-code/core/peerMessaging/dropReceipts';
import { parseHeldExpiry } from '@tarn-code/core/peerMessaging/heldExpiry';
import { InboundGate } from '@tarn-code/core/peerMessaging/inboundGate';
import { createReceiptReader } from '@tarn-code/core/peerMessaging/incomingReceipts';
import { PeerAdmission } from '@tarn-code/core/peerMessaging/peerAdmission';
import { startPeerInbox } from '@tarn-code/core/peerMessaging/peerInbox';
import { sendDeliveryStatus } from '@tarn-code/core/peerMessaging/sendPeerFrame';
import { ownInboxOf } from '@tarn-code/core/peerMessaging/sendToPeer';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { rememberUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { createDropNotices } from './dropNotices.ts';
import { inboundPolicyScope } from './inboundPolicyScope.ts';
import { MAX_ACCEPTED_BACKLOG, PeerMessaging, type SubmitPeerMessage } from './peerMessaging.ts';
import { publishPeerMessagingEnv } from './peerMessagingEnv.ts';

/** For commands that show and decide what has come. Empty when the user has not switched it on. */
export const peerMessagingOf = keepForWindow<{ messaging?: PeerMessaging }>(() => ({}));

/**
 * Lets other sessions write to this one. Whatever fails, the session goes on. `showReceipt` gets a line
 * about messages that this session has written.
 */
export async function createPeerMessaging(
  config: Config,
  settings: LoadedSettings,
  showReceipt: (line: string) => void,
): Promise<PeerMessaging> {
  const conversation = getInbox(config);
  // Read at each call, because the session id can change while this window lives on.
  const getSessionId = () => config.getSessionId();
  const dropReceipts = new DropReceiptCoalescer(({ target, reason, droppedMsgIds }) => {
    const { from = '', msgId, replyToken } = target;
    const fields = { status: 'dropped', dropReason: reason, droppedMsgIds } as const;
    // messaging is declared further down. That works because this runs later, as a callback, and
    // must stay so.
    const own = messaging.inbox?.socketPath;
    return sendDeliveryStatus(from, { ...fields, origMsgId: msgId, from: own }, replyToken);
  });
  const noteDrop = createDropNotices(notice => messaging.emitDropped(notice));
  const gate = new InboundGate({
    admission: new PeerAdmission(),
    getSessionId,
    // Settings are looked up at each question, so a changed policy needs no new gate.
    getPolicy: () => ({
      value: settings.merged.agents?.crossSessionInbound,
      scope: inboundPolicyScope(settings),
    }),
    getHeldExpiryMs: () => parseHeldExpiry(settings.merged.agents?.crossSessionHeldExpiry),
    deliver: (frame, origin) => messaging.deliver(frame, origin),
    report: (frame, status) => messaging.report(frame, status),
    reportDropped: (frame, reason, origin) => dropReceipts.note(frame, origin, reason),
    onDropped: noteDrop,
  });

  const waiting = new Set<string>();
  const messaging: PeerMessaging = new PeerMessaging({
    gate,
    dropReceipts,
    getSessionId,
    getQueuedPeerCount: () => waiting.size,
    withdrawAddress: () => config.updateSessionRegistryIpcPath(),
  });
  const submit: SubmitPeerMessage = message => {
    const { msgId, modelText, displayText } = message;
    // They would push out the results of the session's own work.
    if (waiting.size >= MAX_ACCEPTED_BACKLOG) return false;
    // Entered before the conversation gets the entry, so that a callback which runs within add can
    // already take the id out again.
    waiting.add(msgId);
    // Asked when the entry is about to be used. A message that is no longer for this session gives
    // up its place among the waiting ones here, since it won't be delivered.
    const isWanted = () => {
      const isForUs = messaging.drainQueuedFrame(message);
      if (!isForUs) waiting.delete(msgId);
      return isForUs;
    };
    const onDelivered = () => void waiting.delete(msgId);
    const entry = { kind: 'peer', modelText, displayText, isWanted, onDelivered } as const;
    const isTaken = conversation.add(entry);
    // A refused entry must free its place, otherwise refusals would add up until the backlog limit
    // blocks every message.
    if (!isTaken) waiting.delete(msgId);
    return isTaken;
  };
  messaging.attach(submit);
  peerMessagingOf(config).messaging = messaging;

  let sessionId = getSessionId();
  conversation.subscribe(() => {
    // The inbox calls for other changes too; the gate hears of it just when the id differs from
    // the last one seen.
    if (sessionId === getSessionId()) return;
    sessionId = getSessionId();
    gate.noteSessionChange();
  });
  const receipts = createReceiptReader(line => {
    conversation.add({ kind: 'receipt', modelText: line, displayText: line });
    showReceipt(line);
  });

  // 32 random bytes give 43 characters in base64url, without padding. The inbox knows two tokens:
  // this one goes into the session registry, the other into the environment for child processes.
  const token = randomBytes(32).toString('base64url');
  const childToken = randomBytes(32).toString('base64url');
  // A command may print its environment.
  rememberUsedKeys(token, childToken);
  const inbox = await startPeerInbox({
    requiredToken: token,
    childToken,
    readControllers: () => readPeerControllerRegistrySync(),
    take(frame, origin) {
      if (frame.type === 'control') return receipts.take(frame);
      // For a misaddressed frame the session writes its registry record again, so that senders can
      // find the present address. A failure is merely logged.
      if (gate.arrive(frame, origin) !== 'misaddressed') return;
      config
        .reassertSessionRegistryRecord()
        .catch(error => logger.debug('The address is still an old one:', error));
    },
  });
  // Without an inbox the object is still usable by commands, but no address is published and
  // nothing arrives.
  if (!inbox) return messaging;
  messaging.inbox = inbox;
  registerCleanup(() => messaging.close());
  publishPeerMessagingEnv(inbox.socketPath, childToken);
  // Published once the inbox listens and its clean-up is registered, so nobody is given an address
  // that doesn't answer yet.
  ownInboxOf(config).address = { socketPath: inbox.socketPath, token };
  await config.updateSessionRegistryIpcPath(inbox.socketPath, token);
  return messaging;
}

const logger = createDebugLogger('PEER_MESSAGING');
