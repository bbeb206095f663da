import { type RefObject, useEffect, useRef } from 'react';
import type { PromptHandle } from '../../components/prompt/PromptInput.tsx';
import type { InterruptedWork } from '../../dialogs/parts/useTypingGuard.ts';

interface Surroundings {
  /** What asks the user for something. */
  question: 'approval' | 'dialog' | undefined;
  /** Whether keys go to a running command, or to the mark of what runs in the background. */
  isElsewhere: boolean;
  prompt: RefObject<PromptHandle | null>;
}

/** Notes, at the moment in which a question appears, what the user was at. Further questions change nothing. */
export function useInterruptedWork(now: Surroundings): RefObject<InterruptedWork> {
  const interrupted = useRef<InterruptedWork>(undefined);
  const before = useRef<Omit<Surroundings, 'prompt'>>({ question: undefined, isElsewhere: false });
  const { question, isElsewhere, prompt } = now;
  const last = before.current;
  before.current = { question, isElsewhere };
  if (!question) interrupted.current = undefined;
  else if (question === 'approval' && (last.question === 'dialog' || last.isElsewhere)) {
    interrupted.current = 'elsewhere';
  } else if (!last.question) {
    interrupted.current = prompt.current?.getWork();
  }
  useEffect(() => {
    // Behind the "fg" of a shell a second Return is pressed easily.
    const comeBack = () => {
      interrupted.current = 'elsewhere';
    };
    if (process.platform !== 'win32') process.on('SIGCONT', comeBack);
    return () => void process.off('SIGCONT', comeBack);
  }, []);
  return interrupted;
}
