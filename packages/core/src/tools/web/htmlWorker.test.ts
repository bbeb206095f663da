/*
 * Checks that a table of data becomes a Markdown table, while one that lays out a page dissolves
 * into ordinary blocks.
 */
import { expect, test } from 'vitest';
import { getTurndownService } from './htmlWorker.ts';

test('a table keeps its columns, one that lays out a page is none', async () => {
  const service = await getTurndownService();
  const rows =
    '<thead><tr><th>Name</th><th>Default</th></tr></thead><tbody><tr><td><code>a|b</code></td><td></td></tr><tr><td><p>two</p>\n<p>lines</p></td><td>1</td></tr></tbody>';
  expect(service.turndown(`<p>See:</p><table>${rows}</table><p>End.</p>`)).toBe(
    'See:\n\n| Name | Default |\n| --- | --- |\n| `a\\|b` |  |\n| two lines | 1 |\n\nEnd.',
  );
  // The heading inside the cell is what marks this table as layout.
  const page = service.turndown('<table><tr><td><h1>News</h1></td><td>One.</td></tr></table>');
  expect(page).toBe('# News\n\nOne.');
});
