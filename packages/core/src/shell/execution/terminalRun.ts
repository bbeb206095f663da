import { isAscii } from 'node:buffer';
import type { TextDecoder } from 'node:util';
import type { IDisposable, IPty } from '@lydell/node-pty';
import type { Terminal } from '@xterm/headless';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { endWithOwner } from '../../runtime/endWithOwner.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { getShellAbortReasonKind } from './abortReason.ts';
import type {
  ShellExecutionHandle,
  ShellExecutionRequest,
  ShellExecutionResult,
  ShellExit,
} from './executionTypes.ts';
import { InputWatch } from './inputWatch.ts';
import { LiveOutput } from './liveOutput.ts';
import { OutputCapture } from './outputCapture.ts';
import { getMaxBufferedOutputBytes } from './outputText.ts';
import { createOutputDecoder, hasTabsInPlainLines, PlainTextDecoder } from './plainText.ts';
import { PromotedOutput } from './promotedOutput.ts';
import { coverKeysInBytes } from './rawKeys.ts';
import {
  activeChildProcesses,
  activePtys,
  endProcessGroup,
  offerToFreeMemory,
  releaseCommand,
} from './runningProcesses.ts';
import { buildCommandEnvironment } from './shellEnvironment.ts';
import { getShellStart } from './shellStart.ts';
import { type Closable, TerminalHold } from './terminalHold.ts';
import { loadXtermHeadless, renderTerminalView, serializeTerminalToText } from './terminalText.ts';
import { readTerminalUse } from './terminalUse.ts';

/** The module's types leave out what every Unix terminal of it has. */
interface PtyProcess extends IPty {
  readonly ptsName?: string;
  readonly _socket?: Closable;
  on?(event: 'error', listener: (error: unknown) => void): void;
  removeListener?(event: 'error', listener: (error: unknown) => void): void;
}

type PtyModule = Pick<typeof import('@lydell/node-pty'), 'spawn'>;

/**
 * The native module that makes pseudo-terminals. There is none on some platforms, and
 * `TARN_CODE_NO_TERMINAL=1` does without it; everything works all the same.
 */
export function loadTerminalModule(): Promise<PtyModule | undefined> {
  if (process.env['TARN_CODE_NO_TERMINAL'] === '1') return Promise.resolve(undefined);
  terminalModule ??= import('@lydell/node-pty').catch(error => {
    log.warn(`Commands run without a terminal: ${getErrorMessage(error)}`);
    return undefined;
  });
  return terminalModule;
}

let terminalModule: Promise<PtyModule | undefined> | undefined;

/** Runs a command in a terminal without a window. Fails when there is no terminal to be had. */
export async function runInTerminal(
  request: ShellExecutionRequest,
  { spawn }: PtyModule,
): Promise<ShellExecutionHandle> {
  const HeadlessTerminal = await loadXtermHeadless();
  const { command, directory, settings, session } = request;
  const size = {
    cols: settings?.terminalWidth || DEFAULT_COLUMNS,
    rows: settings?.terminalHeight || DEFAULT_ROWS,
  };
  const { executable, args, isVerbatim } = getShellStart(command);
  const ptyProcess = spawn(executable, isVerbatim ? args.join(' ') : args, {
    ...size,
    name: 'xterm-256color',
    cwd: directory,
    env: buildCommandEnvironment(settings, session),
    // Raw bytes: a decoder of its own would cut characters of other character sets.
    encoding: null,
  });
  const terminal = new HeadlessTerminal({
    ...size,
    scrollback: SCROLLBACK_LINES,
    allowProposedApi: true,
  });
  const run = new TerminalRun(request, ptyProcess, terminal);
  return {
    pid: ptyProcess.pid,
    result: run.result,
    listenAfterPromotion: listeners => run.promoted.attach(listeners),
  };
}

class TerminalRun {
  readonly result: Promise<ShellExecutionResult>;
  readonly promoted: PromotedOutput;
  private readonly request: ShellExecutionRequest;
  private readonly pty: PtyProcess;
  private readonly terminal: Terminal;
  private readonly capture: OutputCapture;
  private readonly live: LiveOutput;
  private readonly hold: TerminalHold;
  private readonly input: InputWatch;
  private readonly subscriptions: IDisposable[];
  private decoder: TextDecoder | undefined;
  private laterDecoder = new PlainTextDecoder();
  /** Bytes that the emulator has not taken in yet. */
  private pendingBytes = 0;
  private hasSkipped = false;
  /** Whether the cursor went back to the top since the last look, and before it. */
  private redrawn = { now: false, before: false };
  private isPromoted = false;
  private hasExited = false;
  /** What is left in the terminal has to be read at once. */
  private mustHurry = false;
  private isCancelled = false;
  private resolve: (result: ShellExecutionResult) => void = () => {};

