/**
 * A child whose main thread is busy without end hears of no signal and reads no key. Its parent asks it now
 * and then whether it still reacts. Only when it does not, and the user or another program wants it to end,
 * it is ended by force.
 *
 * Time is counted in looks, not by the clock: after a pause of the whole machine, or of all that runs in the
 * terminal, the child gets as long as ever for its answer.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { Farewell, TerminalUse, WordToChild, WordToParent } from '../runtime/waitingParent.ts';
import type { WordChannel } from '../runtime/wordChannel.ts';

export class ChildWatch {
  private readonly child: ChildProcess;
  private readonly channel: WordChannel<WordToChild>;
  private readonly mayEndSlowly: boolean;
  private hasForcedEnd = false;
  private farewell: Farewell | undefined;
  private terminal: TerminalUse | undefined;
  private borrowerFile = '';
  private lastTold: TerminalUse | undefined;
  private hasKeyFlags = true;
  private keySwitch: KeySwitch | undefined;
  private keySignals = 0;
  private isUnwanted = false;
  /** Unlike Ctrl+C, which may be meant for its work, other signals are never taken back. */
  private mustEnd = false;
  private isAsked = false;
  private silentLooks = 0;
  private timer: NodeJS.Timeout | undefined;
  private firstQuestion: NodeJS.Timeout | undefined;
  private lastLimit: NodeJS.Timeout | undefined;

  constructor(child: ChildProcess, channel: WordChannel<WordToChild>, mayEndSlowly: boolean) {
    this.child = child;
    this.channel = channel;
    this.mayEndSlowly = mayEndSlowly;
  }

  hear(word: WordToParent): void {
    const { isAwake, terminal, borrowerFile, farewell, hasKeyFlags = true } = word;
    if (borrowerFile !== undefined) this.borrowerFile = borrowerFile;
    if (terminal) this.follow(terminal);
    if (isAwake || farewell) this.farewell = farewell;
    if (isAwake) {
      this.hasKeyFlags = hasKeyFlags;
      this.isAsked = false;
      this.silentLooks = 0;
      this.isUnwanted = this.mustEnd;
      void this.giveKeysBack();
    }
    this.keepLooking();
  }

  /** Whether the terminal is not as the child has left it. */
  async hasChangedTerminal(): Promise<boolean> {
    await this.keySwitch?.done;
    return this.keySwitch !== undefined;
  }

  passOn(signal: NodeJS.Signals): void {
    // An editor has the terminal and its keys, and the child waits for it.
    if (this.terminal === 'lent' && KEY_SIGNALS.has(signal)) return;
    if (signal !== 'SIGINT') {
      this.mustEnd = true;
      this.child.kill(signal);
      // The child acts on it as soon as it need not wait for an editor any more.
      this.endBorrower(signal);
      if (!this.mayEndSlowly)
        this.lastLimit ??= setTimeout(() => this.endByForce(), LONGEST_END_MS);
    } else if (this.keySwitch) {
      // The child gets it, too. One may be meant for its work: only those who press again want it to end.
      this.keySignals += 1;
      if (this.keySignals < 2) return;
    } else {
      // It knows whether it has got this one, too, and may go on with its work.
      this.tell('SIGINT');
    }
    if (this.isUnwanted) return;
    this.isUnwanted = true;
    this.silentLooks = 0;
    this.stopLooking();
    this.ask();
    this.keepLooking();
  }

  private endByForce(): void {
    this.endBorrower('SIGKILL');
    this.child.kill('SIGKILL');
  }

  private endBorrower(signal: NodeJS.Signals): void {
    if (!this.borrowerFile) return;
    try {
      const pid = Number(readFileSync(this.borrowerFile, 'utf8'));
      if (pid > 1) process.kill(pid, signal);
    } catch {
      // It has just ended.
    }
  }

  /** For a child that was lost: what it could not say at its end, when there is something to go back to. */
  reportLoss(): void {
    // Below the place where the cursor was, rows of the interface are left.
    if (this.terminal === 'held' && process.stdout.isTTY) process.stdout.write('\r\x1b[J');
    if (this.hasForcedEnd) {
      writeStderrLineSafe('The program did not react any more and was ended.');
    }
    const { farewell } = this;
    if (farewell && existsSync(farewell.transcript)) writeStderrLineSafe(farewell.text);
  }

  dispose(): void {
    this.stopLooking();
    clearTimeout(this.firstQuestion);
    clearTimeout(this.lastLimit);
  }

  private follow(terminal: TerminalUse): void {
    const wasLent = this.terminal === 'lent';
    this.lastTold = terminal;
    if (terminal !== 'held') {
      this.terminal = terminal;
      return;
    }
    const hold = () => {
      if (this.lastTold !== 'held') return;
      this.terminal = 'held';
      this.keepLooking();
      this.firstQuestion ??= setTimeout(() => this.ask(), FIRST_QUESTION_MS);
    };
    // Signals are read last: one that was meant for the editor may still be on its way.
    if (wasLent) setImmediate(hold);
    else hold();
  }

  private keepLooking(): void {
    if (this.terminal !== 'held' && !this.isUnwanted) this.stopLooking();
    else this.timer ??= setInterval(() => this.look(), LOOK_EVERY_MS);
  }

  private stopLooking(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private look(): void {
    if (this.isUnwanted && this.silentLooks >= LONGEST_SILENCE) {
      this.hasForcedEnd = true;
      this.child.kill('SIGKILL');
      return;
    }
    if (this.terminal === 'held' && this.silentLooks > 0) this.makeKeysSignals();
    this.ask();
  }

  private ask(): void {
    this.silentLooks += 1;
    // One that lies unread is enough.
    if (!this.isAsked) this.tell('are you awake?');
    this.isAsked = true;
  }

  private tell(word: WordToChild): void {
    this.channel.tell(word);
  }

  /** The interface reads Ctrl+C as a key like any other, which is of no use when it doesn't read. */
  private makeKeysSignals(): void {
    if (this.keySwitch || process.platform === 'win32') return;
    this.keySignals = 0;
    // The child must know it before the first one comes.
    this.tell('keys are signals');
    const keySwitch = switchKeys(this.hasKeyFlags);
    this.keySwitch = keySwitch;
    void keySwitch.done.then(isDone => {
      // On a machine that is busy enough it takes another attempt.
      if (!isDone && !keySwitch.isLeft) this.keySwitch = undefined;
    });
  }

  private async giveKeysBack(): Promise<void> {
    const { keySwitch } = this;
    if (!keySwitch || keySwitch.isLeft) return;
    keySwitch.isLeft = true;
    await keySwitch.done;
    if (!this.channel.isOpen()) return;
    this.keySwitch = undefined;
    this.tell('keys are yours');
  }
}

