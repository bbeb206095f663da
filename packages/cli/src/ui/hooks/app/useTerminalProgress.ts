import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { useEffect } from 'react';
import type { StreamingState } from '../../conversation/toolDisplay.ts';
import { writeToTerminal } from '../../terminal/consolePatch.ts';
import { detectTerminal } from '../../terminal/detectTerminal.ts';
import { osc } from '../../terminal/osc.ts';

/** Without an end, since nobody knows how long a tool takes. */
const showProgress = () => writeToTerminal(osc(9, 4, 3));
const clearProgress = () => writeToTerminal(osc(9, 4, 0));

/** Terminals that know the code only as a notification would show one at each tool. */
export function isProgressBarSupported(env: NodeJS.ProcessEnv = process.env): boolean {
  if (env['TMUX'] || env['STY']) return false;
  return Boolean(env['WT_SESSION'] || env['ConEmuANSI']) || detectTerminal(env) === 'ghostty';
}

/** Shows in the task bar or the tab that a tool runs. */
export function useTerminalProgress(
  streamingState: StreamingState,
  hasToolExecuting: boolean,
): void {
  useEffect(() => {
    if (!isProgressBarSupported()) return undefined;
    if (streamingState === 'idle') clearProgress();
    else if (hasToolExecuting) showProgress();
    const forget = registerSyncCleanup(clearProgress);
    return () => {
      forget();
      clearProgress();
    };
  }, [streamingState, hasToolExecuting]);
}
