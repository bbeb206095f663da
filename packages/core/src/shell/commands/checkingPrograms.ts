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

/** Other commands of these programs, such as `terraform fmt`, run no code of the project. */
const PROJECT_SCRIPT =
  /^(?:(?:npm|pnpm|yarn|bun) (?:-\S+ )*(?:run|run-script|t|test)|(?:dart|flutter) (?:-\S+ )*(?:analyze|build|run|test)|swift (?:build|package|run|test)|(?:terraform|tofu) (?:-\S+ )*(?:apply|init|plan|test|validate)|zig build)(?: |$)/;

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
    'ansible-lint buf checkov cmake-format cmake-lint commitlint cspell dprint ecs ember-template-lint erb_lint ' +
    'erblint eslint eslint_d flake8 golangci-lint haml-lint knip lefthook lint-staged markdownlint ' +
    'markdownlint-cli2 mypy nbqa oxlint phan php-cs-fixer phpcbf phpcs phpstan pre-commit prettier prettierd psalm ' +
    'pylint rector remark rubocop secretlint slim-lint solhint sqlfluff standard standardrb stylelint svelte-check ' +
    'textlint tflint treefmt trunk tslint vue-tsc xo ' +
    // Tests.
    'ava bats behave c8 cucumber-js cypress jest karma mocha nox nyc phpunit playwright pytest robot rspec tap tape ' +
    'testcafe tox vitest wdio web-test-runner wtr ' +
    // Builds.
    'ant astro bazel bazelisk buck2 cdk cmake docusaurus earthly eleventy expo fastlane gatsby gradle gradlew grunt ' +
    'gulp hugo jekyll lerna meson mix mkdocs mvn mvnd mvnw next ng nim ninja nuxt nx pants parcel pulumi rollup sbt ' +
    'scons serverless skaffold sls sphinx-build storybook tilt tsup turbo vagrant vite vitepress waf webpack ' +
    'wrangler xcodebuild'
  ).split(' '),
);
