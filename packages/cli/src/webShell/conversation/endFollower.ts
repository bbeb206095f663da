import { Changes } from '../parts/changes.ts';

/** Keeps the end of a conversation in sight while the reader is there, and never moves it away from elsewhere. */
export class EndFollower extends Changes {
  isAtEnd = true;
  private readonly scroller: HTMLElement;
  private readonly observer = new ResizeObserver(() => this.follow());
  private lastTop = 0;
  private lastHeight = 0;

  constructor(scroller: HTMLElement, content: HTMLElement) {
    super();
    this.scroller = scroller;
    this.observer.observe(scroller);
    this.observer.observe(content);
    scroller.addEventListener('scroll', this.look, { passive: true });
    this.follow();
  }

  goToEnd(): void {
    this.setAtEnd(true);
    this.follow();
  }

  /** After something was put in above. Most browsers see to it themselves. */
  keepPlace(): void {
    const { scroller } = this;
    if (this.isAtEnd || CSS.supports('overflow-anchor', 'auto')) return;
    scroller.scrollTop = scroller.scrollHeight - this.lastHeight + this.lastTop;
  }

  end(): void {
    this.observer.disconnect();
    this.scroller.removeEventListener('scroll', this.look);
  }

  private follow(): void {
    if (this.isAtEnd) this.scroller.scrollTop = this.scroller.scrollHeight;
  }

  private readonly look = () => {
    const { scrollTop, scrollHeight, clientHeight } = this.scroller;
    const distance = scrollHeight - clientHeight - scrollTop;
    // Only the reader goes up. When something below has become shorter, the end is still the end.
    if (scrollTop < this.lastTop && distance > NEAR) this.setAtEnd(false);
    else if (distance <= NEAR) this.setAtEnd(true);
    this.lastTop = scrollTop;
    this.lastHeight = scrollHeight;
  };

  private setAtEnd(isAtEnd: boolean): void {
    if (this.isAtEnd === isAtEnd) return;
    this.isAtEnd = isAtEnd;
    this.announce();
  }
}

const NEAR = 16;
