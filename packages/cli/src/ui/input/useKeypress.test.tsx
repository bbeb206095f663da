/*
 * Drives the key hooks through rendered components and typed input. `Listener` hears keys while it
 * is active, and the other small components bring it up at moments when a key could get lost, be
 * heard by the wrong one or come out of order. The tests compare the `sequence` of the keys that a
 * spy received.
 */
import { useLayoutEffect, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { Text } from '../renderer/elements.ts';
import { showView } from '../testView.tsx';
import { useKeypressContext } from './KeypressProvider.tsx';
import type { KeypressHandler } from './keypressEvent.ts';
import { useKeypress, useKeysForLater } from './useKeypress.ts';

function Listener({
  onKeypress,
  isActive = true,
}: {
  onKeypress: KeypressHandler;
  isActive?: boolean;
}) {
  useKeypress(onKeypress, { isActive });
  return <Text>{isActive ? 'listens' : 'rests'}</Text>;
}

test('the newest callback gets the keys, and none while inactive', async () => {
  const first = vi.fn();
  const second = vi.fn();
  const view = showView(<Listener onKeypress={first} />);
  view.type('a');
  // The key has to arrive before the update swaps the handler, or `second` would get it.
  await vi.waitFor(() => expect(first).toHaveBeenCalledTimes(1));
  view.update(<Listener onKeypress={second} />);
  view.type('b');
  await vi.waitFor(() => expect(second).toHaveBeenCalledTimes(1));
  view.update(<Listener onKeypress={second} isActive={false} />);
  await view.see('rests');
  view.type('c');
  view.update(<Listener onKeypress={second} />);
  await view.see('listens');
  view.type('d');
  await vi.waitFor(() => expect(second).toHaveBeenCalledTimes(2));
  // `c` was typed while the listener rested, so it is dropped and not delivered once it listens
  // again.
  expect(second.mock.calls.map(([key]) => key.sequence)).toEqual(['b', 'd']);
  expect(first).toHaveBeenCalledTimes(1);
});

function Opener({ onKeypress }: { onKeypress: KeypressHandler }) {
  const [isOpen, setIsOpen] = useState(false);
  useKeypress(() => setIsOpen(true), { isActive: !isOpen });
  return isOpen ? <Listener onKeypress={onKeypress} /> : <Text>closed</Text>;
}

test('a component that a key brings up does not get that key', async () => {
  const inner = vi.fn();
  const view = showView(<Opener onKeypress={inner} />);
  view.type('a');
  await view.see('listens');
  view.type('b');
  await vi.waitFor(() => expect(inner).toHaveBeenCalled());
  expect(inner.mock.calls.map(([key]) => key.sequence)).toEqual(['b']);
});

function Loading({ takesKey }: { takesKey: () => boolean }) {
  useKeysForLater(takesKey);
  return <Text>loads</Text>;
}

/** The next key comes at the very moment in which it appears. */
function Loaded({ onKeypress }: { onKeypress: KeypressHandler }) {
  const { broadcast } = useKeypressContext();
  // Layout effects of a child run before those of its parent, so `Listener` has already subscribed
  // when this broadcasts `c`.
  useLayoutEffect(() => {
    broadcast({ name: 'c', sequence: 'c', ctrl: false, meta: false, shift: false, paste: false });
  }, [broadcast]);
  return <Listener onKeypress={onKeypress} />;
}

test('what was typed while a component was loaded reaches it before the keys that follow', async () => {
  const heard = vi.fn();
  // The answer `false` lets a key be kept; `true` would empty what was kept so far.
  const takesKey = vi.fn(() => false);
  const view = showView(<Loading takesKey={takesKey} />);
  for (const key of 'ab') view.type(key);
  await vi.waitFor(() => expect(takesKey).toHaveBeenCalledTimes(2));
  // The old subscriber stays until `setImmediate` runs: it takes `c`, puts it behind `a` and `b`,
  // and then broadcasts all three in that order.
  view.update(<Loaded onKeypress={heard} />);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(3));
  expect(heard.mock.calls.map(([key]) => key.sequence).join('')).toBe('abc');
});
