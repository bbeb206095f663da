/** What the shell tool shows while a command runs. */
import type { AnsiOutput, OutputSize } from '../../shell/execution/executionTypes.ts';
import type { StructuredDisplay } from '../base/toolTypes.ts';

/** The last screenfuls of a running command. */
export interface ShellOutputDisplay extends StructuredDisplay, OutputSize {
  type: 'shell_output';
  ansiOutput: AnsiOutput;
}

/** A sign of life, also from a command that prints nothing. It replaces no output. */
export interface ShellProgressData extends StructuredDisplay, OutputSize {
  type: 'shell_progress';
  elapsedMs: number;
}

export function isShellProgressData(value: unknown): value is ShellProgressData {
  const isRecord = typeof value === 'object' && value !== null;
  return isRecord && 'type' in value && value.type === 'shell_progress';
}
