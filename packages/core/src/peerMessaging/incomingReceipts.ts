/** Tells the model what has become of its messages, when that is not what it takes for granted. */
import { describeDropReason } from './dropReceipts.ts';
import type { DeliveryStatus, DeliveryStatusFrame } from './peerFrames.ts';
import { forgetPacedBody, refundSendPacerMessage, refundSendPacerToken } from './sendPacer.ts';
import { settleSentPeerMessage } from './sentMessages.ts';

/** `tell` gets one line for all receipts of a moment. */
export function createReceiptReader(tell: (line: string) => void): {
  take(frame: DeliveryStatusFrame): void;
} {
  // Sentence to number of messages. An empty map also means that no timer is running, so the first
  // entry starts one.
  const news = new Map<string, number>();
  const tellAll = () => {
    const parts = [...news].map(([text, count]) =>
      count > 1 ? `${text} (${count} messages)` : text,
    );
    // Cleared before `tell`, so a receipt that comes in meanwhile, or after an error, starts a new
    // line.
    news.clear();
    tell(`Your messages to other sessions: ${parts.join('; ')}.`);
  };
  return {
    take({ status, dropReason, origMsgId, droppedMsgIds = [] }) {
      // The set keeps an id that is named in both places from being counted twice.
      for (const id of new Set([origMsgId, ...droppedMsgIds])) {
        const message = settleSentPeerMessage(id, status);
        if (!message) continue;
        const { address, ipcPath, previous, wasUncertain } = message;
        // Tested before the set below, which also contains 'dropped': a duplicate or rate-limited
        // message must not reach `refundSendPacerMessage`.
        if (status === 'dropped' && dropReason === 'duplicate') refundSendPacerToken(ipcPath, id);
        else if (status === 'dropped' && dropReason === 'rate-limited')
          forgetPacedBody(ipcPath, id);
        else if (MAY_COME_AGAIN.has(status)) refundSendPacerMessage(ipcPath, id);
        // 'delivered' after 'held' is news, as the user has let it through; straight after 'sent'
        // it only confirms the arrival.
        const hasArrived = status === 'held' || (status === 'delivered' && previous === 'sent');
        // The answer of the tool has said so.
        if (hasArrived && !wasUncertain) continue;
        const reason = dropReason ? `, because ${describeDropReason(dropReason)}` : '';
        const outcome = hasArrived ? 'has arrived after all' : OUTCOMES[status];
        const text = `the one to "${address}" ${outcome}${reason}`;
        // Only the first news starts the timer; what follows within 200 ms joins the same line.
        if (news.size === 0) setTimeout(tellAll, MOMENT_MS).unref();
        // Two messages with equal text become one part, with '(2 messages)' behind it.
        news.set(text, (news.get(text) ?? 0) + 1);
      }
    },
  };
}

const MAY_COME_AGAIN: ReadonlySet<DeliveryStatus> = new Set(['dropped', 'expired', 'misaddressed']);
const MOMENT_MS = 200;

const OUTCOMES: Record<DeliveryStatus, string> = {
  held: 'waits for its user',
  delivered: 'was accepted by its user',
  denied: 'was refused and not read',
  dropped: 'was dropped and not read',
  expired: 'was never read: its time was over, or the session has ended',
  misaddressed:
    'was not read: that window goes on with another session; list_agents shows who is there now',
};
