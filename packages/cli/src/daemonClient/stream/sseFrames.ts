import {
  type DaemonEventEnvelope,
  EVENT_SCHEMA_VERSION,
} from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** The complete frames of a text, without their ends, and what is left behind the last one. */
export function consumeFrames(buffer: string): { frames: string[]; tail: string } {
  const frames: string[] = [];
  let start = 0;
  let plainEnd = 0;
  while (start < buffer.length) {
    // A text without such ends is not searched again for each frame.
    if (plainEnd >= 0) plainEnd = buffer.indexOf('\n\n', start);
    if (plainEnd < 0) {
      const end = buffer.indexOf('\r\n\r\n', start);
      if (end < 0) break;
      frames.push(buffer.slice(start, end));
      start = end + 4;
      continue;
    }
    // Up to the first line feed of the end that was found, which may close a longer one.
    const frame = buffer.slice(start, plainEnd + 1);
    const end = frame.indexOf('\r\n\r\n');
    frames.push(end < 0 ? frame.slice(0, -1) : frame.slice(0, end));
    start += end < 0 ? frame.length + 1 : end + 4;
  }
  return { frames, tail: buffer.slice(start) };
}

/**
 * Finds the frames in a text that arrives in pieces. What was searched is not searched again: an event of
 * many megabytes comes in hundreds of pieces.
 */
export class FrameCollector {
  private searched: string[] = [];
  /** The end of the last piece, in which the end of a frame may have begun. */
  private recent = '';

  add(piece: string): string[] {
    const { frames, tail } = consumeFrames(this.recent + piece);
    const [first] = frames;
    if (first !== undefined && this.searched.length > 0) {
      // All at once: each step of joining would copy the whole text.
      frames[0] = [...this.searched, first].join('');
      this.searched = [];
    }
    const cut = Math.max(0, tail.length - LONGEST_FRAME_END + 1);
    if (cut > 0) this.searched.push(tail.slice(0, cut));
    this.recent = tail.slice(cut);
    return frames;
  }
}

const LONGEST_FRAME_END = '\r\n\r\n'.length;

/** The event in a frame; none in a sign of life, and none in what this version doesn't know. */
export function parseFrame(frame: string): DaemonEventEnvelope | undefined {
  const data = readFrameData(frame);
  if (data === undefined) return undefined;
  let event: unknown;
  try {
    event = JSON.parse(data);
  } catch {
    return undefined;
  }
  return isEvent(event) ? event : undefined;
}

/** What stands behind `data:`, its lines joined. */
export function readFrameData(frame: string): string | undefined {
  let data: string | undefined;
  for (let start = 0; start < frame.length; ) {
    const lineFeed = frame.indexOf('\n', start);
    const next = lineFeed < 0 ? frame.length : lineFeed;
    if (frame.startsWith('data:', start)) {
      const from = start + (frame[start + 5] === ' ' ? 6 : 5);
      const value = frame.slice(from, frame[next - 1] === '\r' ? next - 1 : next);
      data = data === undefined ? value : `${data}\n${value}`;
    }
    start = next + 1;
  }
  return data;
}

function isEvent(value: unknown): value is DaemonEventEnvelope {
  if (!isRecord(value)) return false;
  const { v, type, id } = value;
  const hasGoodId = !('id' in value) || (Number.isSafeInteger(id) && Number(id) >= 1);
  return v === EVENT_SCHEMA_VERSION && typeof type === 'string' && hasGoodId;
}