  constructor(request: ShellExecutionRequest, pty: PtyProcess, terminal: Terminal) {
    const { settings, signal } = request;
    this.request = request;
    this.pty = pty;
    this.terminal = terminal;
    this.capture = new OutputCapture(getMaxBufferedOutputBytes(settings?.maxBufferedOutputBytes));
    this.live = new LiveOutput(() => this.showView());
    this.promoted = new PromotedOutput(pty);
    this.result = new Promise(resolve => {
      this.resolve = resolve;
    });
    this.hold = new TerminalHold(pty.pid, pty.ptsName, pty._socket, () => {
      this.mustHurry = true;
      pty.resume();
    });
    this.input = new InputWatch(
      {
        readScreen: () => {
          const { now, before } = this.redrawn;
          this.redrawn = { now: false, before: now };
          // To clear the screen and then work is no sign of waiting. `top` does it again and again.
          const isFullScreen = terminal.buffer.active.type === 'alternate' || (now && before);
          return { line: readUnfinishedLine(terminal), isFullScreen };
        },
        readUse: ({ line, isFullScreen }) =>
          readTerminalUse(pty.pid, pty.ptsName, isFullScreen || line !== ''),
      },
      wanted => request.onOutput({ type: 'input_wanted', wanted }),
    );
    // Without a listener of ours a broken terminal would end this process.
    pty.on?.('error', onPtyError);
    this.subscriptions = [
      pty.onData(data => this.take(toBytes(data))),
      pty.onExit(({ exitCode, signal: number }) =>
        this.onExit(number ? { signal: number } : { exitCode }),
      ),
      // Programs ask the terminal, for example where the cursor is, and wait for the answer.
      terminal.onData(answer => pty.write(answer)),
      terminal.parser.registerCsiHandler({ final: 'H' }, ([row]) => {
        if (!row || row === 1) this.redrawn.now = true;
        return false;
      }),
    ];
    activePtys.set(pty.pid, {
      ptyProcess: pty,
      headlessTerminal: terminal,
      refresh: () => this.live.changed(),
      keysCame: () => this.input.stop(),
    });
    offerToFreeMemory(pty.pid);
    endWithOwner(-pty.pid);
    if (signal.aborted) this.onAbort();
    else signal.addEventListener('abort', this.onAbort, { once: true });
  }

  private take(chunk: Buffer): void {
    this.hold.dataCame();
    this.input.outputCame();
    if (this.isPromoted) {
      coverKeysInBytes(chunk);
      this.promoted.write(this.laterDecoder.write(chunk));
      return;
    }
    const { capture, request } = this;
    if (capture.add(chunk)) {
      this.live.stop();
      request.onOutput({ type: 'binary_detected' });
    }
    if (capture.isText) this.feedTerminal(chunk);
    else request.onOutput({ type: 'binary_progress', bytesReceived: capture.totalBytes });
  }

  /** The emulator is slower than many a program. Without a pause the rest would pile up here. */
  private feedTerminal(output: Buffer): void {
    let chunk = output;
    if (this.pendingBytes > MAX_PENDING_BYTES / 2 && this.isOnlyForShow()) {
      this.hasSkipped = true;
      return;
    }
    if (this.hasSkipped) {
      this.hasSkipped = false;
      this.decoder = undefined;
      this.terminal.write('\x1b[0m\r\n');
      chunk = output.subarray(output.indexOf(10) + 1);
    }
    // Plain English fits every character set: the first other character decides.
    if (!this.decoder && !isAscii(chunk)) this.decoder = createOutputDecoder(chunk);
    const text = this.decoder?.decode(chunk, { stream: true }) ?? chunk.toString('latin1');
    this.pendingBytes += chunk.length;
    if (this.pendingBytes > MAX_PENDING_BYTES && !this.mustHurry) this.pty.pause();
    this.terminal.write(text, () => {
      this.pendingBytes -= chunk.length;
      if (this.pendingBytes <= MAX_PENDING_BYTES / 4) this.pty.resume();
      if (!this.isPromoted) this.live.changed();
    });
  }

