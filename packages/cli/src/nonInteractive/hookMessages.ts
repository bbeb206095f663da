import type { Config } from '@tarn-code/core/config/config';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

/** What hooks have for the user goes to standard error: the answer may be piped on. */
export function printHookMessages(config: Pick<Config, 'getHookSystem'>): void {
  config.getHookSystem()?.onMessage(({ type, text }) => {
    // A status is for screens, where it goes away again.
    if (type !== 'status') writeStderrLine(text);
  });
}
