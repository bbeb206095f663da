import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { Text } from '../renderer/elements.ts';
import { showView } from '../testView.tsx';
import type { KeypressHandler } from './keypressEvent.ts';
import { useKeypress } from './useKeypress.ts';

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
