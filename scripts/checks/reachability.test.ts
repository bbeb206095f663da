/*
 * Checks findUnreached on small programs held in memory, each starting at a `main` file, with
 * results shortened to strings such as `a idle`. The last test works without it: it takes a list
 * of awaited things through reading, keeping and writing, against unreached entries written by
 * hand.
 */
import { expect, test } from 'vitest';
import { findUnexpected, keepUnreached, readAwaited, writeAwaited } from './awaitedList.ts';
import { findUnreached } from './reachability.ts';

const folders = new Map([['@tarn-code/core', 'packages/core']]);

function find(files: Record<string, string>) {
  const sources = Object.entries(files).map(([name, text]) => ({
    file: `packages/core/src/${name}.ts`,
    text,
  }));
  return findUnreached(sources, ['packages/core/src/main.ts'], folders).map(({ file, names }) =>
    [file.slice('packages/core/src/'.length, -'.ts'.length), ...names].join(' '),
  );
}

// The expected `a` is the whole file; its function alone would read `a a`. Even a row that imports
// the file gets this, since nothing in it runs on loading and none of its names is used.
test.each([
  ['a name that is imported and called', "import { a } from './a.ts';\na();", []],
  ['the same by the name of the package', "import { a } from '@tarn-code/core/a';\na();", []],
  ['under another name', "import { a as b } from './a.ts';\nb();", []],
  ['as part of a whole', "import * as all from './a.ts';\nall.a();", []],
  ['later', "const { a } = await import('./a.ts');\na();", []],
  ['later, by a name that does not stand here', "run(await import('./a.ts'), name);", []],
  ['a name that is imported and not called', "import { a } from './a.ts';\nrun();", ['a']],
  ['a member that has the same name', "import { a } from './a.ts';\nother.a();", ['a']],
  ['a comment', "import { a } from './a.ts';\n// Once called a() here.\nrun();", ['a']],
  ['nothing', 'run();', ['a']],
])('%s', (_, main, unreached) => {
  expect(find({ main, a: 'export function a() {}' })).toEqual(unreached);
});

test('what only unused things use is unused, too', () => {
  const files = {
    main: "import { used } from './a.ts';\nused();",
    a: `import { helper } from './b.ts';
export function used() {
  inner();
}

function inner() {}

export const idle = () => helper();`,
    b: 'export function helper() {}',
    effects: "console.log('loaded');",
    passed: "export { helper } from './b.ts';",
  };
  // `a` loads `b`, but only `idle` calls `helper`, and nothing reaches `idle`.
  expect(find(files)).toEqual(['a idle', 'b', 'effects', 'passed']);
  // Loading is enough for `effects`, because its body does something. `helper` is followed through
  // `passed` to `b`, while `a` is no longer imported at all.
  expect(
    find({
      ...files,
      main: "import './effects.ts';\nimport { helper } from './passed.ts';\nhelper();",
    }),
  ).toEqual(['a']);
});

test('awaited things leave the list when they come into use, and only they may wait', () => {
  const list = readAwaited(`# Title

## Somebody

- \`src/file.ts\`
- \`src/names.ts\`: one, two
- \`src/used.ts\`
`);
  const unreached = [
    { file: 'src/file.ts', names: ['left'] },
    { file: 'src/names.ts', names: ['two', 'three'] },
    { file: 'src/new.ts', names: [] },
  ];
  // An entry without names takes over those still unreached, here `left`. One with names only
  // shrinks: `one` goes, and `three` isn't added.
  const kept = keepUnreached(list, unreached);
  expect(writeAwaited(kept)).toMatch(
    /## Somebody\n\n- `src\/file.ts`: left\n- `src\/names.ts`: two\n$/,
  );
  expect(readAwaited(writeAwaited(kept))).toEqual(kept);
  expect(findUnexpected(kept, unreached)).toEqual([
    { file: 'src/names.ts', names: ['three'] },
    { file: 'src/new.ts', names: [] },
  ]);
});
