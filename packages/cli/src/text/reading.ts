/** What a front end has just drawn of a text that is longer than its room, in rows or in pixels. */
export interface ShownPart {
  /** Changes with everything that moves its places, such as another width. */
  layout: string;
  length: number;
  start: number;
  end: number;
  showFrom: (place: number) => void;
}

/**
 * How much of a question was on the screen. A "yes" before its end has been there would agree to something
 * unseen, so it only turns the page. A text that fits is answered at once.
 */
export class Reading {
  private shown: ShownPart | undefined;
  /** No two of them touch each other. */
  private seen: Range[] = [];
  /** Runs while the key that has turned the last page may be held down still, or pressed in a hurry. */
  private rest: ReturnType<typeof setTimeout> | undefined;

  noteShown(part: ShownPart): void {
    const before = this.shown;
    const wasRead = this.isRead();
    if (part.layout !== before?.layout) this.seen = [];
    this.shown = part;
    const touches = ({ start, end }: Range) => start <= part.end && end >= part.start;
    const joined = [part, ...this.seen.filter(touches)];
    this.seen = [
      ...this.seen.filter(range => !touches(range)),
      {
        start: Math.min(...joined.map(({ start }) => start)),
        end: Math.max(...joined.map(({ end }) => end)),
      },
    ];
    const hasOtherWindow =
      before && (before.layout !== part.layout || sizeOf(before) !== sizeOf(part));
    // A larger one shows the rest to a user who is just pressing the key that reads on.
    if (hasOtherWindow && !wasRead && this.isRead()) this.awaitRest(LOOK_MS);
  }

  /** The window has no room for any of it. */
  noteHidden(): void {
    this.seen = [];
    this.shown = NOTHING;
  }

  /** Whether a "yes" counts. If not, the user is led to what has not been in sight. */
  takesYes(): boolean {
    if (!this.shown) return false;
    const isRead = this.isRead();
    if (isRead && this.rest === undefined) return true;
    this.awaitRest(isRead ? KEY_REST_MS : LOOK_MS);
    // A user who has jumped to the end is led back to what he has left out.
    if (!isRead) this.shown.showFrom(this.getSeenEnd());
    return false;
  }

  private isRead(): boolean {
    return this.shown !== undefined && this.getSeenEnd() >= this.shown.length;
  }

  private getSeenEnd(): number {
    return this.seen.find(({ start }) => start <= 0)?.end ?? 0;
  }

  private awaitRest(ms: number): void {
    clearTimeout(this.rest);
    this.rest = setTimeout(() => {
      // Keys that a busy program has not read yet are older than this moment.
      this.rest = setTimeout(() => {
        this.rest = undefined;
      });
    }, ms);
  }
}

const NOTHING: ShownPart = { layout: '', length: 1, start: 0, end: 0, showFrom: () => {} };

type Range = Pick<ShownPart, 'start' | 'end'>;

function sizeOf({ start, end }: Range): number {
  return end - start;
}

/** Longer than most keyboards wait before they repeat a key. */
const LOOK_MS = 700;
const KEY_REST_MS = 300;
