/** Shows what other sessions want of this one. The messages themselves come by the conversation. */
import { t } from '../../i18n/translate.ts';
import { createPeerMessaging } from '../../peerMessaging/createPeerMessaging.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** `setRemark` gets what stands on the screen as long as messages wait for the user. */
export async function followPeerMessages(
  { starting: { config, settings }, history }: InterfaceSession,
  setRemark: (text: string) => void,
): Promise<void> {
  const messaging = await createPeerMessaging(
    config,
    settings,
    text => void history.addItem({ type: 'notification', text }),
  );
  messaging.onHeldChange(({ length }) => setRemark(describeHeld(length)));
  messaging.onDropped(({ count }) => {
    const text = t(
      'Messages from other sessions were dropped ({{count}}): too many at once, or the same again.',
      { count: String(count) },
    );
    void history.addItem({ type: 'info', text });
  });
}

function describeHeld(count: number): string {
  if (count === 0) return '';
  return count === 1
    ? t('1 message from another session waits: /peers')
    : t('{{count}} messages from other sessions wait: /peers', { count: String(count) });
}