  /** The result is made of the raw output, so the user may be shown a part of such a flood. */
  private isOnlyForShow(): boolean {
    return this.capture.wasExceeded && this.hasFullScrollback();
  }

  private hasFullScrollback(): boolean {
    return this.terminal.buffer.normal.length >= SCROLLBACK_LINES + this.terminal.rows;
  }

  private showView(): void {
    const { totalLines, totalBytes } = this.capture;
    const chunk = renderTerminalView(this.terminal, this.request.settings?.showColor ?? false);
    this.request.onOutput({ type: 'data', chunk, totalLines, totalBytes });
  }

  private readonly onAbort = (): void => {
    if (this.hasExited) return;
    const { pty } = this;
    if (getShellAbortReasonKind(this.request.signal.reason) === 'background') {
      this.promote();
      return;
    }
    this.isCancelled = true;
    const killDirectly = () => {
      if (!this.hasExited) pty.kill();
    };
    endProcessGroup(pty.pid, { graceMs: KILL_GRACE_MS, killDirectly });
  };

  private promote(): void {
    const { pid } = this.pty;
    const { text, decoders } = this.capture.getTextSoFar();
    this.laterDecoder = decoders.stdout;
    this.isPromoted = true;
    this.input.stop();
    this.live.stop();
    this.pty.resume();
    activePtys.delete(pid);
    activeChildProcesses.add(pid);
    this.resolve({ ...this.describe(text), isPromoted: true });
  }

  private onExit(exit: ShellExit): void {
    this.hasExited = true;
    this.input.stop();
    this.hold.release();
    this.request.signal.removeEventListener('abort', this.onAbort);
    if (this.isPromoted) {
      this.promoted.write(this.laterDecoder.end());
      this.release();
      this.promoted.settle(exit);
      return;
    }
    // Comes back when everything before it is on the screen.
    this.terminal.write(this.decoder?.decode() ?? '', () => {
      this.live.flush();
      const result = { ...this.describe(this.readText()), ...exit };
      this.release();
      this.resolve(result);
    });
  }

  /**
   * What has left the scrollback is still there in the raw output, and so are tabs. The emulator makes
   * blanks of them, with which a search would not find the same text in the file. And the emulator has got the keys
   * that are covered in there.
   */
  private readText(): string {
    const { capture } = this;
    const isRawBetter =
      capture.wasExceeded ||
      this.hasFullScrollback() ||
      !capture.isText ||
      hasTabsInPlainLines(capture.getRaw()) ||
      capture.coverKeys();
    return isRawBetter ? capture.getText().trimEnd() : serializeTerminalToText(this.terminal);
  }

  private describe(text: string): ShellExecutionResult {
    return {
      ...this.capture.describe(text),
      aborted: this.request.signal.aborted,
      pid: this.pty.pid,
      executionMethod: 'pty',
    };
  }

  private release(): void {
    this.live.stop();
    const steps: [string, () => void][] = [
      ...this.subscriptions.map(
        it => ['a listener', () => it.dispose()] satisfies [string, () => void],
      ),
      ['the error listener', () => this.pty.removeListener?.('error', onPtyError)],
      ['the emulator', () => this.terminal.dispose()],
    ];
    // Its console outlives the program there.
    if (process.platform === 'win32' && !this.isCancelled) {
      steps.push(['the console', () => this.pty.kill()]);
    }
    for (const [name, step] of steps) {
      try {
        step();
      } catch (error) {
        log.warn(`After a command, ${name} could not be released: ${getErrorMessage(error)}`);
      }
    }
    releaseCommand(this.pty.pid);
  }
}

function readUnfinishedLine({ buffer: { active } }: Terminal): string {
  if (active.cursorX === 0) return '';
  return active.getLine(active.baseY + active.cursorY)?.translateToString(true) ?? '';
}

function onPtyError(error: unknown): void {
  // How a terminal on Linux says that its last program has gone.
  if (hasErrorCode(error, 'EIO')) return;
  log.warn(`The terminal of a command failed: ${getErrorMessage(error)}`);
}

/** Without an encoding the module gives bytes, whatever its types say. */
function toBytes(data: string | Buffer): Buffer {
  return typeof data === 'string' ? Buffer.from(data) : data;
}

const DEFAULT_COLUMNS = 80;
const DEFAULT_ROWS = 24;
const SCROLLBACK_LINES = 5_000;
const MAX_PENDING_BYTES = 256 * 1024;
const KILL_GRACE_MS = 2_000;
const log = createDebugLogger('SHELL');
