/** Ctrl+Z: the shell gets its terminal back as it was, and the interface goes on after "fg". */
import type { TerminalSession } from './terminalSession.ts';

export interface Suspension {
  suspend: () => void;
  /** While another program has the terminal, the system stops this one like all others of the job. */
  pause: () => void;
  watch: () => void;
  dispose: () => void;
}

interface SuspensionOptions {
  terminal: Pick<TerminalSession, 'enter' | 'leave'>;
  onResume: () => void;
}

export function watchSuspension({ terminal, onResume }: SuspensionOptions): Suspension {
  if (process.platform === 'win32') {
    return { suspend: () => {}, pause: () => {}, watch: () => {}, dispose: () => {} };
  }

  /** Set from the moment in which this process stops itself. */
  let timer: NodeJS.Timeout | undefined;
  const pause = () => void process.off('SIGTSTP', suspend);
  const watch = () => {
    pause();
    process.on('SIGTSTP', suspend);
  };
  const suspend = () => {
    terminal.leave();
    // With no listener the signal does what it always does.
    pause();
    // Who started us waits in the same group, and the shell looks at all of it.
    process.kill(0, 'SIGTSTP');
    // Without a shell that could go on with us the system ignores the signal.
    timer = setTimeout(resume, STOP_LIMIT_MS);
  };
  const resume = () => {
    // Stopped by force, as with SIGSTOP: the shell has set the terminal for itself meanwhile.
    if (!timer) terminal.leave();
    clearTimeout(timer);
    timer = undefined;
    watch();
    // Of a new size only the program in the foreground is told, which was the shell meanwhile.
    process.emit('SIGWINCH', 'SIGWINCH');
    terminal.enter();
    onResume();
  };
  watch();
  process.prependListener('SIGCONT', resume);
  return {
    suspend,
    pause,
    watch,
    dispose: () => {
      pause();
      clearTimeout(timer);
      process.off('SIGCONT', resume);
    },
  };
}

const STOP_LIMIT_MS = 200;
