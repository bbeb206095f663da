/**
 * Formatters, linters, test runners and builds look for settings beside the files that they are given, and many
 * of these settings are code: `prettier.config.js`. So they run code of a folder wherever they start.
 */
import { basename } from 'node:path';
import type { StartedProgram } from '../lines/startedPrograms.ts';

/** Also behind a program that starts it, as in `npx prettier@3` and `python3 -m pylint`. */
export function isCheckingProgram({ name, words }: StartedProgram): boolean {
  const other = STARTING_OTHERS.test(name)
    ? words.find((word, index) => index > 0 && !NO_PROGRAM.test(`${words[index - 1]} ${word}`))
    : undefined;
  return (
    PROJECT_SCRIPT.test([name, ...words.slice(1)].join(' ')) ||
    [name, nameProgram(other ?? '')].some(it => CHECKING_PROGRAMS.has(it))
  );
}

const PROJECT_SCRIPT = /^(?:npm|pnpm|yarn|bun) (?:-\S+ )*(?:run|run-script|t|test)(?: |$)/;

/** An option, its value or a word such as `exec`, with the word before it. */
const NO_PROGRAM =
  /^(?:-[CFXWpw]|--(?:directory|filter|from|package|prefix|project|python|spec|with|workspace)) | (?:-.*|dlx|exec|run|tool|x)$/s;

/** `prettier` of `/opt/prettier/bin/prettier.cjs`. */
function nameProgram(word: string): string {
  return basename(word).replace(/(?<=.)@.*$|\.(?:[cm]?js|cmd|exe|py)$/s, '');
}

const STARTING_OTHERS =
  /^(?:node|bun|deno|bunx|npx|npm|pnpm|pnpx|yarn|corepack|uv|uvx|pipx|poetry|pdm|hatch|pipenv|rye|pixi|bundle|php|ruby|mise|asdf|volta|fnm|(?:i?python|pypy|py)[\d.]*w?)$/;

const CHECKING_PROGRAMS: ReadonlySet<string> = new Set(
  // Formatters and linters.
  (
    'commitlint cspell eslint eslint_d flake8 golangci-lint lint-staged markdownlint markdownlint-cli2 mypy ' +
    'php-cs-fixer phpcbf phpcs phpstan pre-commit prettier prettierd psalm pylint remark rubocop standard ' +
    'stylelint svelte-check textlint tslint xo ' +
    // Tests.
    'ava cypress jest karma mocha nox phpunit playwright pytest rspec tox vitest ' +
    // Builds.
    'ant astro gradle gradlew lerna mix mvn mvnd mvnw next nuxt nx parcel rollup sbt tsup turbo vite webpack'
  ).split(' '),
);
