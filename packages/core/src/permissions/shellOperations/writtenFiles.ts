/** Files and folders that programs write since an option names them, and those that they format. */
import { UNKNOWN_TEXT } from '../../shell/lines/lineWords.ts';
import { fileOperations, type Place, reachingBelow, type ShellVirtualOp } from './operations.ts';

export function writeFilesOfOptions(
  name: string,
  args: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  const [program = '', ...words] = leaveOutRunner([name, ...args]);
  const formatted = formatFiles(program, words, place);
  const options = WRITING_OPTIONS.get(program)?.split(' ');
  if (!options) return formatted;
  const named = words
    .slice(0, words.indexOf('--') >>> 0)
    .flatMap((word, index) => readValue(word, words[index + 1], options) ?? []);
  // Its tests may make, fill and clear such a folder.
  const emptied = words.flatMap(
    (word, index) => readValue(word, words[index + 1], EMPTIED_FOLDERS) ?? [],
  );
  return [
    ...formatted,
    ...fileOperations('write_file', named, place),
    ...reachingBelow(fileOperations('edit', emptied, place)),
  ];
}

/** `prettier --write docs` changes what lies in there, as an edit does. Without a name, it is the whole folder. */
function formatFiles(program: string, words: readonly string[], place: Place): ShellVirtualOp[] {
  const formatter = FORMATTERS.find(({ call }) => call.test([program, ...words].join(' ')));
  if (!formatter) return [];
  const named = words.filter(word => !/^(?:-.*|check|fmt|format|lint)$/s.test(word));
  const tool = formatter.onlyPrints ? 'read_file' : 'edit';
  const files = fileOperations(tool, named.length > 0 ? named : ['.'], place);
  const onlyFiles = { names: formatter.names };
  return reachingBelow(files).map(operation => ({ ...operation, onlyFiles }));
}

const OF_PYTHON = ['*.py', '*.pyi', '*.ipynb'];
const OF_PAGES = ['*.{js,jsx,ts,tsx,cjs,mjs,cts,mts,vue,json,jsonc,json5}'];
const OF_STYLES = ['*.{css,scss,less,sass}'];
const OF_SHELLS = ['*.{sh,bash,ksh}'];
const OF_PRETTIER = [
  ...OF_PAGES,
  ...OF_STYLES,
  '*.{md,mdx,markdown,html,yml,yaml,graphql,gql,hbs}',
];

interface Formatter {
  call: RegExp;
  /** What it finds in folders. */
  names: readonly string[];
  /** It shows the texts, and leaves the files as they are. */
  onlyPrints?: true;
}

const FORMATTERS: readonly Formatter[] = [
  {
    call: /^(?:black|isort|ruff) .*--diff(?: |$)|^flake8 .*--show-source(?: |$)/,
    names: OF_PYTHON,
    onlyPrints: true,
  },
  {
    call: /^prettier(?!.* (?:-[clw]|--(?:check|list-different|write))(?: |$)) /,
    names: OF_PRETTIER,
    onlyPrints: true,
  },
  { call: /^shfmt(?!.* (?:-[lw]|--(?:list|write))(?: |$)) /, names: OF_SHELLS, onlyPrints: true },
  { call: /^(?:black|isort)(?!.* (?:-c|--check(?:-only)?|--diff)(?: |$))/, names: OF_PYTHON },
  { call: /^ruff (?:check .*--fix|format(?!.* --(?:check|diff)))/, names: OF_PYTHON },
  {
    call: /^prettier .*(?:-w|--write)(?: |$)/,
    names: OF_PRETTIER,
  },
  { call: /^biome .*--(?:write|fix)(?: |$)/, names: [...OF_PAGES, ...OF_STYLES] },
  { call: /^eslint .*--fix(?: |$)/, names: OF_PAGES },
  { call: /^stylelint .*--fix(?: |$)/, names: OF_STYLES },
  { call: /^rubocop .*(?:-[aA]|--autocorrect(?:-all)?)(?: |$)/, names: ['*.{rb,rake,gemspec}'] },
  { call: /^(?:gofmt .*-w|go fmt)(?: |$)/, names: ['*.go'] },
  { call: /^(?:cargo fmt|rustfmt)(?!.* --check)(?: |$)/, names: ['*.rs'] },
  { call: /^shfmt .*(?:-w|--write)(?: |$)/, names: OF_SHELLS },
  { call: /^terraform fmt(?!.* -check)/, names: ['*.{tf,tfvars}'] },
  { call: /^clang-format .*-i(?: |$)/, names: ['*'] },
];

