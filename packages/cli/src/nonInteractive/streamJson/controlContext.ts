import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { BaseJsonOutputAdapter } from '../../programOutput/baseJsonOutputAdapter.ts';

export interface ControlContextOptions {
  config: Config;
  streamJson: BaseJsonOutputAdapter;
  sessionId: string;
  /** Fires at the end of the session. */
  abortSignal: AbortSignal;
  getActiveTurnAbortSignal: () => AbortSignal | undefined;
  settings: LoadedSettings;
  permissionMode?: ApprovalMode;
  onInterrupt?: () => void;
  onContinueLastTurn?: () => ContinuationAnswer | Promise<ContinuationAnswer>;
  sdkCanUseToolTimeoutMs?: number;
}

export interface ContinuationAnswer {
  /** Whether a turn follows. */
  accepted: boolean;
  /** What the conversation was in the middle of. */
  interruption: string;
}

/** What the handlers of control requests share. */
export class ControlContext {
  readonly config: Config;
  readonly streamJson: BaseJsonOutputAdapter;
  readonly sessionId: string;
  readonly abortSignal: AbortSignal;
  readonly getActiveTurnAbortSignal: () => AbortSignal | undefined;
  readonly debugMode: boolean;
  readonly settings: LoadedSettings;
  readonly sdkCanUseToolTimeoutMs: number;
  readonly onInterrupt: ControlContextOptions['onInterrupt'];
  readonly onContinueLastTurn: ControlContextOptions['onContinueLastTurn'];
  permissionMode: ApprovalMode;
  /** Tool servers that live in the program which drives the session. */
  readonly sdkMcpServers = new Set<string>();
  /** Nobody can answer a question any more. */
  inputClosed = false;

  constructor(options: ControlContextOptions) {
    this.config = options.config;
    this.streamJson = options.streamJson;
    this.sessionId = options.sessionId;
    this.abortSignal = options.abortSignal;
    this.getActiveTurnAbortSignal = options.getActiveTurnAbortSignal;
    this.debugMode = options.config.getDebugMode();
    this.settings = options.settings;
    this.permissionMode = options.permissionMode ?? ApprovalMode.DEFAULT;
    this.sdkCanUseToolTimeoutMs = options.sdkCanUseToolTimeoutMs ?? CAN_USE_TOOL_TIMEOUT_MS;
    this.onInterrupt = options.onInterrupt;
    this.onContinueLastTurn = options.onContinueLastTurn;
  }
}

/** Behind the program there may be a person who has to think. */
const CAN_USE_TOOL_TIMEOUT_MS = 10 * 60_000;
