// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installBootGuard } from './bootGuard.ts';

/**
 * Has to equal the guard's own default, since the tests install it without an argument.
 */
const GRACE_MS = 10_000;
const readPanel = () => document.querySelector('[role="alert"]')?.textContent;
const fail = (message: string) => dispatchEvent(new ErrorEvent('error', { message }));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  document.getElementById('root')?.append('mounted');
  document.body.replaceChildren();
  vi.useRealTimers();
});

test('errors are collected, and shown together when the page does not start in time', () => {
  document.body.innerHTML = '<div id="root"></div>';
  installBootGuard();
  fail('first');
  fail('second');
  // These errors come from no script or style sheet, so they are only collected until the time is
  // up.
  expect(readPanel()).toBeUndefined();
  vi.advanceTimersByTime(GRACE_MS);
  // `textContent` joins sentence, list and button without a gap; only the errors have a line break
  // between them.
  expect(readPanel()).toBe('This page does not start.first\nsecondReload');
});

test.each([
  ['parsed after the guard, and empty until then', false],
  ['filled before the guard could look', true],
])('a root that is %s', async (_state, isMountedFirst) => {
  // There is no root yet, so the guard waits for DOMContentLoaded to look again.
  installBootGuard();
  const root = document.createElement('div');
  root.id = 'root';
  document.body.append(root);
  if (isMountedFirst) root.append('here');
  document.dispatchEvent(new Event('DOMContentLoaded'));
  if (!isMountedFirst) root.append('here');
  // The async variant lets the observer's callback run before the timer is due.
  await vi.advanceTimersByTimeAsync(GRACE_MS);
  fail('of the page itself');
  expect(readPanel()).toBeUndefined();
});