/** `npx vitest`, `python3 -m pytest` and `uv run ruff` write what these do. */
function leaveOutRunner(words: readonly string[]): readonly string[] {
  const [runner] = RUNNER.exec(words.slice(0, 3).join(' ')) ?? [];
  return runner ? words.slice(runner.split(' ').length - 1) : words;
}

const RUNNER =
  /^(?:python[\d.]* -m|npx|bunx|pnpm exec|pnpm|yarn|(?:uv|poetry|pipenv) run|bundle exec) /;

/** `-oa`, `-o a`, `--output=a`, `--output a`, and `--cov-report=html:a`. */
function readValue(
  word: string,
  next: string | undefined,
  options: readonly string[],
): string | undefined {
  if (!word.startsWith('-')) return undefined;
  const [, name = word, value] = /^(--?[^=]+)=(.*)$/s.exec(word) ?? [];
  if (options.includes(name)) return value ?? next;
  if (options.includes(`${name}:`)) return /^\w+:(.+)$/s.exec(value ?? next ?? '')?.[1];
  const attached = /^-\w(?=[^=])/.exec(word)?.[0];
  const isKnown = attached !== undefined && options.includes(attached);
  return isKnown && !word.includes(UNKNOWN_TEXT) ? word.slice(2) : undefined;
}

const EMPTIED_FOLDERS = ['--basetemp', '--target-dir', '--coverageDirectory'];
const COMPILER = '-o -MF';
const RUFF = '-o --output-file --cache-dir';

/** With a colon, the value has the kind of the output in front. */
const WRITING_OPTIONS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'c++': COMPILER,
    cargo: '--target-dir --out-dir --artifact-dir',
    cc: COMPILER,
    clang: COMPILER,
    'clang++': COMPILER,
    docker: '--iidfile --metadata-file --cidfile',
    esbuild: '--outfile --outdir --metafile',
    eslint: '-o --output-file --cache-location',
    flake8: '--output-file',
    'g++': COMPILER,
    gcc: COMPILER,
    go: '-o --o -coverprofile --coverprofile -cpuprofile -memprofile -blockprofile -mutexprofile -trace -outputdir',
    javac: '-d -h -s',
    jest: '--coverageDirectory --outputFile --cacheDirectory',
    mocha: '--output',
    mypy: '--junit-xml --cache-dir --html-report --txt-report --xml-report --any-exprs-report',
    openssl: '-out -keyout -writerand',
    phpunit: '--log-junit --coverage-html --coverage-clover --coverage-text --testdox-text',
    pip: '--log --report -t --target --prefix --root --cache-dir -d --dest -w --wheel-dir',
    pip3: '--log --report -t --target --prefix --root --cache-dir -d --dest -w --wheel-dir',
    playwright: '--output',
    prettier: '--cache-location',
    protoc:
      '-o --descriptor_set_out --cpp_out --go_out --java_out --js_out --python_out --pyi_out --ts_out',
    pylint: '--output',
    pytest: '--basetemp --junitxml --junit-xml --log-file --cov-report: --debug',
    rspec: '-o --out',
    ruff: RUFF,
    rustc: '-o --out-dir',
    stylelint: '-o --output-file --cache-location',
    terraform: '-out --out',
    tsc: '--outDir --outFile --declarationDir --tsBuildInfoFile',
    vite: '--outDir',
    vitest: '--outputFile --coverage.reportsDirectory',
  }),
);
