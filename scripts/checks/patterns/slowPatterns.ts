import { OutOfTimeError, runInTime } from '../../../packages/core/src/utils/async/runInTime.ts';
import { type HostileText, listHostileTexts, writeHostileText } from './hostileTexts.ts';

/** The text of which a pattern needs much more than five times as long for five times as much. */
export function findSlowText(source: string, flags: string): HostileText | undefined {
  let tried: HostileText | undefined;
  const texts = listHostileTexts(source, flags);
  const search = (): HostileText | undefined =>
    texts.find(text => {
      tried = text;
      return measure(source, flags, text, 8_000) > 2 && grows(source, flags, text);
    });
  // A pattern that would work for hours is ended. A computer that stands still now and then gets a second try.
  for (let attempt = 0; attempt < 2; attempt++) {
    try {
      return runInTime(search, 1_000);
    } catch (error) {
      if (!(error instanceof OutOfTimeError)) throw error;
    }
  }
  return tried;
}

/** Other programs may slow down one of the measurements, but hardly always the longer one. */
function grows(source: string, flags: string, text: HostileText): boolean {
  return [1, 2, 3].every(() => {
    const short = measure(source, flags, text, 8_000);
    return measure(source, flags, text, 40_000) > 12 * Math.max(short, 0.5);
  });
}

function measure(source: string, flags: string, hostile: HostileText, length: number): number {
  const text = writeHostileText(hostile, length);
  const pattern = new RegExp(source, flags);
  const start = performance.now();
  if (pattern.sticky) readPieces(pattern, text);
  else if (pattern.global) text.replace(pattern, '');
  else pattern.test(text);
  return performance.now() - start;
}

/** A sticky pattern serves a loop. What it doesn't take, the loop reads as a word, a gap or a sign. */
function readPieces(pattern: RegExp, text: string): void {
  for (let at = 0; at < text.length; ) {
    pattern.lastIndex = at;
    if (pattern.test(text) && pattern.lastIndex > at) {
      at = pattern.lastIndex;
    } else {
      PIECE.lastIndex = at;
      at += PIECE.exec(text)?.[0].length ?? 1;
    }
  }
}

const PIECE = /\w+|\s+|[\s\S]/y;