interface KeySwitch {
  /** Whether it could be done. */
  done: Promise<boolean>;
  isLeft: boolean;
}

/** Another process does it: a terminal that takes no output would stop this one, too. */
function switchKeys(hasKeyFlags: boolean): KeySwitch {
  const flags = hasKeyFlags ? `printf '\\033[=0;1u' && ` : '';
  // The signals come last: the first of them ends this program, too. Ctrl+Z would stop this process alone.
  const program = spawn('sh', ['-c', `${flags}exec stty quit undef susp undef isig`], {
    stdio: ['inherit', 'inherit', 'ignore'],
    timeout: LONGEST_SWITCH_MS,
    killSignal: 'SIGKILL',
  });
  const done = new Promise<boolean>(resolve => {
    program.once('error', () => resolve(false));
    program.once('exit', (code, signal) => resolve(code === 0 || signal === 'SIGINT'));
  });
  return { done, isLeft: false };
}

const KEY_SIGNALS: ReadonlySet<NodeJS.Signals> = new Set(['SIGINT', 'SIGQUIT']);
/** The first picture comes before. */
const FIRST_QUESTION_MS = 500;
const LOOK_EVERY_MS = 2_000;
const LONGEST_SWITCH_MS = 10_000;
/** In looks. */
const LONGEST_SILENCE = 3;
/** Somewhat more than the child gives its own last steps, see `runtime/exitCleanup`. */
const LONGEST_END_MS = 15_000;
