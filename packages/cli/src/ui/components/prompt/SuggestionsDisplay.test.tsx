/*
 * Draws a file whose name mixes letters with control sequences, and expects only the letters,
 * after the two blanks of a row that is not active.
 */
import { expect, test } from 'vitest';
import { renderToString } from '../../renderer/inkToolkit.ts';
import { SuggestionsDisplay } from './SuggestionsDisplay.tsx';

test('the name of a file neither controls the terminal nor turns its letters round', () => {
  const label = 'b\u202egnp\u001b]0;title\u0007\u001b[2J.txt';
  const drawn = renderToString(
    <SuggestionsDisplay
      suggestions={[{ label, value: label, category: 'file' }]}
      activeIndex={-1}
      isLoading={false}
      width={40}
    />,
  );
  expect(drawn).toContain('  bgnp.txt');
});
