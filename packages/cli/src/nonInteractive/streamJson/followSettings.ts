/*
 * Starts the watchers for a session driven by a program and gives them stderr for their messages.
 * A failure to start is logged as a warning and not passed on, so the session runs without them.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { WatchedSession } from '../../config/watchers/startWatchers.ts';
import { reloadCommands } from '../../slashCommands/registry/commandService.ts';
import { createExtensionRefreshQueue } from '../../slashCommands/shared/extensionRefreshQueue.ts';

/** What people edit reaches a session that a program drives, too. Standard output is the program's. */
export async function followSettings(session: WatchedSession): Promise<void> {
  try {
    // Imported inside the try block, so that a failure to load the module is caught like a failure
    // to start.
    const { startWatchers } = await import('../../config/watchers/startWatchers.ts');
    const { config } = session;
    // Shared by the watchers and the extension refresh queue, so both reload commands for the same
    // config.
    const reload = () => reloadCommands(config);
    await startWatchers(session, {
      notify: (_kind, text) => writeStderrLine(text),
      reloadCommands: reload,
      refreshExtensionContent: createExtensionRefreshQueue({
        config,
        reloadCommands: reload,
        showError: writeStderrLine,
      }),
    });
  } catch (error) {
    createDebugLogger('STREAM_JSON').warn(
      'Changes of the settings go unnoticed:',
      getErrorMessage(error),
    );
  }
}
