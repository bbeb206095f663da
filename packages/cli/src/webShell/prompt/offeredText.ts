import { Changes } from '../parts/changes.ts';

/** Words that some other part of the page puts into the prompt box. */
class OfferedText extends Changes {
  text: string | undefined;

  offer(text: string): void {
    this.text = text;
    this.announce();
  }

  take(): string | undefined {
    const { text } = this;
    this.text = undefined;
    return text;
  }
}

export const offeredText = new OfferedText();
