/*
 * Checks how the helpers add, strip and read entries of `_meta`, calling them directly on small
 * literal objects. The cases pair a value that is used with one that is ignored, and show when
 * `_meta` stays, shrinks or vanishes.
 */
import { expect, test } from 'vitest';
import {
  getCanonicalModelId,
  NOOP_BRIDGE_TELEMETRY,
  sessionSourceRequestMeta,
  takeRestoreAskUserQuestionHint,
  withTraceContext,
} from './acpMeta.ts';
import { DAEMON_META_KEYS } from './metaKeys.ts';

test('a client has no say in the trace of the daemon', () => {
  const request = { _meta: { [DAEMON_META_KEYS.traceparent]: '00-1', other: 1 } };
  expect(NOOP_BRIDGE_TELEMETRY.injectPromptContext(request)).toEqual({ _meta: { other: 1 } });
  expect(withTraceContext(request, '00-2')).toEqual({
    _meta: { other: 1, [DAEMON_META_KEYS.traceparent]: '00-2' },
  });
  // With no trace to add and none to remove, the same object comes back, so `toBe` holds and the
  // array isn't turned into a record.
  const list = { _meta: [1] };
  expect(NOOP_BRIDGE_TELEMETRY.injectPromptContext(list)).toBe(list);
});

test('the source of a session is sent when there is one', () => {
  // An empty type counts as no source, and the id is dropped with it.
  expect(sessionSourceRequestMeta('', 'x')).toEqual({});
  expect(sessionSourceRequestMeta('chat')).toEqual({
    'tarn.session.source': { sourceType: 'chat' },
  });
  expect(sessionSourceRequestMeta('chat', 'x', true)).toEqual({
    'tarn.session.source': {
      sourceType: 'chat',
      sourceId: 'x',
      daemonOwnedStandaloneCreation: true,
    },
  });
});

test('the answer names the model that was taken', () => {
  expect(getCanonicalModelId({ _meta: { tarnModelSwitch: { modelId: 'b' } } }, 'a')).toBe('b');
  // A model id that isn't text gives way to the fallback.
  expect(getCanonicalModelId({ _meta: { tarnModelSwitch: { modelId: 1 } } }, 'a')).toBe('a');
});

test('clients do not see whether a question has to be asked again', () => {
  const key = DAEMON_META_KEYS.restoreAskUserQuestion;
  // The hint was the only entry, so `_meta` goes too.
  expect(takeRestoreAskUserQuestionHint({ modes: 1, _meta: { [key]: true } })).toEqual({
    hint: true,
    state: { modes: 1 },
  });
  expect(takeRestoreAskUserQuestionHint({ _meta: { [key]: true, a: 1 } })).toEqual({
    hint: true,
    state: { _meta: { a: 1 } },
  });
  // Only the boolean `true` counts; this text leaves the state as it was, key included.
  const state = { _meta: { [key]: 'true' } };
  expect(takeRestoreAskUserQuestionHint(state)).toEqual({ hint: false, state });
});
