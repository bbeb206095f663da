import { RecentIds } from '@tarn-code/channel-base/inbound/recentIds';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { CARD_EVENT, MESSAGE_EVENT } from './platform.ts';

export interface EventHandlers {
  /** Fulfilled when the message can't be lost any more. */
  onMessage: (event: unknown) => Promise<void>;
  /** Gives what the presser sees at once. */
  onCardAction: (event: unknown) => Promise<object>;
}

/** Hands each event to its handler, once. Both kinds of connection bring the same events. */
export function createEventDispatcher(
  handlers: EventHandlers,
): (envelope: unknown) => Promise<object> {
  const seen = new RecentIds();
  return async envelope => {
    const header = readMember(envelope, 'header');
    const id = readText(header, 'event_id');
    if (id !== undefined && seen.isDuplicate(id)) return {};
    const event = readMember(envelope, 'event');
    const type = readText(header, 'event_type');
    if (type === CARD_EVENT) return handlers.onCardAction(event);
    if (type === MESSAGE_EVENT) await handlers.onMessage(event);
    return {};
  };
}
