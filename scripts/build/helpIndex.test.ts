/*
 * Checks the index on a few pages held in memory, then the real pages under `docs/users`, whose
 * path depends on the working directory. The second test gathers its faults in one list, so a
 * single failure shows them all.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { makeHelpIndex } from './helpIndex.mjs';

test('tables give order and titles, and what is not written yet is left out', () => {
  const table = {
    start: { type: 'separator', title: 'Begin' },
    missing: 'Missing',
    empty: { type: 'separator', title: 'Nothing here' },
    second: { type: 'separator', title: 'More' },
    b: 'The second page',
    folder: 'A folder',
    secret: { display: 'hidden' },
  };
  const files = {
    'navigation.json': JSON.stringify(table),
    'a.md': '# From its heading\n',
    'b.md': '# Other\n',
    'secret.md': '# Secret\n',
    'folder/c.md': 'Text\n# C\n',
  };
  // `missing` has no page, so the heading `Begin` is replaced before anything prints it, as is
  // `Nothing here`. No table names `a`, so it comes last.
  expect(makeHelpIndex(new Map(Object.entries(files)))).toBe(
    '# Help pages\n\n## More\n\n- [The second page](b.md)\n- A folder\n  - [C](folder/c.md)\n- [From its heading](a.md)\n',
  );
});

const root = 'docs/users';
const pages = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter(name =>
  name.endsWith('.md'),
);

test('each link of the help pages leads to a page, and each example is valid', () => {
  const faults = pages.flatMap(page => {
    const text = readFileSync(join(root, page), 'utf8');
    // Targets with a colon, such as web addresses, and bare anchors don't match; `b.md#part` is
    // checked as `b.md`.
    const links = Array.from(text.matchAll(/\]\(([^)#:]+)(?:#[^)]*)?\)/g), ([, link = '']) => link);
    const broken = links.filter(link => !existsSync(join(root, dirname(page), link)));
    const examples = Array.from(text.matchAll(/```json\n([\s\S]*?)```/g), ([, json = '']) => json);
    // An example may be one value over several lines or one value per line. An empty one fails
    // both ways.
    const invalid = examples.filter(
      json => !json.trim().split('\n').every(isJson) && !isJson(json),
    );
    return [...broken, ...invalid].map(fault => `${page}: ${fault}`);
  });
  expect(faults).toEqual([]);
});

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
