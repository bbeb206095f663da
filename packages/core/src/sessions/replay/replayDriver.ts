import type { ChatRecord } from '../records/chatRecord.ts';
import { SegmentCounter } from '../updates/segments.ts';
import {
  DefaultTranscriptReplayMachine,
  type ReplayEmission,
  type ReplayMachineOptions,
} from './replayMachine.ts';
import type { ReplaySnapshot } from './replayState.ts';

export interface ReplayOptions extends ReplayMachineOptions {
  /** Tells the segments of this replay from those of others. */
  segmentPrefix?: string;
  /** More pages follow, so calls without a result stay open. */
  isUnfinished?: boolean;
}

/** Shows a conversation, or a page of one, again. Gives what the next page goes on with. */
export function* replayTranscript(
  records: Iterable<ChatRecord>,
  { segmentPrefix = 'replay', isUnfinished = false, ...options }: ReplayOptions = {},
): Generator<ReplayEmission, ReplaySnapshot, void> {
  const machine = new DefaultTranscriptReplayMachine(options);
  const segments = new SegmentCounter(segmentPrefix);
  const mark = (emission: ReplayEmission): ReplayEmission => ({
    ...emission,
    update: segments.mark(emission.update),
  });
  for (const record of records) {
    for (const emission of machine.projectRecord(record)) yield mark(emission);
  }
  if (!isUnfinished) for (const emission of machine.finalize()) yield mark(emission);
  return machine.snapshot();
}
