import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type OutboundFile, readOutboundMedia } from './outboundFiles.ts';
import { parseOutboundMediaMarkers } from './outboundMarkers.ts';

export interface IllustratedText {
  /** Says also which pictures are missing. */
  text: string;
  pictures: OutboundFile[];
}

/** An answer, and the pictures that the agent wants to show with it. */
export async function takeMarkedPictures(answer: string, cwd: string): Promise<IllustratedText> {
  const { cleanedText, media } = parseOutboundMediaMarkers(answer);
  const pictures: OutboundFile[] = [];
  const notes: string[] = [];
  for (const { path } of media) {
    try {
      pictures.push(await readOutboundMedia(path, cwd));
    } catch (error) {
      notes.push(describeMissing(error));
    }
  }
  return { text: [cleanedText, ...notes].filter(Boolean).join('\n\n'), pictures };
}

export interface PictureRoad {
  send: (picture: OutboundFile) => Promise<void>;
  /** In words, when a picture did not go out. */
  tell: (text: string) => Promise<void>;
}

/** The words of the answer have arrived already, so a picture that fails is no failure of the answer. */
export async function sendMarkedPictures(
  pictures: readonly OutboundFile[],
  { send, tell }: PictureRoad,
): Promise<void> {
  for (const picture of pictures) {
    try {
      await send(picture);
    } catch (error) {
      await tell(describeMissing(error));
    }
  }
}

function describeMissing(error: unknown): string {
  return `(A picture could not be sent: ${getErrorMessage(error)})`;
}
