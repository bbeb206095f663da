import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { Socket } from 'node:net';
import type { Readable } from 'node:stream';
import { endWithOwner } from '../../runtime/endWithOwner.ts';
import { getShellAbortReasonKind } from './abortReason.ts';
import type {
  ShellExecutionHandle,
  ShellExecutionRequest,
  ShellExecutionResult,
  ShellExit,
} from './executionTypes.ts';
import { LiveOutput } from './liveOutput.ts';
import { OutputCapture, type OutputSource } from './outputCapture.ts';
import { OutputEnd } from './outputEnd.ts';
import { getMaxBufferedOutputBytes } from './outputText.ts';
import { PlainTextDecoder } from './plainText.ts';
import { PromotedOutput } from './promotedOutput.ts';
import { coverKeysInBytes } from './rawKeys.ts';
import {
  activeChildProcesses,
  endProcessGroup,
  offerToFreeMemory,
  releaseCommand,
} from './runningProcesses.ts';
import { toShellExit } from './shellExit.ts';
import { getShellStart, getSpawnOptions } from './shellStart.ts';

/** Runs a command without a terminal. Its standard input is closed: a program that asks fails. */
export function runInChildProcess(request: ShellExecutionRequest): ShellExecutionHandle {
  const run = new ChildProcessRun(request);
  return {
    pid: run.pid,
    result: run.result,
    listenAfterPromotion: listeners => run.promoted.attach(listeners),
  };
}

class ChildProcessRun {
  readonly pid: number | undefined;
  readonly result: Promise<ShellExecutionResult>;
  readonly promoted: PromotedOutput;
  private readonly request: ShellExecutionRequest;
  private readonly child: ChildProcessByStdio<null, Readable, Readable>;
  private readonly capture: OutputCapture;
  private readonly end = new OutputEnd();
  private readonly live: LiveOutput;
  /** For the time after a promotion. */
  private decoders = { stdout: new PlainTextDecoder(), stderr: new PlainTextDecoder() };
  private pipeTimer: NodeJS.Timeout | undefined;
  private isPromoted = false;
  private hasExited = false;
  private isFinished = false;
  private resolve: (result: ShellExecutionResult) => void = () => {};

  constructor(request: ShellExecutionRequest) {
    const { command, settings, signal } = request;
    this.request = request;
    this.capture = new OutputCapture(getMaxBufferedOutputBytes(settings?.maxBufferedOutputBytes));
    this.live = new LiveOutput(() => this.showView());
    this.result = new Promise(resolve => {
      this.resolve = resolve;
    });
    const shell = getShellStart(command);
    this.child = spawn(shell.executable, shell.args, {
      ...getSpawnOptions(request, shell),
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const { child } = this;
    child.on('error', error => this.finish({ error }));
    this.eachStream(closeForReading);
    this.pid = child.pid;
    if (child.pid !== undefined) {
      activeChildProcesses.add(child.pid);
      offerToFreeMemory(child.pid);
      endWithOwner(-child.pid);
    }
    this.promoted = new PromotedOutput({
      pause: () => this.eachStream(stream => stream.pause()),
      resume: () => this.eachStream(stream => stream.resume()),
    });
    child.stdout?.on('data', (chunk: Buffer) => this.take(chunk, 'stdout'));
    child.stderr?.on('data', (chunk: Buffer) => this.take(chunk, 'stderr'));
    child.on('exit', (code, name) => {
      this.hasExited = true;
      const exit = toShellExit(code, name);
      child.on('close', () => this.finish(exit));
      // What the command has started may hold a pipe open for hours. What lies in it is read first.
      this.pipeTimer = setTimeout(() => setImmediate(() => this.finish(exit)), PIPE_GRACE_MS);
    });
    if (signal.aborted) this.onAbort();
    else signal.addEventListener('abort', this.onAbort, { once: true });
  }

  private take(chunk: Buffer, source: OutputSource): void {
    if (this.isFinished) return;
    if (this.isPromoted) {
      coverKeysInBytes(chunk);
      this.promoted.write(this.decoders[source].write(chunk));
      return;
    }
    const { capture, request } = this;
    if (capture.add(chunk, source)) {
      this.live.stop();
      request.onOutput({ type: 'binary_detected' });
    }
    if (!capture.isText) {
      request.onOutput({ type: 'binary_progress', bytesReceived: capture.totalBytes });
      return;
    }
    this.end.add(chunk);
    this.live.changed();
  }

  private showView(): void {
    const { totalLines, totalBytes } = this.capture;
    const chunk = this.end.read();
    this.request.onOutput({ type: 'data', chunk, totalLines, totalBytes });
  }

  private readonly onAbort = (): void => {
    const { pid, child } = this;
    if (pid === undefined || this.hasExited) return;
    if (getShellAbortReasonKind(this.request.signal.reason) === 'background') {
      this.promote(pid);
      return;
    }
    const killDirectly = () => {
      if (!this.hasExited) child.kill('SIGKILL');
    };
    endProcessGroup(pid, { graceMs: KILL_GRACE_MS, killDirectly });
  };

  private promote(pid: number): void {
    this.live.stop();
    const { text, decoders } = this.capture.getTextSoFar();
    this.decoders = decoders;
    this.isPromoted = true;
    this.resolve({ ...this.describe(text), pid, isPromoted: true });
  }

  private finish(exit: ShellExit): void {
    if (this.isFinished) return;
    this.isFinished = true;
    clearTimeout(this.pipeTimer);
    this.request.signal.removeEventListener('abort', this.onAbort);
    if (this.pid !== undefined) releaseCommand(this.pid);
    // A program that still writes must not fail for want of a reader, nor keep this process alive.
    this.eachStream(stream => {
      stream.resume();
      if (stream instanceof Socket) stream.unref();
    });
    if (this.isPromoted) {
      for (const decoder of Object.values(this.decoders)) this.promoted.write(decoder.end());
      this.promoted.settle(exit);
      return;
    }
    this.live.flush();
    const texts = [this.capture.getText('stdout'), this.capture.getText('stderr')];
    const text = trimOutput(joinOutputs(texts));
    const errorLength = texts[1]?.trimEnd().length ?? 0;
    const isMixed = errorLength > 0 && errorLength < text.length;
    this.resolve({
      ...this.describe(text),
      ...(isMixed && { errorStart: text.length - errorLength }),
      ...exit,
    });
  }

  private describe(text: string): ShellExecutionResult {
    return {
      ...this.capture.describe(text),
      aborted: this.request.signal.aborted,
      executionMethod: 'child_process',
    };
  }

  private eachStream(act: (stream: Readable) => void): void {
    // When too many files are open, there are none.
    for (const stream of [this.child.stdout, this.child.stderr]) if (stream) act(stream);
  }
}

/**
 * The pipes lead both ways, and an editor without a terminal reads its keys from the one for errors. It
 * would wait for ever; so it finds the end there.
 */
function closeForReading(stream: Readable): void {
  if (stream instanceof Socket && process.platform !== 'win32') stream.end();
}

function joinOutputs([stdout = '', stderr = '']: readonly string[]): string {
  const needsBreak = stdout && stderr && !stdout.endsWith('\n');
  return stdout + (needsBreak ? '\n' : '') + stderr;
}

/** The first line keeps its indentation: it may be a line of code. */
function trimOutput(text: string): string {
  return text.trimEnd().replace(/^(?:[^\S\n]*\n)+/, '');
}

const PIPE_GRACE_MS = 200;
const KILL_GRACE_MS = 2_000;
