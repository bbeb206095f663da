import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { Session } from './acpSession.ts';

/** What the user's hooks have to say, and the files that they bring. */
export function followHooks({ id, config, client, messages }: Session): void {
  const hooks = config.getHookSystem();
  if (!hooks) return;
  const stopTexts = hooks.onMessage(({ type, text, event }) => {
    // A client has no line for a status, and none for a session that is over.
    if (type === 'status') return;
    if (event === 'SessionEnd') return writeStderrLine(text);
    messages.emitNotice(text, 'hook_message', { level: type }).catch(() => writeStderrLine(text));
  });
  const stopArtifacts = hooks.onArtifacts(brought => {
    const origin = brought.toolName ?? brought.hookEventName;
    client.notify(
      NOTIFY_METHODS.artifacts,
      { v: NOTIFICATION_VERSION, sessionId: id, source: 'hook', ...brought },
      // What a hook has made would be lost without a word.
      error =>
        writeStderrLine(
          `Hook artifact notification dropped for ${origin}: ${getErrorMessage(error)}`,
        ),
    );
  });
  config.addOwnedResource({
    name: 'messages of hooks',
    release() {
      stopTexts();
      stopArtifacts();
    },
  });
}
