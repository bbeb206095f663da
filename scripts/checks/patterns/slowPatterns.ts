import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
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
  // A pattern that would work for hours is ended. On a busy computer the time may have gone to other programs.
  for (let attempt = 0; attempt < 10; attempt++) {
    const start = getCpuTime();
    try {
      return runInTime(search, TIME_LIMIT_MS);
    } catch (error) {
      if (!(error instanceof OutOfTimeError)) throw error;
    }
    if (attempt > 0 && getCpuTime() - start > 0.8 * TIME_LIMIT_MS) break;
  }
  return tried;
}

const TIME_LIMIT_MS = 1_000;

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
  const start = getCpuTime();
  if (pattern.sticky) readPieces(pattern, text);
  else if (pattern.global) text.replace(pattern, '');
  else pattern.test(text);
  return getCpuTime() - start;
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
