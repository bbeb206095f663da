import type { TerminalUse } from './terminalUse.ts';

/** What a command wants to have typed. */
export type WantedInput =
  | { kind: 'answer'; question: string }
  /** It reads line after line, like a shell. */
  | { kind: 'lines'; prompt: string }
  /** It fills the screen, like an editor. */
  | { kind: 'keys' };

export interface TerminalLook extends TerminalUse {
  /** The unfinished line in which the cursor stands. */
  line: string;
  isFullScreen: boolean;
}

/** A terminal as the watch sees it. */
export interface WatchedTerminal {
  readScreen(): Pick<TerminalLook, 'line' | 'isFullScreen'>;
  readUse(screen: Pick<TerminalLook, 'line' | 'isFullScreen'>): Promise<TerminalUse>;
}

/**
 * Programs that want something typed wait for ever without a user. What they do with their terminal
 * gives them away, whichever programs they are.
 */
export class InputWatch {
  private readonly timer: NodeJS.Timeout;
  private isOver = false;
  private lastDrawing = 0;
  /** Since the last look. What comes almost at once is one. */
  private drawings = 0;
  private wanted: WantedInput | undefined;
  private looks = 0;

  constructor(terminal: WatchedTerminal, onWanted: (wanted: WantedInput) => void) {
    this.timer = setInterval(async () => {
      const drawings = this.drawings;
      this.drawings = 0;
      const screen = terminal.readScreen();
      const isCalm = drawings === 0 || (screen.isFullScreen && drawings <= CALM_DRAWINGS);
      const wanted = isCalm
        ? judgeLook({ ...screen, ...(await terminal.readUse(screen)) })
        : undefined;
      if (this.isOver) return;
      this.looks = wanted?.kind === this.wanted?.kind ? this.looks + 1 : 1;
      this.wanted = wanted;
      if (!wanted || this.looks < PATIENCE[wanted.kind]) return;
      this.stop();
      onWanted(wanted);
    }, LOOK_MS);
  }

  outputCame(): void {
    const now = Date.now();
    if (now - this.lastDrawing <= ONE_DRAWING_MS) return;
    this.lastDrawing = now;
    this.drawings++;
  }

  /** Also when the user has typed something: from then on the program is his. */
  stop(): void {
    this.isOver = true;
    clearInterval(this.timer);
  }
}

/** Strict, since a program that only works in silence is not to be taken for one that waits. */
export function judgeLook(look: TerminalLook): WantedInput | undefined {
  const { isFullScreen, takesEachKey, isReading } = look;
  const line = look.line.trim();
  if (isFullScreen && (takesEachKey || isReading)) return { kind: 'keys' };
  if (isQuestion(line)) return { kind: 'answer', question: line };
  if (line.length > MAX_LENGTH) return undefined;
  if (!takesEachKey && !isReading) return undefined;
  if (PROMPT.test(line) || (isReading && !line)) return { kind: 'lines', prompt: line };
  return isReading || PROPOSAL.test(line) ? { kind: 'answer', question: line } : undefined;
}

export function isQuestion(line: string): boolean {
  return line.length <= MAX_LENGTH && QUESTIONS.some(pattern => pattern.test(line));
}

const QUESTIONS = [
  /\?$/,
  /[[(]\s*(y|yes|no?)\s*[/|]\s*(y|yes|no?)\b[^\])]{0,200}[\])]\s*[:?]?$/i,
  /\?\s*[[(][^\])]{0,200}[\])]\s*[:?]?$/,
  /\b(password|passphrase|username|login|otp)\b.{0,200}:$/i,
  /\bpress (any|a|the|enter|return|ctrl|\w\b|\W)[^:]*[:>]?$/i,
  // As an order. `Type checking...` and `Running select queries` tell what a program does.
  /(^|[^\w\s]\s+|\b(please|to)\s)(enter|type(?![ -]?check)|choose|select)\b[^:]*(?<![.…])[:>]?$/i,
];
/** `>>>`, `mysql>`, `me@host:~$`, `(gdb)` and `In [1]:`, but no arrow that shows progress. */
const PROMPT = /^(?:[^<]*[^<=-])?>$|(?:^|[^#])[$#]$|^\(\w+\)$|^In \[\d+\]:$/;
/** `package name: (odds)` */
const PROPOSAL = /: \([^()%]*\)$/;
const MAX_LENGTH = 200;

const LOOK_MS = 3_000;
/** How many looks in a row. A user who wants to answer needs time to begin with it. */
const PATIENCE: Readonly<Record<WantedInput['kind'], number>> = { answer: 10, lines: 2, keys: 2 };
/** `top` draws its figures anew now and then; a program that shows its progress does so all the time. */
const CALM_DRAWINGS = 4;
const ONE_DRAWING_MS = 100;
