/** What hooks have for the user, in runs without a screen. A status is for screens, where it goes away. */
import type { Config } from '@tarn-code/core/config/config';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';

/** To standard error: the answer may be piped on. */
export function printHookMessages(config: Pick<Config, 'getHookSystem'>): void {
  config.getHookSystem()?.onMessage(({ type, text }) => {
    if (type !== 'status') writeStderrLine(text);
  });
}

export function emitHookMessages(
  config: Pick<Config, 'getHookSystem'>,
  adapter: Pick<BaseJsonOutputAdapter, 'emitSystemMessage'>,
): void {
  config.getHookSystem()?.onMessage(({ type, text, hookName, event }) => {
    if (type === 'status') return;
    // The stream is over by then, and its last line is the result.
    if (event === 'SessionEnd') return writeStderrLine(text);
    const hook = { hook_name: hookName, hook_event_name: event };
    adapter.emitSystemMessage('hook_message', { level: type, message: text, ...hook });
  });
}
