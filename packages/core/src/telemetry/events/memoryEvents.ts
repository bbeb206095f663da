/*
 * Defines the record classes for work on memories, with names that already carry the 'tarn-code.'
 * prefix. Lists of topics are turned into one comma-separated string, so that the field holds a
 * plain value instead of an array. The two recall records have no lists, and their fields pass
 * through unchanged.
 */
import { defineEvent } from './defineEvent.ts';

/** "auto" when the system began by itself, "manual" when the user asked. */
export type MemoryTrigger = 'auto' | 'manual';

export const MemoryExtractEvent = defineEvent(
  'tarn-code.memory.extract',
  (fields: {
    trigger: MemoryTrigger;
    status: string;
    skipped_reason?: string;
    patches_count: number;
    /**
     * An empty list becomes an empty string. The join comes after the spread, so that it replaces
     * the array.
     */
    touched_topics: readonly string[];
    duration_ms: number;
  }) => ({ ...fields, touched_topics: fields.touched_topics.join(',') }),
);
export type MemoryExtractEvent = InstanceType<typeof MemoryExtractEvent>;

export const MemoryDreamEvent = defineEvent(
  'tarn-code.memory.dream',
  (fields: {
    trigger: MemoryTrigger;
    status: string;
    deduped_entries: number;
    /**
     * Exported as text together with a count taken from the list itself: ['a', 'b'] gives 'a,b'
     * and 2. The count stays right even if a topic contains a comma.
     */
    touched_topics: readonly string[];
    duration_ms: number;
  }) => ({
    ...fields,
    touched_topics_count: fields.touched_topics.length,
    touched_topics: fields.touched_topics.join(','),
  }),
);
export type MemoryDreamEvent = InstanceType<typeof MemoryDreamEvent>;

export const MemoryRecallEvent = defineEvent(
  'tarn-code.memory.recall',
  (fields: {
    query_length: number;
    docs_scanned: number;
    docs_selected: number;
    strategy: string;
    duration_ms: number;
  }) => fields,
);
export type MemoryRecallEvent = InstanceType<typeof MemoryRecallEvent>;

/** Recalled memories reached the model, or came too late. */
export const MemoryRecallDeliveryEvent = defineEvent(
  'tarn-code.memory.recall.delivery',
  (fields: {
    phase: string;
    delivery_point: string;
    discard_reason?: string;
    strategy: string;
    docs_selected: number;
    latency_ms: number;
  }) => fields,
);
export type MemoryRecallDeliveryEvent = InstanceType<typeof MemoryRecallDeliveryEvent>;
