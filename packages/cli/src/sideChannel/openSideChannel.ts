/*
 * Joins the two directions of a side channel: events go out through a bridge, prompts and answers
 * come in from a watched file. Each direction exists only if its option was given. Opening the
 * output runs in the background and may last until a reader appears, so the caller gets a promise
 * for it.
 */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { DualOutputBridge } from './dualOutputBridge.ts';
import { RemoteInputWatcher } from './remoteInputWatcher.ts';

/** How another program takes part in an interactive session. */
export interface SideChannel {
  input: RemoteInputWatcher | undefined;
  /** Settles when there is somebody to write to, which may be never. */
  output: Promise<DualOutputBridge | undefined>;
  closeInput: () => void;
  /** Done when the reader has everything, or is not worth waiting for. */
  closeOutput: () => Promise<void>;
}

export function openSideChannel(
  { sideOutput, remoteInput }: Pick<CliArgs, 'sideOutput' | 'remoteInput'>,
  config: Config,
  onFailure: (message: string) => void,
): SideChannel {
  const waiting = new AbortController();
  let bridge: DualOutputBridge | undefined;
  const open = async () => {
    if (sideOutput === undefined) return undefined;
    try {
      // Loaded on demand, so that this function does not load them for a session without side
      // output.
      const [{ openSideStream }, { DualOutputBridge }] = await Promise.all([
        import('./openSideStream.ts'),
        import('./dualOutputBridge.ts'),
      ]);
      const stream = await openSideStream(sideOutput, waiting.signal);
      bridge = new DualOutputBridge(config, stream);
      return bridge;
    } catch (error) {
      // `closeOutput` makes the wait reject too, and that is no failure to report.
      if (!waiting.signal.aborted) onFailure(`--side-output: ${getErrorMessage(error)}`);
      return undefined;
    }
  };
  const input = remoteInput === undefined ? undefined : new RemoteInputWatcher(remoteInput);
  input?.startWatching().catch(error => logger.warn('The remote input is not watched:', error));
  return {
    input,
    output: open(),
    closeInput: () => input?.shutdown(),
    closeOutput: async () => {
      // Ends a wait for a reader that may never come; without a bridge there is nothing more to
      // do.
      waiting.abort();
      await bridge?.shutdown();
    },
  };
}

const logger = createDebugLogger('SIDE_CHANNEL');
