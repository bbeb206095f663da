/*
 * Lets a shell command go on in the background while its output is collected in a file. Text from
 * the handle has used keys hidden, then goes to `PromotedOutputFile`, which holds it back until
 * the file is open. The registry entry is made before the handle is listened to. At the exit the
 * size watch ends first, then the file is closed, and only then is the entry settled. Trouble with
 * the file is logged, and the entry is settled all the same.
 */
import { once } from 'node:events';
import { createWriteStream, type WriteStream } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import {
  type BackgroundShellPlace,
  createBackgroundShellPlace,
} from '../../shell/background/backgroundOutput.ts';
import type { BackgroundShellRegistry } from '../../shell/background/backgroundShellRegistry.ts';
import { watchOutputSize } from '../../shell/background/outputLimit.ts';
import { settleBackgroundShell } from '../../shell/background/settleBackgroundShell.ts';
import type { ShellExecutionHandle, ShellExit } from '../../shell/execution/executionTypes.ts';
import { stopInBackground } from '../../shell/execution/runningProcesses.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';

export interface Promotion {
  handle: ShellExecutionHandle;
  /** What came before. The output file begins with it. */
  output: string;
  command: string;
  directory: string;
  startTime: number;
  outputFolder: string;
  registry: Pick<BackgroundShellRegistry, 'register' | 'complete' | 'fail' | 'cancel'>;
  /**
   * Called at the exit, before the file is closed and the entry settled.
   */
  onEnd?: () => void;
}

/** Takes over a command that goes on in the background, until it ends. */
export function handlePromotedForeground(promotion: Promotion): BackgroundShellPlace {
  const { handle, command, directory, startTime, registry } = promotion;
  const place = createBackgroundShellPlace(promotion.outputFolder);
  const output = new PromotedOutputFile(place.outputPath);
  // The stream opens later, by an event, so this text waits in the buffer and stands before any
  // that `onOutput` brings.
  void output.write(hideUsedKeys(promotion.output));
  let hasEnded = false;
  // Set when the size watch stops the command. It then takes the place of the exit, which would
  // show only that the process was stopped.
  let error: Error | undefined;
  const endWatch = watchOutputSize(place.outputPath, reason => {
    if (handle.pid === undefined) return;
    error = reason;
    stopInBackground(handle.pid);
  });
  registry.register({
    shellId: place.shellId,
    command,
    cwd: directory,
    status: 'running',
    startTime,
    pid: handle.pid,
    outputPath: place.outputPath,
    // After the exit nothing is signalled, as the system may have given the number to another
    // process.
    stop: () => {
      if (hasEnded) return undefined;
      return handle.pid === undefined ? 'its process is not known' : stopInBackground(handle.pid);
    },
  });
  handle.listenAfterPromotion({
    onOutput: text => output.write(hideUsedKeys(text)),
    onExit: exit => {
      // Set before the file is closed, so that a stop during the wait for the disk does nothing.
      hasEnded = true;
      endWatch();
      promotion.onEnd?.();
      output.close(place.shellId, () => settle(error ? { error } : exit));
    },
  });
  return place;

  function settle(exit: ShellExit): void {
    settleBackgroundShell(registry, place.shellId, exit);
  }
}

/** The file that gets the output. Without it the command runs on all the same. */
class PromotedOutputFile {
  private readonly path: string;
  /**
   * Undefined after `close` or `giveUp`; `write` then drops its text.
   */
  private stream: WriteStream | undefined;
  /** What came before the file was open. */
  private buffer: string[] = [];
  private isOpen = false;

  constructor(path: string) {
    this.path = path;
    // `ax` appends but refuses a file that exists already. That failure comes as an `error` event,
    // too, and ends in `giveUp`.
    this.stream = createWriteStream(path, { flags: 'ax', mode: 0o600 });
    this.stream.on('open', () => {
      this.isOpen = true;
      this.drain();
    });
    this.stream.on('error', error => this.giveUp(error));
  }

  /** Gives a promise when the disk is slower than the command. */
  write(text: string): Promise<void> | undefined {
    const { stream } = this;
    if (!stream) return undefined;
    if (!this.isOpen) {
      this.buffer.push(text);
      return undefined;
    }
    // False means that the stream has taken the text but is full, so nothing is to be written
    // again.
    if (stream.write(text)) return undefined;
    return once(stream, 'drain').then(() => {});
  }

  close(shellId: string, settle: () => void): void {
    const { stream } = this;
    if (!stream) {
      settle();
      return;
    }
    // A short command can end before the file is open. The stream then queues the text itself, and
    // a later `open` finds an empty buffer.
    this.drain();
    this.stream = undefined;
    endStreamThenSettle(stream, 'promote', shellId, settle);
  }

  private drain(): void {
    for (const text of this.buffer.splice(0)) {
      try {
        this.stream?.write(text);
      } catch (error) {
        log.warn(`promote: pre-end buffer drain write failed: ${getErrorMessage(error)}`);
      }
    }
  }

  private giveUp(error: Error): void {
    log.warn(`promote: output write stream error for ${this.path}: ${error.message}`);
    // Counts just the chunks that waited for the file to open; once it is open, the number is 0.
    const dropped = this.buffer.splice(0).length;
    this.stream = undefined;
    const notice = `\n[WARNING: post-promote output lost — stream error (${error.message}). ${dropped} buffered chunks dropped.]\n`;
    // The disk that refused the output may refuse this, too.
    appendFile(this.path, notice, { mode: 0o600 }).catch(() => {});
  }
}

/** Closes the file first, so that the model finds all of the output when it hears of the end. */
export function endStreamThenSettle(
  stream: WriteStream,
  origin: string,
  shellId: string,
  settle: () => void,
): void {
  let timer: NodeJS.Timeout | undefined;
  let isSettled = false;
  const settleOnce = () => {
    // Finish, error, timeout and a throwing `end` may come one after another; the first one
    // settles.
    if (isSettled) return;
    isSettled = true;
    clearTimeout(timer);
    settle();
  };
  // Such a stream sends no further `finish`, and the wait would last until the timeout.
  if (stream.destroyed || stream.writableFinished) {
    settleOnce();
    return;
  }
  timer = setTimeout(() => {
    log.warn(
      `${origin}: output stream flush timed out for ${shellId} after ${FLUSH_TIMEOUT_MS}ms — transitioning registry without flush confirmation`,
    );
    settleOnce();
  }, FLUSH_TIMEOUT_MS);
  // The wait alone does not keep the process alive.
  timer.unref();
  stream.once('finish', settleOnce);
  stream.once('error', settleOnce);
  try {
    stream.end();
  } catch (error) {
    log.warn(`${origin}: closing output stream on settle threw: ${getErrorMessage(error)}`);
    settleOnce();
  }
}

const FLUSH_TIMEOUT_MS = 3_000;
const log = createDebugLogger('SHELL');
