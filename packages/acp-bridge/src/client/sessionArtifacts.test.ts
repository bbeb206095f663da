import { expect, test } from 'vitest';
import type { BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { EventBus } from '../events/eventBus.ts';
import { splitA2uiText } from './a2uiText.ts';
import { upsertAndPublishArtifacts } from './artifactIngestion.ts';
import {
  type ArtifactInput,
  extractSessionUpdateArtifacts,
  sanitizeSessionUpdateArtifacts,
} from './sessionArtifacts.ts';

const update = (status: string, artifacts: unknown[]) => ({
  sessionUpdate: 'tool_call_update',
  toolCallId: 'c',
  status,
  _meta: { toolName: 'write_file', artifacts },
});

test('a call that has ended gives its artifacts, up to the limit, and clients see none of them', () => {
  const lines: string[] = [];
  const extract = (given: unknown, limit: number) =>
    extractSessionUpdateArtifacts(given, {
      sessionId: 's',
      limit,
      log: line => lines.push(line),
    }).map(({ title }) => title);
  // With a limit of 1, 'x' is malformed at index 0, `a` is taken and `b` at index 2 is over the
  // limit. The count is then 4 - 2 = 2, so it includes the 5, which is no longer looked at by
  // itself.
  const given = update('completed', ['x', { title: 'a', secret: 1 }, { title: 'b' }, 5]);
  expect(extract(given, 1)).toEqual(['a']);
  expect(lines).toEqual([
    '[artifacts] session=s action=dropped reason=malformed source=tool index=0',
    '[artifacts] session=s action=dropped reason="artifact batch limit exceeded" source=tool dropped=2',
  ]);
  expect(extract(update('in_progress', [{ title: 'a' }]), 5)).toEqual([]);
  expect(sanitizeSessionUpdateArtifacts(given)._meta).toEqual({ toolName: 'write_file' });
});

test('what is made before there is a folder waits, the newest of it, and is stored in order', async () => {
  const lines: string[] = [];
  const stored: unknown[] = [];
  const store = {
    inputBatchLimit: 10,
    upsertMany: async (inputs: readonly ArtifactInput[]) => {
      // Lets the first batch through and fails each later one, since `stored` then stays at length
      // 1.
      if (stored.length === 1) throw new Error('disk full');
      stored.push(inputs.map(({ title }) => title));
      return { changes: [{ artifactId: 'a', action: 'created' }] };
    },
  };
  const events = new EventBus();
  const entry = {
    sessionId: 's',
    events,
    artifacts: store,
    artifactWorkspaceReady: false,
    deferredArtifactBatches: [],
    deferredArtifactInputCount: 0,
  } as unknown as SessionEntry;
  const state = { log: (line: string) => lines.push(line) } as unknown as BridgeState;
  const add = (name: string, count: number) =>
    upsertAndPublishArtifacts(state, entry, {
      artifacts: Array.from({ length: count }, (_each, i) => ({ source: 'tool', title: name + i })),
      options: { trustedPublisher: false },
      turn: { promptId: name },
    });
  await add('a', 6);
  await add('b', 7);
  // 6 + 7 = 13 inputs are 3 over the limit of 10, so the oldest three, `a0` to `a2`, are gone.
  expect(entry.deferredArtifactBatches.map(({ artifacts }) => artifacts.length)).toEqual([3, 7]);
  expect(lines.filter(line => line.includes('deferred_truncated'))).toHaveLength(1);

  entry.artifactWorkspaceReady = true;
  // The second one fails, so it stays, and what comes now waits behind it.
  await add('c', 1);
  expect(stored).toEqual([['a3', 'a4', 'a5']]);
  expect(events.lastEventId).toBe(1);
  expect(entry.deferredArtifactBatches.map(({ turn }) => turn.promptId)).toEqual(['b', 'c']);
  // The 7 of `b` and the 1 of `c`.
  expect(entry.deferredArtifactInputCount).toBe(8);
});

// A bracket inside a string, even after an escaped quote, doesn't end the array. An empty array,
// an unclosed one and an object at the start all give undefined.
test.each([
  ['  [1,2] rest  ', [[1, 2], 'rest']],
  ['["a]"] x', [['a]'], 'x']],
  ['["\\"]"]', [['"]'], '']],
  ['[]', undefined],
  ['[1, 2', undefined],
  ['{"a": []}', undefined],
])('%j is split into commands and text', (text, expected) => {
  expect(splitA2uiText(text)).toEqual(expected);
});
