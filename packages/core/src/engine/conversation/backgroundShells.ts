import type { Config } from '../../config/config.ts';
import type { Inbox } from './inbox.ts';

/** The model learns of each command that has ended in the background. */
export function followBackgroundShells(
  config: Pick<Config, 'getBackgroundShellRegistry'>,
  inbox: Inbox,
): void {
  config
    .getBackgroundShellRegistry()
    ?.setNotificationCallback((displayText, modelText, { shellId }) =>
      inbox.add({ kind: 'shell', taskId: shellId, displayText, modelText }),
    );
}
