/** Files and folders that programs write since an option names them, whatever else they do. */
import { UNKNOWN_TEXT } from '../../shell/lines/lineWords.ts';
import { fileOperations, type Place, reachingBelow, type ShellVirtualOp } from './operations.ts';

export function writeFilesOfOptions(
  name: string,
  args: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  const [program = '', ...words] = leaveOutRunner([name, ...args]);
  const options = WRITING_OPTIONS.get(program)?.split(' ');
  if (!options) return [];
  const named = words
    .slice(0, words.indexOf('--') >>> 0)
    .flatMap((word, index) => readValue(word, words[index + 1], options) ?? []);
  // Its tests may make, fill and clear such a folder.
  const emptied = words.flatMap(
    (word, index) => readValue(word, words[index + 1], EMPTIED_FOLDERS) ?? [],
  );
  return [
    ...fileOperations('write_file', named, place),
    ...reachingBelow(fileOperations('edit', emptied, place)),
  ];
}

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
