/** Runs what the user types behind "!". Nobody asks for permission: he typed it himself. */
import type { Config } from '@tarn-code/core/config/config';
import { hideUsedKeys, hideUsedKeysIn } from '@tarn-code/core/secrets/usedKeys';
import type {
  ShellExecutionResult,
  ShellOutputEvent,
} from '@tarn-code/core/shell/execution/executionTypes';
import type { ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { t } from '../../i18n/translate.ts';
import {
  describeUserShellResult,
  recordUserShellCommand,
} from '../../slashCommands/shared/userShellRecord.ts';
import { StateStore } from '../../utils/stateStore.ts';
import {
  type HistoryItemContent,
  type HistoryItemToolGroup,
  type ToolDisplayStatus,
  USER_SHELL_NAME,
} from '../history/historyItem.ts';

export interface UserShellState {
  /** Drawn below the history while the command runs. */
  pendingItem: HistoryItemToolGroup | undefined;
  /** Where typed keys go; only for a command that has a terminal. */
  ptyId: number | undefined;
  /**
   * A quick command is over before anybody can type into it, and a slow one may ask for a password: keys
   * wait until it shows which of them this is.
   */
  holdsKeys: boolean;
}

export interface ShellCommandRunnerOptions {
  config: Config;
  addItem: (item: HistoryItemContent, timestamp?: number) => unknown;
}

/**
 * Counted from when execute has given its handle, not from when the user typed. A command that
 * ends after 200 ms clears the timer, so its ptyId never gets into the state.
 */
const QUICK_COMMAND_MS = 300;

/**
 * Base of the running state and also what is set at the end, so nothing of one command is carried
 * into the next.
 */
const IDLE: UserShellState = { pendingItem: undefined, ptyId: undefined, holdsKeys: false };

export class ShellCommandRunner {
  readonly state = new StateStore<UserShellState>(IDLE);
  private readonly options: ShellCommandRunnerOptions;
  /**
   * Keeps call ids apart when two commands start in the same millisecond.
   */
  private count = 0;

  constructor(options: ShellCommandRunnerOptions) {
    this.options = options;
  }

  /** Ends when the command has. An abort ends it with everything that it has started. */
  async run(command: string, signal: AbortSignal): Promise<void> {
    const { config, addItem } = this.options;
    const prompt: HistoryItemContent = {
      type: 'user',
      text: `!${command}`,
      // The model gets another text for it.
      sentToModel: false,
    };
    addItem(prompt);
    const callId = `user-shell-${Date.now()}-${++this.count}`;
    const executionStartTime = Date.now();
    // Call id and start time are fixed here once, so each redraw and the final group describe the
    // same call with the same start.
    const describe = (status: ToolDisplayStatus, resultDisplay?: ToolResultDisplay) =>
      createGroup({ callId, command, status, executionStartTime, resultDisplay });

    // Set before the service is loaded and the command is started, so the command is already on
    // the screen and keys are held during both waits.
    this.state.set({ ...IDLE, pendingItem: describe('Executing'), holdsKeys: true });
    const { ShellExecutionService } = await import(
      '@tarn-code/core/shell/execution/shellExecutionService'
    );
    const handle = await ShellExecutionService.execute({
      command,
      signal,
      directory: config.getTargetDir(),
      mayUseTerminal: true,
      settings: { ...config.getShellExecutionConfig(), showColor: true },
      session: {
        id: config.getSessionId(),
        projectDir: config.getStorage().getProjectDir(),
      },
      // Keys are hidden before the output reaches the state. When there is nothing to show, the
      // last output stays where it is.
      onOutput: event => {
        const display = hideUsedKeysIn(toDisplay(event));
        const pendingItem = display && describe('Executing', display);
        // Spreads the current state, not IDLE: output that comes after the timer must keep the
        // ptyId and the released keys that the timer has set.
        if (pendingItem) this.state.set({ ...this.state.get(), pendingItem });
      },
    });
    const { pid } = handle;
    // Releases the keys in either case. They get a ptyId only if the process has a pid and its
    // terminal is still active at this moment.
    const timer = setTimeout(() => {
      const ptyId = pid !== undefined && ShellExecutionService.isPtyActive(pid) ? pid : undefined;
      this.state.set({ ...this.state.get(), ptyId, holdsKeys: false });
    }, QUICK_COMMAND_MS);
    const result = await handle.result;
    // Must come before the reset. A timer that fired afterwards would write into the idle state of
    // a command that has ended.
    clearTimeout(timer);
    this.state.set(IDLE);

    // Hidden once, and the same text goes to the history and to the record.
    const text = hideUsedKeys(describeUserShellResult(result));
    const items = [
      describe(getStatus(result), text),
      ...(isFolderChange(command) && !result.error && !result.exitCode
        ? [{ type: 'info', text: t('A change of folder ends with its command.') } as const]
        : []),
    ];
    for (const item of items) addItem(item);
    // Gets the very items that the history got, with the prompt in front.
    recordUserShellCommand(config, command, text, [prompt, ...items]);
  }
}

interface GroupFields {
  callId: string;
  command: string;
  status: ToolDisplayStatus;
  executionStartTime: number;
  resultDisplay: ToolResultDisplay | undefined;
}

/**
 * The command becomes the description. A missing result leaves the field out instead of setting it
 * to undefined.
 */
function createGroup({ command, resultDisplay, ...fields }: GroupFields): HistoryItemToolGroup {
  return {
    type: 'tool_group',
    tools: [
      {
        ...fields,
        name: USER_SHELL_NAME,
        description: command,
        ...(resultDisplay !== undefined && { resultDisplay }),
      },
    ],
  };
}

function toDisplay(event: ShellOutputEvent): ToolResultDisplay | undefined {
  if (event.type === 'binary_detected') return t('The output is binary.');
  if (event.type !== 'data') return undefined;
  const { chunk } = event;
  return typeof chunk === 'string' ? chunk : { type: 'shell_output', ansiOutput: chunk };
}

/**
 * An abort is looked at first, since a command that was stopped may also carry a signal or an exit
 * code. Exit code 0 and a missing one both count as success.
 */
function getStatus({ aborted, error, exitCode, signal }: ShellExecutionResult): ToolDisplayStatus {
  if (aborted) return 'Canceled';
  return error || exitCode || signal ? 'Error' : 'Success';
}

/**
 * Matches a lone cd: "cd", "cd src" and 'cd "my dir"' do, but "cd src && ls" does not, because an
 * unquoted folder ends at a space and nothing may follow it.
 */
function isFolderChange(command: string): boolean {
  return /^\s*cd(?:\s+(?:"[^"]*"|'[^']*'|[^\s;&|]+))?\s*$/.test(command);
}
