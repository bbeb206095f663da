import { getRecoveryContinuationSuffix } from './outputRecovery.ts';

/**
 * Lets through what is new in a continued answer. Models tend to repeat their last lines first, and
 * front ends append whatever they get. So the beginning waits for as long as it may be a repetition;
 * then the same function decides that also joins the stored texts.
 */
export class ContinuationText {
  private readonly earlier: string;
  private readonly tail: string;
  private held = '';
  /** Everything from here on is new. */
  isDecided = false;

  constructor(earlier: string) {
    this.earlier = earlier;
    this.tail = earlier.slice(-LOOK_BACK_CHARS);
  }

  /** Gives what can be shown now. */
  push(text: string): string {
    if (this.isDecided) return text;
    this.held += text;
    const beginning = this.held.trimStart();
    const mayRepeat = beginning.length <= MAX_HELD_CHARS && this.tail.includes(beginning);
    return mayRepeat ? '' : this.end();
  }

  /** The text ends here, or something else follows it. */
  end(): string {
    if (this.isDecided || this.held === '') return '';
    this.isDecided = true;
    return getRecoveryContinuationSuffix(this.earlier, this.held);
  }
}

const LOOK_BACK_CHARS = 6_000;
const MAX_HELD_CHARS = 2_000;
