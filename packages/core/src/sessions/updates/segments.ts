import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import type { SessionUpdate } from './sessionUpdate.ts';
import { withTranscriptSegmentId } from './updateMeta.ts';

/** Names what an update may go on with. Nothing for one that stands alone. */
export function transcriptSegmentLane(update: SessionUpdate): string | undefined {
  const { sessionUpdate, _meta: meta } = update;
  switch (sessionUpdate) {
    case 'user_message_chunk':
    case 'agent_message_chunk':
    case 'agent_thought_chunk': {
      const parent = readText(meta, 'parentToolCallId') ?? 'root';
      const content: unknown = update.content;
      const type = readText(content, 'type');
      if (type === undefined || (type === 'text' && !readText(content, 'text'))) return undefined;
      return `${sessionUpdate}:${type}:${parent}`;
    }
    case 'shell_output':
    case 'tool_output':
      return [sessionUpdate, readText(meta, 'source'), readText(update, 'stream')]
        .map(name => name ?? '')
        .join(':');
    default:
      return undefined;
  }
}

/** Counts up whenever the lane or the source changes: the same live and when it is shown again. */
export class SegmentCounter {
  private readonly prefix: string;
  private count = 0;
  private last: string | undefined;

  constructor(prefix: string) {
    this.prefix = prefix;
  }

  /** What comes next goes on with nothing, even if it looks like more of the same. */
  breakOff(): void {
    this.last = undefined;
  }

  mark(update: SessionUpdate): SessionUpdate {
    const lane = transcriptSegmentLane(update);
    const transcript = readMember(update._meta, 'tarnTranscript');
    const sources = isRecord(transcript) ? transcript['sourceRecordIds'] : undefined;
    const standsAlone = readMember(update._meta, 'tarnDiscreteMessage') === true;
    const place = lane && !standsAlone ? JSON.stringify([lane, sources]) : undefined;
    if (place === undefined || place !== this.last) this.count++;
    this.last = place;
    return lane ? withTranscriptSegmentId(update, `${this.prefix}:${this.count}`) : update;
  }
}
