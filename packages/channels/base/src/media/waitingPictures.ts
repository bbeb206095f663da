import type { ChannelEnvelope, ChannelImage } from '../inbound/envelope.ts';

interface WaitingPicture {
  envelope: ChannelEnvelope;
  /** With true it becomes a prompt of its own. */
  end: (isAlone: boolean) => void;
}

/** What a message has to do with the pictures before it. Asked when its turn to be prepared has come. */
export interface PicturePlace {
  takeEarlier(): readonly ChannelImage[];
  /** False when the next message takes the pictures of this one. */
  isPrompt(): Promise<boolean>;
}

/**
 * People send a picture, and then say what they want to know of it. So a picture without words waits a while
 * for the next message of its sender, and goes with that.
 */
export class WaitingPictures {
  private readonly waiting = new Map<string, WaitingPicture>();
  private readonly waitMs: number;

  constructor(waitMs = 30_000) {
    this.waitMs = waitMs;
  }

  /** Called for each message in the moment in which it comes. */
  meet(envelope: ChannelEnvelope, hasOnlyPictures: boolean): PicturePlace {
    const key = JSON.stringify([envelope.chatId, envelope.threadId]);
    const earlier = envelope.text.startsWith('/') ? undefined : this.waiting.get(key);
    // The words of another member are about something else.
    const isMeant = earlier?.envelope.senderId === envelope.senderId;
    earlier?.end(!isMeant);
    const isPrompt = hasOnlyPictures ? this.wait(key, envelope) : Promise.resolve(true);
    return {
      takeEarlier: () => (isMeant ? (earlier?.envelope.images ?? []) : []),
      isPrompt: () => isPrompt,
    };
  }

  private wait(key: string, envelope: ChannelEnvelope): Promise<boolean> {
    return new Promise(resolve => {
      const end = (isAlone: boolean) => {
        clearTimeout(timer);
        if (this.waiting.get(key) === picture) this.waiting.delete(key);
        resolve(isAlone);
      };
      const timer = setTimeout(end, this.waitMs, true).unref();
      const picture = { envelope, end };
      this.waiting.set(key, picture);
    });
  }
}
