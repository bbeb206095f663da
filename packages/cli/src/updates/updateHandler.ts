/*
 * Subscribes an interface to the update events and turns each event into a function that shows it,
 * run at once or kept in one list until the caller flushes.
 */
import { type UpdateOffer, updateEventEmitter } from './updateEvents.ts';

export interface UpdateHandler {
  /** Shows what was held back. */
  flush: () => void;
  cleanup: () => void;
}

/** Shows notices at once, or at the next `flush` while the interface is busy. */
export function setUpdateHandler(
  addItem: (item: { type: 'info'; text: string }) => unknown,
  setUpdateInfo: (offer: UpdateOffer) => void,
  isIdleRef: { readonly current: boolean },
): UpdateHandler {
  const waiting: Array<() => void> = [];
  const showWhenIdle = (show: () => void) => {
    // Idleness is read when the event arrives, so the caller must flush once it becomes idle
    // again.
    if (isIdleRef.current) show();
    else waiting.push(show);
  };
  const onInfo = ({ message }: { message: string }) =>
    showWhenIdle(() => addItem({ type: 'info', text: message }));
  const onOffer = (offer: UpdateOffer) => showWhenIdle(() => setUpdateInfo(offer));
  updateEventEmitter.on('update-info', onInfo).on('update-offer', onOffer);
  return {
    flush: () => {
      // splice empties the list first, so a notice isn't shown twice.
      for (const show of waiting.splice(0)) show();
    },
    cleanup: () => {
      updateEventEmitter.off('update-info', onInfo).off('update-offer', onOffer);
    },
  };
}
