/*
 * Checks in which order listeners hear of changes while suppressions and reloads are under way.
 * Each test drives a fresh state by hand and compares the return values with what was told.
 */
import { expect, test } from 'vitest';
import { ExtensionRefreshState } from './extensionRefreshState.ts';

function watch(): { state: ExtensionRefreshState; told: string[] } {
  const state = new ExtensionRefreshState();
  const told: string[] = [];
  // A stale change is noted by its reason, the others by their kind.
  state.onChange(change => told.push(change.kind === 'stale' ? change.reason : change.kind));
  return { state, told };
}

test('one hint until the extensions are loaded again, and none for our own changes', () => {
  const { state, told } = watch();
  const ended: string[] = [];
  const endFirst = state.beginSuppression(() => ended.push('first'));
  const endSecond = state.beginSuppression(() => ended.push('second'));
  endFirst();
  // Ending the same suppression twice counts once, so the second one still holds and `a` is
  // dropped.
  endFirst();
  expect([state.markExtensionsChanged('a'), ended]).toEqual([false, ['first']]);
  endSecond();
  expect(['b', 'c'].map(reason => state.markExtensionsChanged(reason))).toEqual([true, false]);
  // No second hint, but the texts are read once more.
  expect(told).toEqual(['b', 'content']);
});

test('a change during a reload counts after it, and a failed reload takes nothing in', () => {
  const { state, told } = watch();
  state.markExtensionsChanged('a');
  state.notifyExtensionsReloadStarted();
  expect(state.markExtensionsChanged('b')).toBe(false);
  state.clearExtensionsChanged();
  // `b` was held back during the reload and is told only after `reloaded`, as a new stale reason.
  expect(told).toEqual(['a', 'reloaded', 'b']);

  state.notifyExtensionsReloadStarted();
  expect(state.isReloadInProgress()).toBe(true);
  state.markExtensionsReloadFailed();
  // The refresh is still needed because of `b`, which the failed reload leaves in place.
  expect([state.isReloadInProgress(), state.needsExtensionRefresh()]).toEqual([false, true]);
});
