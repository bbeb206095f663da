/*
 * Checks that printed code is drawn anew when its colours arrive late. `Static` prints an item a
 * single time, so a `MarkdownDisplay` in it has to report the late drawing instead of drawing
 * itself again.
 */
import { expect, test, vi } from 'vitest';
import { Static } from '../renderer/elements.ts';
import { showView } from '../testView.tsx';
import { onLateDrawing } from './lateDrawings.ts';
import { MarkdownDisplay } from './MarkdownDisplay.tsx';

test('code that was printed before its colours were there is printed again, once', async () => {
  const redraw = vi.fn();
  onLateDrawing(redraw);
  const draw = (items: string[]) => (
    <Static items={items}>
      {text => <MarkdownDisplay key={text} text={text} contentWidth={40} />}
    </Static>
  );
  const view = showView(draw(['```js\nlet a;\n```', '```js\nlet b;\n```']));
  await view.see('let b;');
  await vi.waitFor(() => expect(redraw).toHaveBeenCalled(), { timeout: 10_000 });
  view.update(draw(['```js\nlet a;\n```', '```js\nlet b;\n```', '```js\nlet c;\n```']));
  await view.see('let c;');
  // Two blocks were printed without colours and a third followed, yet one report is enough.
  expect(redraw).toHaveBeenCalledOnce();
});
