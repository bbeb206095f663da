/** The toolkit of the first interface. Who draws with it has its elements. */
import * as ink from 'ink';
import { createElement } from 'react';
import { type Elements, fillElements } from './elements.ts';

const elements: Elements = {
  ...ink,
  // An empty text would take no row.
  LaidOutRows: ({ rows }) => createElement(ink.Text, null, rows.map(row => row || ' ').join('\n')),
};
fillElements(elements);

export const { renderToString } = ink;

export const render: typeof ink.render = (tree, options) => {
  // The other interface may have tried first.
  fillElements(elements);
  return ink.render(tree, options);
};
