import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useRef } from 'react';
import { useTerminalSize } from '../../terminal/terminalSize.ts';

/** Gives the terminals of commands the room that their output has on the screen. */
export function useShellTerminalSize(config: Pick<Config, 'setShellExecutionConfig'>): void {
  const { rows, columns } = useTerminalSize();
  // The model reads the output, too, and many programs cut their lines to the width.
  const terminalWidth = Math.max(MIN_COLUMNS, columns - SIGN_COLUMNS);
  const terminalHeight = Math.min(Math.max(MIN_ROWS, rows - CONTROLS_ROWS), MAX_ROWS);
  const isFirst = useRef(true);
  useEffect(() => {
    config.setShellExecutionConfig({ terminalWidth, terminalHeight, showColor: true });
    if (!isFirst.current) {
      resizeRunningCommands(terminalWidth, terminalHeight).catch(error =>
        logger.warn('The terminal of a command keeps its size:', error),
      );
    }
    isFirst.current = false;
  }, [config, terminalWidth, terminalHeight]);
}

async function resizeRunningCommands(columns: number, rows: number): Promise<void> {
  const { ShellExecutionService } = await import(
    '@tarn-code/core/shell/execution/shellExecutionService'
  );
  const { activePtys } = await import('@tarn-code/core/shell/execution/runningProcesses');
  for (const pid of activePtys.keys()) ShellExecutionService.resizePty(pid, columns, rows);
}

const MIN_COLUMNS = 80;
/** The sign of the call that the output belongs to, and a blank. */
const SIGN_COLUMNS = 2;
const MIN_ROWS = 5;
/** Of a result no more is shown. */
const MAX_ROWS = 20;
/** The call itself, the line about the work, the prompt and the footer. */
const CONTROLS_ROWS = 9;
const logger = createDebugLogger('INTERFACE');
