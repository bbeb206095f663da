/** Programs have several spellings: `npx vitest`, `./node_modules/.bin/vitest` and `npm exec -- vitest` are one. */

/**
 * How many words stand in front of the program that a runner starts. `npx vitest run a.test.ts` is asked about like
 * `vitest run a.test.ts`: once, and not for each file.
 */
export function countCheckerRunner(words: readonly string[]): number {
  return CALLED_CHECKER.exec(words.join(' '))?.[1]?.split(' ').length ?? 0;
}

const CALLED_CHECKER =
  /^((?:\S*\/)?python[\d.]* -m|npx(?: --no| --no-install)?|npm exec --|bunx|pnpm(?: exec)?|yarn|(?:uv|poetry|pipenv) run|bundle exec) (?:@biomejs\/biome|ava|biome|black|cypress|eslint|flake8|isort|jest|mocha|mypy|next|playwright|prettier|pylint|pyright|pytest|rollup|rspec|rubocop|ruff|stylelint|tsc|tsx|unittest|vite|vitest|webpack)(?: |$)/;

/**
 * Whether a rule that begins with these words is meant for a call that begins with those. Gives the words that the
 * rule asks for beside them.
 */
export function matchProgram(
  rule: string,
  call: string,
  directory: string | undefined,
): string[] | undefined {
  const [known = '', name = ''] = [rule, call].map(words => unifySpelling(words, directory));
  const meant = [name, name.replace(OWN_MODULES, '')].find(
    it => known === it || known.startsWith(`${it} `),
  );
  return meant === undefined ? undefined : known.slice(meant.length).split(' ').filter(Boolean);
}

/** Tests find these in any case, or are code of the project themselves. */
const OWN_MODULES = /^PYTHONPATH=(?:\.|(?:\.\/)?(?:src|lib)\/?)(?::\.)? (?=pytest$)/;

function unifySpelling(words: string, directory: string | undefined): string {
  const [assignments = ''] = /^(?:\w+=\S* )*/.exec(words) ?? [];
  const started = words.slice(assignments.length);
  const isHere = directory !== undefined && started.startsWith(`${directory}/`);
  const program = isHere ? started.slice(directory.length + 1) : started;
  return `${assignments}${SPELLINGS.reduce((text, [pattern, plain]) => text.replace(pattern, plain), program)}`;
}

/**
 * Only what runs the same code: `python3 -m black` would take a `black.py` of the folder, and `npx pytest` is a
 * program that has nothing to do with `pytest`.
 */
const SPELLINGS: ReadonlyArray<readonly [RegExp, string]> = [
  [/^(?:npx (?:--no|--no-install)|npm exec --) /, 'npx '],
  [/^(?:\.\/)?node_modules\/\.bin\//, 'npx '],
  [/^(?:(?:\.\/)?\.?venv\/bin\/)?(?:python(?:\d(?:\.\d+)?)? -m )?pytest(?= |$)/, 'pytest'],
  [/^((?:npm|pnpm|yarn)(?: (?:-\S+|workspace) [^\s-]\S*)?) run(?= )/, '$1'],
  [/^npm t(?= |$)/, 'npm test'],
];
