/*
 * Checks what the exported records look like, since their field names and defaults are what
 * readers depend on. Records are built directly with fixed values, without any logger or exporter.
 * A table covers arguments that could be swapped, defaults and values that are reshaped; separate
 * tests cover the order of the first keys, fields that must be absent and the record with two
 * names.
 */
import { expect, test } from 'vitest';
import {
  ContentRetryFailureEvent,
  makeChatCompressionEvent,
  PromptSuggestionEvent,
} from './conversationEvents.ts';
import {
  ExtensionUpdateEvent,
  HookCallEvent,
  KittySequenceOverflowEvent,
} from './interfaceEvents.ts';
import { MemoryDreamEvent } from './memoryEvents.ts';
import {
  RepeatedToolFailureGuardEvent,
  ToolOutputTruncatedEvent,
  WorkflowRunEvent,
} from './toolEvents.ts';

test('every record begins with its name and the time', () => {
  const event = new ExtensionUpdateEvent('lint', 'id-1', '2.0', '1.9', 'git', 'success');
  // Object.keys gives string keys in the order in which they were set, so this holds only while
  // the stamp is assigned before the fields.
  expect(Object.keys(event).slice(0, 2)).toEqual(['event.name', 'event.timestamp']);
  expect(event['event.timestamp']).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/);
});

// Each row pairs a record with the fields it must contain. The rows with many arguments use values
// that differ, so that a swap shows: version '2.0' and previous version '1.9' cannot trade places
// unnoticed. The sequence of 21 characters is one over the limit and must come out with 20.
test.each([
  [
    new ContentRetryFailureEvent(3, 'EMPTY_STREAM', 'm1', 900),
    { total_attempts: 3, final_error_type: 'EMPTY_STREAM', model: 'm1', total_duration_ms: 900 },
  ],
  [
    new ExtensionUpdateEvent('lint', 'id-1', '2.0', '1.9', 'git', 'success'),
    { extension_id: 'id-1', extension_version: '2.0', extension_previous_version: '1.9' },
  ],
  [
    new HookCallEvent('Stop', 'command', 'make', 'in', 12, false, 'out', 2, 'so', 'se', 'no'),
    { hook_input: 'in', duration_ms: 12, success: false, hook_output: 'out', exit_code: 2 },
  ],
  [new KittySequenceOverflowEvent(21, 'x'.repeat(21)), { truncated_sequence: 'x'.repeat(20) }],
  [new PromptSuggestionEvent({ outcome: 'ignored' }), { prompt_id: 'user_intent' }],
  [new PromptSuggestionEvent({ outcome: 'ignored', prompt_id: '' }), { prompt_id: '' }],
  [
    new MemoryDreamEvent({
      trigger: 'auto',
      status: 'updated',
      deduped_entries: 0,
      touched_topics: ['a', 'b'],
      duration_ms: 1,
    }),
    { touched_topics: 'a,b', touched_topics_count: 2 },
  ],
  [
    new WorkflowRunEvent({
      status: 'completed',
      agents_dispatched: 1,
      agents_completed: 1,
      phase_count: 1,
      tokens_spent: 1,
      duration_ms: 1,
    }),
    { agents_failed: 0, agents_cached: 0, agents_respawned: 0 },
  ],
])('%o', (event, fields) => {
  // toMatchObject looks only at the listed fields, so a row need not repeat the name, the time or
  // fields that do not matter to it.
  expect(event).toMatchObject(fields);
});

test('what was not given makes no field where readers tell the two apart', () => {
  // Compares the keys, because toEqual on the objects themselves would treat a field holding
  // undefined like a missing one.
  expect(Object.keys(makeChatCompressionEvent({ tokens_before: 9, tokens_after: 4 }))).toEqual([
    'event.name',
    'event.timestamp',
    'tokens_before',
    'tokens_after',
  ]);
  // reset_reason is given as undefined on purpose: this differs from leaving it out, as the key
  // exists until onlyGiven removes it.
  const guard = new RepeatedToolFailureGuardEvent({
    prompt_id: 'p',
    route: 'main',
    mode: 'advise',
    phase_before: 'idle',
    phase_after: 'idle',
    decision: 'none',
    failure_count_bucket: '1',
    batch_count_bucket: '1',
    candidate_ordinal: 1,
    reset_reason: undefined,
  });
  expect(guard).not.toHaveProperty('reset_reason');
});

test('a truncation is exported under both of its names', () => {
  const event = new ToolOutputTruncatedEvent('p', {
    toolName: 'shell',
    originalContentLength: 9,
    truncatedContentLength: 3,
    threshold: 3,
    lines: Number.POSITIVE_INFINITY,
  });
  expect(event).toMatchObject({
    eventName: 'tool_output_truncated',
    'event.name': 'tool_output_truncated',
  });
});
