import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Session } from './acpSession.ts';

/** Editors show it above the conversation. It is found, or changed by a command, while they look on. */
export function followTitle({ id, config, client }: Session): void {
  const recorder = config.getChatRecordingService();
  const tell = (title: string) => {
    client
      .sendUpdate(id, { sessionUpdate: 'session_info_update', title })
      .catch(error => logger.debug('session_info_update failed', error));
  };
  const title = recorder?.getCustomTitle();
  if (title) tell(title);
  recorder?.setTitleRecordedCallback(tell);
}

const logger = createDebugLogger('ACP');
