/**
 * Programs that ask something on their terminal wait for ever when nobody answers. A line without an
 * end, which reads like a question and is followed by silence, is taken for one.
 */
export class QuestionWatch {
  private readonly timer: NodeJS.Timeout;
  private isOver = false;

  /** `readLine` gives the unfinished line in which the cursor stands, if there is any. */
  constructor(readLine: () => string | undefined, onQuestion: (question: string) => void) {
    this.timer = setTimeout(() => {
      const line = readLine()?.trim();
      if (!this.isOver && line && isQuestion(line)) onQuestion(line);
    }, SILENCE_MS);
  }

  outputCame(): void {
    if (!this.isOver) this.timer.refresh();
  }

  /** Also when the user has typed something: from then on the program is his. */
  stop(): void {
    this.isOver = true;
    clearTimeout(this.timer);
  }
}

/** Strict, since a program that only works in silence is not to be taken for one that waits. */
export function isQuestion(line: string): boolean {
  return line.length <= MAX_LENGTH && QUESTIONS.some(pattern => pattern.test(line));
}

const QUESTIONS = [
  /\?$/,
  /[[(]\s*(y|yes|no?)\s*[/|]\s*(y|yes|no?)\b[^\])]*[\])]\s*[:?]?$/i,
  /\?\s*[[(][^\])]*[\])]\s*[:?]?$/,
  /\b(password|passphrase|username|login|otp)\b.*:$/i,
  /\b(enter|type|press|choose|select)\b[^:]*[:>]?$/i,
];
const MAX_LENGTH = 200;
/** Long enough for a user who wants to answer to begin with it. */
const SILENCE_MS = 30_000;
