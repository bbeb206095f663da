/** Notices when streamed text says the same over and over. */
export class RepeatedTextDetector {
  /** One period of the last repetition, for the debug log. */
  lastExcerpt = '';
  private readonly prose = new ProseFilter();
  private text = '';
  private unchecked = 0;

  /** Takes the text as it streams in. True once it repeats itself. */
  push(piece: string): boolean {
    for (const { text, isProse } of this.prose.split(piece)) {
      if (!isProse) {
        this.text = '';
        this.unchecked = 0;
        continue;
      }
      this.text += text;
      this.unchecked += text.length;
      if (this.unchecked < CHUNK_LENGTH) continue;
      this.unchecked = 0;
      this.text = this.text.slice(-KEPT_LENGTH);
      if (this.endsInRepetition()) return true;
    }
    return false;
  }

  private endsInRepetition(): boolean {
    const positions = findLastOccurrences(this.text);
    const first = positions[0];
    const last = positions.at(-1);
    if (first === undefined || last === undefined || positions.length < REPEATS) return false;
    const stride = last - (positions.at(-2) ?? last);
    // Lines that only begin alike, such as paths in one folder, are no repetition.
    if (!isRegionPeriodicWithStride(this.text, first, last + CHUNK_LENGTH, stride)) return false;
    if (!isClusteredChunkRepetition(positions) && last - first < MIN_PERIODIC_REGION) return false;
    this.lastExcerpt = captureChantExcerpt(this.text, positions);
    return true;
  }
}

/** Whether the latest occurrences of a chunk lie close together. */
export function isClusteredChunkRepetition(positions: readonly number[]): boolean {
  const recent = positions.slice(-REPEATS);
  const first = recent[0];
  const last = recent.at(-1);
  if (first === undefined || last === undefined || recent.length < REPEATS) return false;
  return (last - first) / (REPEATS - 1) <= 1.5 * CHUNK_LENGTH;
}

/** Whether each character of the region equals the one a stride further on. */
export function isRegionPeriodicWithStride(
  text: string,
  start: number,
  end: number,
  stride: number,
): boolean {
  if (stride <= 0 || end - start <= stride) return false;
  for (let at = start; at + stride < end; at++) {
    if (text.charCodeAt(at) !== text.charCodeAt(at + stride)) return false;
  }
  return true;
}

/** What is repeated, cut to a length that a log can take. */
export function captureChantExcerpt(text: string, positions: readonly number[]): string {
  const [previous = 0, last = 0] = positions.slice(-2);
  return text.slice(previous, previous + Math.min(Math.max(0, last - previous), MAX_EXCERPT));
}

const CHUNK_LENGTH = 50;
const REPEATS = 10;
const MIN_PERIODIC_REGION = 1_500;
const MAX_EXCERPT = 200;
/** Long enough for a paragraph that comes ten times. */
const KEPT_LENGTH = 20_000;

/** Where the last chunk of the text stands, oldest first and without overlaps. */
function findLastOccurrences(text: string): number[] {
  const chunk = text.slice(-CHUNK_LENGTH);
  const positions: number[] = [];
  let at = text.length - CHUNK_LENGTH;
  while (at >= 0 && positions.length < REPEATS) {
    positions.unshift(at);
    if (at < CHUNK_LENGTH) break;
    at = text.lastIndexOf(chunk, at - CHUNK_LENGTH);
  }
  return positions;
}

/** Tells text from code blocks and tables: data repeats itself honestly. */
class ProseFilter {
  private isFenced = false;
  /** The beginning of the current line, until it shows what the line is. */
  private lineStart: string | undefined = '';
  private isProseLine = true;

  *split(piece: string): Generator<{ text: string; isProse: boolean }, void, void> {
    for (const part of piece.split(/(?<=\n)/)) {
      let text = part;
      if (this.lineStart !== undefined) {
        text = this.lineStart + part;
        if (text.trim().length < FENCE_LENGTH && !text.endsWith('\n')) {
          this.lineStart = text;
          continue;
        }
        this.beginLine(text.trimStart());
      }
      if (text) yield { text, isProse: this.isProseLine };
      this.lineStart = part.endsWith('\n') ? '' : undefined;
    }
  }

  private beginLine(text: string): void {
    const isFence = text.startsWith('```') || text.startsWith('~~~');
    this.isProseLine = !isFence && !this.isFenced && !text.startsWith('|');
    if (isFence) this.isFenced = !this.isFenced;
  }
}

const FENCE_LENGTH = 3;
