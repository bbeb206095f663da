/*
 * Counts how often a component that only reports overflow and one that reads it are drawn, with
 * both under one provider.
 */
import { useEffect } from 'react';
import { expect, test, vi } from 'vitest';
import { showView } from '../testView.tsx';
import { Text } from './elements.ts';
import { OverflowProvider, useOverflowActions, useOverflowState } from './OverflowProvider.tsx';

interface Drawn {
  onDraw: () => void;
}

function Reporter({ onDraw }: Drawn) {
  onDraw();
  const actions = useOverflowActions();
  useEffect(() => {
    // Neither an unknown id nor the second `a` makes a new set, so neither causes a drawing.
    actions?.removeOverflowingId('never there');
    for (const id of ['a', 'b', 'a']) actions?.addOverflowingId(id);
  }, [actions]);
  return null;
}

function Reader({ onDraw }: Drawn) {
  onDraw();
  return <Text>cut: {[...(useOverflowState()?.overflowingIds ?? [])].join()}</Text>;
}

test('only those who read the state are drawn again, and only when it changes', async () => {
  const reporterDrawn = vi.fn();
  const readerDrawn = vi.fn();
  const view = showView(
    <OverflowProvider>
      <Reporter onDraw={reporterDrawn} />
      <Reader onDraw={readerDrawn} />
    </OverflowProvider>,
  );
  await view.see('cut: a,b');
  expect(reporterDrawn).toHaveBeenCalledTimes(1);
  // Once with the empty set, once with `a,b`: React handles the updates of one effect together.
  expect(readerDrawn).toHaveBeenCalledTimes(2);
});
