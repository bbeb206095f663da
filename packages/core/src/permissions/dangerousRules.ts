import { isEnvAssignmentToken, readSimpleCommands } from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { stripQuoting } from '../shell/commands/shellTokens.ts';
import { UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { startsOthers, unwrapCommand } from '../shell/lines/wrappers.ts';
import {
  matcherColonIndex,
  type PermissionRule,
  parseRule,
  SHELL_LIKE_TOOLS,
} from './ruleParser.ts';

/** Rules that would let any code run without a look at it. In mode `auto` they don't count. */
export function isDangerousAllowRule(rule: PermissionRule): boolean {
  return !rule.invalid && isDangerousBashRule(rule);
}

export function isDangerousBashRule({ toolName, specifier }: PermissionRule): boolean {
  if (!SHELL_LIKE_TOOLS.has(toolName)) return false;
  const pattern = specifier?.trim().toLowerCase() ?? '';
  if (pattern === '' || pattern === '*') return true;
  const [word = ''] = pattern.split(/\s/, 1);
  if (!isInterpreterToken(word)) return false;
  const colon = matcherColonIndex(pattern);
  if ((pattern === word && colon < 0) || pattern.includes('*')) return true;
  return colon >= 0 && pattern.slice(colon + 1).trim() === '';
}

/**
 * Whether the rule that covers a command and its like, such as `npx *` or `curl *`, covers any program
 * or code, sends any file to any place, or destroys whatever it is given.
 */
export function coversAnything(pattern: string): boolean {
  return (
    hasComputedProgram(pattern) ||
    coversUnknownProgram(pattern) ||
    REACHING_PROGRAMS.test(pattern) ||
    DESTROYING_PROGRAMS.test(pattern) ||
    RUNNING_SUBCOMMANDS.test(pattern) ||
    isDangerousBashRule(parseRule(`Bash(${pattern})`))
  );
}

const REACHING_PROGRAMS =
  /^(?:curl|wget|https?|xh|nc|ncat|netcat|socat|telnet|s?ftp|scp|rsync|mailx?|mutt|sendmail|rclone|aws|az|gcloud|gsutil|gh (?:api|gist|secret|variable|(?:issue|pr|release) (?:comment|create|edit|review|upload))|(?:docker|podman) (?:login|push)|cargo publish|git (?:push|clone|remote|fetch|pull|ls-remote)|(?:npm|pnpm|yarn) (?:publish|view|info|show))\b/;

/** Who lets `rm a.txt` run for good does not think of `rm -rf ~`. */
const DESTROYING_PROGRAMS =
  /^(?:rm|shred|dd|mkfs\S*|chmod|chown|chgrp|kill|killall|pkill|(?:xdg-)?open|helm|(?:docker|gh|git|kubectl|podman|terraform)(?: [\w-]+)? (?:delete|destroy|expire|prune|remove|rmi?)) /;

/** `elixir a.exs` may become `elixir -e …`, and `openssl rand 4` may become `openssl s_client …`. */
function coversUnknownProgram(pattern: string): boolean {
  const [, program] = /^(?:\S*\/)?([^\s/]+) \*$/.exec(pattern) ?? [];
  return program !== undefined && !REPEATED_PROGRAMS.has(program);
}

/** A user who lets one of these work on a file means other files, too. */
const REPEATED_PROGRAMS: ReadonlySet<string> = new Set(
  (
    'base64 bzip2 cat cp cut diff fd fdfind file grep gunzip gzip head iconv install jq ln ls lsof mkdir mv ' +
    'patch ps rg rmdir sed sort split tail tar tee touch tr tree uniq unzip wc xz yq zip zstd ' +
    'ava biome black clang-format clang-tidy ctest cypress eslint flake8 gofmt golangci-lint hadolint isort ' +
    'jest ktlint markdownlint mocha mypy phpstan phpunit playwright prettier pylint pyright pytest rspec ' +
    'rubocop ruff rustfmt shellcheck shfmt sqlfluff stylelint swiftlint tox tsc vitest yamllint ' +
    'c++ cc clang clang++ cmake esbuild g++ gcc javac latexmk make meson next ninja pdflatex protoc rollup rustc ' +
    'sass vite webpack'
  ).split(' '),
);

/** `$X *`: the next line may put another program into the variable. */
function hasComputedProgram(pattern: string): boolean {
  return /^(?:(?:source|\.) )?[^\s$`*?]*[$`*?]/.test(pattern.replace('$HOME/', '~/'));
}

/** Without a subcommand that we know, all of them are covered. Other arguments of a build run other code. */
const RUNNING_SUBCOMMANDS =
  /^(?:(?:\.\/)?(?:mvnw?|gradlew?|ant|sbt|bazel)\b|(?:git|npm|pnpm|yarn|go|docker|podman|kubectl|gh|uv|poetry|pipenv|pipx|hatch|pdm|bundle|conda|asdf|direnv|mise|nix|pyenv|rbenv|rustup) \*|git (?:bisect|config|difftool|submodule)\b|(?:npm|pnpm|yarn) (?:exec|dlx|create|init)\b|yarn node\b|(?:docker|podman)(?: compose| container)? (?:run|exec)\b|docker container\b|kubectl (?:exec|run|debug)\b|gh (?:alias|extension)\b|go (?:run|generate|tool)\b)/;

/** Whether a command runs any code as soon as more words follow, as rules for it allow. */
export function isOpenToAnyCode(command: string): boolean {
  const commands = readSimpleCommands(command) ?? [];
  return commands.length === 1 && mayBecomeAnything(commands[0]!.words.map(stripQuoting));
}

function mayBecomeAnything(words: readonly string[]): boolean {
  const [program = '', ...args] = words.slice(words.findIndex(it => !isEnvAssignmentToken(it)));
  // These put their words together to a line.
  if (/^(?:eval|ssh|watch|parallel)$/.test(normalizeExecutableName(program))) return true;
  if (hasComputedProgram(program)) return true;
  const inner = unwrapCommand([program, ...args]);
  if (inner && 'words' in inner) return mayBecomeAnything(inner.words);
  // It looks for its tests in the folder, and takes none from a pipe. With `--test-only` alone it would.
  const isTest = args.includes('--test') && args.every(it => /^--test\b/.test(it));
  if (program === 'node' && isTest) return false;
  const hasOperand = args.some(word => !word.startsWith('-') && word !== UNKNOWN_TEXT);
  return !hasOperand && isInterpreterToken(program);
}

function isInterpreterToken(word: string): boolean {
  const withoutStars = word.replace(/(?<!\*)\*+$/, '');
  const colon = matcherColonIndex(withoutStars);
  const program = colon < 0 ? withoutStars : withoutStars.slice(0, colon);
  const name = program.replace(/^.*[/\\]/, '').replace(/\.(?:exe|cmd|bat|com)$/, '');
  // `python3.11` is a `python`.
  const names = [name, name.replace(/(?<=[a-z])\d[\d.]*$/, '')];
  return names.some(it => DANGEROUS_BASH_INTERPRETERS.has(it) || startsOthers(it));
}

const DANGEROUS_BASH_INTERPRETERS: ReadonlySet<string> = new Set(
  (
    'python pypy node nodejs deno bun tsx ts-node npx pnpx bunx uvx ruby perl php lua luajit ' +
    'pwsh powershell cmd osascript tclsh expect irb rscript julia groovy scala kotlin java jshell ' +
    'csh tcsh awk gawk mawk eval source . trap alias find parallel ssh su nsenter watch ' +
    'rlwrap sshpass firejail hyperfine valgrind entr watchexec nodemon concurrently cross-env tmux screen script at batch crontab systemd-run ' +
    'wsl gdb vi vim nvim ex ed emacs sqlite3 psql mysql mariadb ld.so'
  ).split(' '),
);
