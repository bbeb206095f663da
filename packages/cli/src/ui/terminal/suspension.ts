/** Ctrl+Z: the shell gets its terminal back as it was, and the interface goes on after "fg". */
import type { TerminalSession } from './terminalSession.ts';

export interface Suspension {
  suspend: () => void;
  dispose: () => void;
}

interface SuspensionOptions {
  terminal: Pick<TerminalSession, 'enter' | 'leave'>;
  onResume: () => void;
}

export function watchSuspension({ terminal, onResume }: SuspensionOptions): Suspension {
  if (process.platform === 'win32') return { suspend: () => {}, dispose: () => {} };

  const suspend = () => {
    terminal.leave();
    // With no listener the signal does what it always does.
    process.off('SIGTSTP', suspend);
    let hasResumed = false;
    const resume = () => {
      if (hasResumed) return;
      hasResumed = true;
      clearTimeout(timer);
      process.off('SIGCONT', resume);
      process.on('SIGTSTP', suspend);
      // Of a new size only the program in the foreground is told, which was the shell meanwhile.
      process.emit('SIGWINCH', 'SIGWINCH');
      terminal.enter();
      onResume();
    };
    process.prependListener('SIGCONT', resume);
    // Who started us waits in the same group, and the shell looks at all of it.
    process.kill(0, 'SIGTSTP');
    // Without a shell that could go on with us the system ignores the signal.
    const timer = setTimeout(resume, STOP_LIMIT_MS);
  };
  process.on('SIGTSTP', suspend);
  return { suspend, dispose: () => void process.off('SIGTSTP', suspend) };
}

const STOP_LIMIT_MS = 200;
