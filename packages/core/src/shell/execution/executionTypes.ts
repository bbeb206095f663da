/** What running a shell command takes and gives. */
import type { WantedInput } from './inputWatch.ts';

export interface AnsiToken {
  text: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  dim: boolean;
  inverse: boolean;
  /** `#rrggbb`, or empty for the terminal's own colour. */
  fg: string;
  bg: string;
}
export type AnsiLine = AnsiToken[];
export type AnsiOutput = AnsiLine[];

/** How much a command has printed so far, whatever of it is shown. */
export interface OutputSize {
  totalLines: number;
  totalBytes: number;
}

export type ShellOutputEvent =
  /** The last screenfuls as they are now: each view replaces the one before. */
  | ({ type: 'data'; chunk: string | AnsiOutput } & OutputSize)
  /** Comes once. From then on nothing is shown. */
  | { type: 'binary_detected' }
  | { type: 'binary_progress'; bytesReceived: number }
  /** The command waits for keys at its terminal, and none has come for a while. */
  | { type: 'input_wanted'; wanted: WantedInput };

export interface ShellExecutionSettings {
  terminalWidth?: number;
  terminalHeight?: number;
  showColor?: boolean;
  pager?: string;
  /** For programs that want a text from the user, such as `git commit`. Left out: the user's own. */
  editor?: string;
  maxBufferedOutputBytes?: number;
}

/** The session on whose behalf a command runs. The command finds all of it in its environment. */
export interface ShellSession {
  id: string;
  /** The project's folder in the per-user store. */
  projectDir: string;
  /** The prompt that has led to the command. */
  promptId?: string;
}

export interface ShellExecutionRequest {
  command: string;
  directory: string;
  onOutput: (event: ShellOutputEvent) => void;
  /** Stops the command, or lets it go on in the background: see `getShellAbortReasonKind`. */
  signal: AbortSignal;
  /** Only where the user can type: a program that asks would wait for ever elsewhere. */
  mayUseTerminal: boolean;
  settings?: ShellExecutionSettings;
  session?: ShellSession;
}

/** How a process has ended. */
export interface ShellExit {
  exitCode?: number;
  signal?: number;
  error?: Error;
}

export interface OutputOverflow {
  /** `output` without the notice about the rest. */
  beginning: string;
  /** The last lines that were printed at all. */
  end: string;
  keptBytes: number;
  totalBytes: number;
}

export interface ShellExecutionResult extends ShellExit {
  /** At most as much as may be kept. */
  rawOutput: Buffer;
  output: string;
  /** Where standard error begins in `output`, when both streams hold something. */
  errorStart?: number;
  /** More was printed than may be kept. */
  overflow?: OutputOverflow;
  aborted: boolean;
  pid?: number;
  executionMethod: 'pty' | 'child_process';
  /** The command went to the background. `output` ends exactly where its later output begins. */
  isPromoted?: boolean;
}

/** Told what a command does after it went to the background. */
export interface PromotedListeners {
  /** Plain text. Nothing more is read from the command until a given promise is settled. */
  onOutput(text: string): void | Promise<void>;
  onExit(exit: ShellExit): void;
}

export interface ShellExecutionHandle {
  /** Missing when the command could not be started. */
  pid: number | undefined;
  /** Never fails. */
  result: Promise<ShellExecutionResult>;
  /** What has come since the promotion is delivered at once. Gives a function that detaches. */
  listenAfterPromotion(listeners: PromotedListeners): () => void;
}
