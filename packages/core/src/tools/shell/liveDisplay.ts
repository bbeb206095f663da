import type { AnsiOutput, ShellOutputEvent } from '../../shell/execution/executionTypes.ts';
import { toAnsiOutput } from '../../shell/execution/terminalText.ts';
import type { OutputCallback } from '../base/toolBase.ts';
import {
  appendForegroundTimeoutWarning,
  foregroundTimeoutWarningDelayFor,
} from './foregroundHints.ts';
import type { ForegroundLimit } from './foregroundLimit.ts';
import type { ShellOutputDisplay, ShellProgressData } from './shellDisplay.ts';

/** Shows the user what a foreground command does, and that it still lives. */
export class LiveDisplay {
  totalLines = 0;
  totalBytes = 0;
  isBinary = false;
  private readonly limit: ForegroundLimit;
  private readonly updateOutput: OutputCallback | undefined;
  private readonly heartbeat: NodeJS.Timeout;
  private readonly warning: NodeJS.Timeout | undefined;
  private view: AnsiOutput = [];
  private isTimeAlmostUp = false;

  constructor(limit: ForegroundLimit, updateOutput: OutputCallback | undefined) {
    this.limit = limit;
    this.updateOutput = updateOutput;
    this.heartbeat = setInterval(() => this.showProgress(), HEARTBEAT_MS);
    const delay = foregroundTimeoutWarningDelayFor(limit.timeoutMs, limit.elapsedMs);
    if (delay === undefined) return;
    this.warning = setTimeout(() => {
      this.isTimeAlmostUp = true;
      this.show();
    }, delay);
  }

  take(event: ShellOutputEvent): void {
    if (event.type === 'binary_detected') this.isBinary = true;
    else if (event.type === 'binary_progress') this.totalBytes = event.bytesReceived;
    else if (event.type === 'input_wanted') this.limit.stopForInput(event.wanted);
    else {
      this.totalLines = event.totalLines;
      this.totalBytes = event.totalBytes;
      this.view = typeof event.chunk === 'string' ? toAnsiOutput(event.chunk) : event.chunk;
      this.show();
    }
  }

  stop(): void {
    clearInterval(this.heartbeat);
    clearTimeout(this.warning);
  }

  private show(): void {
    const { totalLines, totalBytes, view } = this;
    const ansiOutput = this.isTimeAlmostUp ? appendForegroundTimeoutWarning(view) : view;
    const display: ShellOutputDisplay = {
      type: 'shell_output',
      ansiOutput,
      totalLines,
      totalBytes,
    };
    this.updateOutput?.(display);
  }

  private showProgress(): void {
    const { totalLines, totalBytes } = this;
    const { elapsedMs } = this.limit;
    const progress: ShellProgressData = {
      type: 'shell_progress',
      elapsedMs,
      totalLines,
      totalBytes,
    };
    this.updateOutput?.(progress);
  }
}

const HEARTBEAT_MS = 10_000;
