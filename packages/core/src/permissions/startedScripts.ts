/**
 * Test runners and linters also run what they are given as a test, a reporter or a formatter: `mocha scripts` starts
 * each file in there. Who allowed the tests for good did not allow `scripts/deploy.js`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { readTextIfPossible } from '../git/gitFolders.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { LISTED_NAME, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { readFileStatus } from '../utils/files/fileStatus.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { getRealPath, makeRelative } from '../utils/paths/paths.ts';
import { countCheckerRunner } from './programSpellings.ts';
import { expandPlaces } from './wildcardExpansion.ts';

/** Whether the line has such a program run a file of the project that is neither a test nor made for it. */
export function runsOtherScripts(line: string, cwd: string, project: string): boolean {
  return readStartedPrograms(line, cwd).some(({ words, place }) => {
    const started = words.slice(countCheckerRunner(words));
    const [program = '', ...args] = started.map(word => word.replace(COMPUTED, '*'));
    const call = [normalizeExecutableName(program), ...args];
    const named = [...findTests(call), ...findLoaded(call)];
    return place.folders.some(folder =>
      named.some(({ path, isLoaded }) => {
        if (!isLoaded && onlyChoosesTests(call, folder)) return false;
        const files = expandPlaces([resolvePath(path, folder)])?.flatMap(it =>
          findScripts(it, !isLoaded && usesMocha(call[0], folder)),
        );
        const isMeant = (file: string) => {
          const name = makeRelative(file, project);
          return TEST.test(name) || (isLoaded && MADE_FOR_TOOLS.test(name));
        };
        // A link called like a test may lead to any script.
        return !files?.flatMap(file => [file, getRealPath(file)]).every(isMeant);
      }),
    );
  });
}

/** Also wildcards, and then any name that is there. */
const COMPUTED = new RegExp(`[${UNKNOWN_TEXT}${LISTED_NAME}]`, 'g');

const TEST =
  /(?:^|[/._-])(?:__tests__|conftest|e2e|specs?|tests?)(?:[/._-]|$)|(?:Spec|Tests?)\.\w+$/i;
const MADE_FOR_TOOLS =
  /conf|environment|eslint|format|jest|mocha|playwright|prettier|rc\.|report|rollup|sequence|stylelint|vite|webpack/i;

interface NamedScript {
  path: string;
  /** By an option, as a reporter is. */
  isLoaded: boolean;
}

function findTests([name = '', ...args]: readonly string[]): NamedScript[] {
  if (!RUNS_NAMED_FILES.test([name, ...args].join(' '))) return [];
  const words = args.filter((_, index) => !NAMES_NO_FILE.test(args[index - 1] ?? ''));
  const files = words
    .map(word => word.replace(/^(?:--spec|\w+)=|:.*$/gs, ''))
    .filter(word => !word.startsWith('-'));
  // `unittest a.b.TestC` and `pytest -W error::a.b.C` import `a/b.py`.
  const modules = PYTHON.test(name)
    ? words.flatMap(word => {
        // To find `a.b`, `--cov=a.b` imports `a`.
        const named = word.replace(/^--cov=(.*)\.\w+$/s, '$1');
        const parts = (/(?:^|:)(\w+(?:\.\w+)*)$/.exec(named)?.[1] ?? '').split('.', MOST_FOLDERS);
        return parts.map((_, index) => `${parts.slice(0, index + 1).join('/')}.py`);
      })
    : [];
  return [...files, ...modules].filter(Boolean).map(path => ({ path, isLoaded: false }));
}

const RUNS_NAMED_FILES =
  /^(?:ava|mocha|pytest|unittest|bun test|cypress run|python[\d.]* manage\.py test|tox(?= (?:.* )?-- )|(?:node|tsx)(?= .*--test\b)|jest(?= .*--runTestsByPath\b)|make (?:check|test)[\w.:-]*|(?:npm|pnpm|yarn) (?:.* )?(?:t|tests?|unit)(?::[\w:-]+)?)(?: |$)/;
/** Behind these stands a part of the name of a test. */
const NAMES_NO_FILE = /^(?:-[gkmt]|--(?:f?grep|match|testNamePattern))$/;
const PYTHON = /^(?:pytest|python[\d.]*|unittest)$/;
const MOST_FOLDERS = 10;

function findLoaded([name = '', ...args]: readonly string[]): NamedScript[] {
  if (!LOADS_SCRIPTS.test(name)) return [];
  return args.flatMap((word, index) => {
    const [option, value] = LOADING_OPTION.exec(word) ?? [];
    const path = value ?? (option === word ? args[index + 1] : undefined);
    return path ? [{ path, isLoaded: true }] : [];
  });
}

const LOADS_SCRIPTS =
  /^(?:eslint|jest|mocha|npm|playwright|pnpm|prettier|rollup|rspec|stylelint|vitest|webpack|yarn)$/;
const LOADING_OPTION =
  /^(?:-[cfR]|--(?:config|env|environment|format|formatter|parser|pool|reporters?|coverage[\w.]*|sequence[\w.]*))(?:=(.*))?$/s;

/** For `vitest` and `jest`, `src/a.ts` is a part of the names of tests, and no file that they run. */
function onlyChoosesTests([program = '', ...args]: readonly string[], folder: string): boolean {
  if (!/^(?:npm|pnpm|yarn) (?:run|t|tests?|unit)\b/.test(`${program} ${args[0]}`)) return false;
  if (args.some(word => OTHER_PLACE.test(word))) return false;
  const scripts = readMember(
    parseJson(readTextIfPossible(join(folder, 'package.json')) ?? ''),
    'scripts',
  );
  const tests = Object.entries(isRecord(scripts) ? scripts : {}).filter(([name]) =>
    /^(?:t|tests?|unit)(?::|$)/.test(name),
  );
  return tests.length > 0 && tests.every(([, script]) => PATTERN_RUNNER.test(String(script)));
}

/** There stands another script, and behind the last one names of files. */
const OTHER_PLACE = /^(?:-[CFrw]|--(?:cwd|dir|filter|prefix|recursive|runTestsByPath|workspace))/;
const PATTERN_RUNNER = /^(?:vitest|jest)(?: (?!--runTestsByPath)[\w@./=:-]+)*$/;

function usesMocha(program: string | undefined, folder: string): boolean {
  if (!/^(?:npm|pnpm|yarn)$/.test(program ?? '')) return program === 'mocha';
  return /"test[^"]*": *"[^"]*\bmocha\b/.test(
    readTextIfPossible(join(folder, 'package.json')) ?? '',
  );
}

/** `a` may be `a.js` or `a/index.js`. Mocha runs all that lies in a folder. */
function findScripts(path: string, takesFolders: boolean): string[] {
  const isFile = (it: string) => readFileStatus(it)?.isFile() === true;
  const files = ['', ...ENDINGS, ...ENDINGS.map(it => `/index${it}`)].map(it => path + it);
  const isFolder = takesFolders && readFileStatus(path)?.isDirectory();
  const below = isFolder ? readdirSync(path).map(it => join(path, it)) : [];
  return [...files, ...below].filter(it => SCRIPT.test(it) && isFile(it));
}

const ENDINGS = ['.js', '.cjs', '.mjs', '.ts'];
const SCRIPT = /\.(?:[cm]?[jt]sx?|py|rb)$/;
