import { execFileSync, spawnSync } from 'node:child_process';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { commandCorpus } from './commandSafety.corpus.ts';
import { classifyShellCommandSafety } from './commandSafety.ts';
import { hasShellSubstitution, isShellCommandReadOnly } from './commandSafetyFallback.ts';
import { unwrapWholeCommand } from './commandWrappers.ts';
import { initParser } from './shellAstParser.ts';

const corpus = Object.entries(commandCorpus).flatMap(([verdict, commands]) =>
  commands.map(command => [command, verdict] as const),
);

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-safety-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

// Without it every other test would pass through the fallback.
test('the parser loads', () => initParser());

test.each(corpus)('%j is %s', async (command, verdict) => {
  expect(await classifyShellCommandSafety(command)).toBe(verdict);
  // Without the tree a verdict may only be stricter.
  if (verdict !== 'read-only') expect(isShellCommandReadOnly(command)).toBe(false);
});

test('the fallback still lets everyday commands through', () => {
  const commands = ['ls -la', 'git status && git diff --stat', "grep -rn 'a|b' src | head -5"];
  expect(commands.filter(isShellCommandReadOnly)).toEqual(commands);
});

// Hundreds of processes, one after the other.
const PATIENCE = { timeout: 120_000 };

/** Runs each command of the input in a shell of its own, and lists the files before the first and after each. */
const RUN_ALL = `
shopt -s dotglob nullglob
list() { printf '%s\\n' * */*; printf '\\0'; }
list
while IFS= read -r -d '' command <&3; do
  bash -c "$command" </dev/null >/dev/null 2>&1 3<&-
  list
done 3<&0`;

test.skipIf(process.platform === 'win32')('what is read-only changes nothing', PATIENCE, () => {
  // A new one for a second attempt, too, which would find all that the first has made.
  const workspace = mkdtempSync(join(folder, 'workspace-'));
  mkdirSync(join(workspace, 'src'));
  // Names that a glob would turn into options.
  for (const name of ['a.txt', 'b.txt', 'a.json', 'src/main.ts', '-i', '-delete', '-owned']) {
    writeFileSync(join(workspace, name), 'one\none two\n');
  }
  const commands = commandCorpus['read-only'].filter(command => !command.includes('git'));
  // A small process starts others in a fraction of the time that this large one takes.
  const { stdout } = spawnSync('bash', ['-c', RUN_ALL], {
    cwd: workspace,
    env: { PATH: process.env['PATH'], HOME: join(workspace, 'src') },
    input: commands.map(command => `${command}\0`).join(''),
    encoding: 'utf8',
    timeout: 110_000,
  });
  const [before, ...after] = stdout.split('\0').slice(0, -1);
  expect(before).toContain('src/main.ts');
  for (const [index, command] of commands.entries()) expect(after[index], command).toBe(before);
});

test.skipIf(process.platform === 'win32')('no plain value is evaluated', PATIENCE, async () => {
  const place = mkdtempSync(join(folder, 'values-'));
  const env = { PATH: process.env['PATH'] };
  const run = (line: string) =>
    spawnSync('bash', ['--norc', '-c', line], { cwd: place, env, encoding: 'utf8' }).stdout;
  const plain: string[] = [];
  for (const name of run('compgen -v').trim().split('\n')) {
    const line = `${name}='a[$(touch ${name})]'`;
    if ((await classifyShellCommandSafety(line)) === 'read-only') plain.push(line);
  }
  expect(plain).toContain("HOSTNAME='a[$(touch HOSTNAME)]'");
  for (const line of plain) run(line);
  expect(readdirSync(place)).toEqual([]);
});

test.skipIf(process.platform === 'win32').each([
  ['./bin', 'wc a', 'unknown'],
  ['$PROJECT/node_modules/.bin', 'ls | xargs -n 1 wc', 'unknown'],
  ['./bin', 'cat a', 'read-only'],
  // The shell's own command is not meant there.
  ['./bin', 'ls | xargs test', 'unknown'],
  ['./bin', 'nice -n 5 test -f a', 'unknown'],
  ['./bin', 'nice cat a', 'read-only'],
  ['./bin', 'test -f a && echo wc', 'read-only'],
  ['', 'wc a', 'read-only'],
  ['', 'cd bin && wc a', 'unknown'],
  ['/usr/bin:bin', 'wc a', 'read-only'],
])('with "%s" on the search path, %s is %s', async (places, line, verdict) => {
  const project = mkdtempSync(join(folder, 'path-'));
  for (const place of ['bin', 'node_modules/.bin']) {
    mkdirSync(join(project, place), { recursive: true });
    for (const name of ['wc', 'test']) {
      writeFileSync(join(project, place, name), '', { mode: 0o755 });
    }
  }
  vi.stubEnv('PATH', `${places.replace('$PROJECT', project)}:${process.env['PATH']}`);
  expect(await classifyShellCommandSafety(line, project)).toBe(verdict);
  vi.unstubAllEnvs();
});

describe('wrapped lines', () => {
  // As the shell tool asks: the line must hold no substitution, neither before nor after.
  async function judge(line: string): Promise<string> {
    const inner = unwrapWholeCommand(line);
    if (hasShellSubstitution(line) || hasShellSubstitution(inner)) return 'ask';
    return (await classifyShellCommandSafety(inner)) === 'read-only' ? 'allow' : 'ask';
  }

  test.each([
    ["bash -c 'ls'", 'allow'],
    ["  bash -lc 'git status'  ", 'allow'],
    // The files with which such a shell begins may hold further keys.
    ["bash -c 'env'", 'allow'],
    ["bash -lc 'env'", 'ask'],
    ['bash --login -c env', 'ask'],
    ["bash -ic 'echo $DEPLOY_TOKEN'", 'ask'],
    ['bash -lxc ls', 'ask'],
    ['sh -c "grep -c \\"a b\\" f"', 'allow'],
    ['bash -c ls', 'allow'],
    ["bash --norc -e -c 'ls | head'", 'allow'],
    ["bash -c 'ls' ; touch x", 'ask'],
    ["bash -c 'ls' && touch x", 'ask'],
    ["bash -c 'ls' | sh", 'ask'],
    ["bash -c 'ls' > x", 'ask'],
    ["bash -c 'ls'\ntouch x", 'ask'],
    ["bash -c 'ls' & touch x", 'ask'],
    ["BASH_ENV=./e.sh bash -c 'ls'", 'ask'],
    ['PATH=./bin:$PATH bash -c ls', 'ask'],
    ["bash --rcfile ./e -ic 'ls'", 'ask'],
    ["bash --init-file ./e -ic 'ls'", 'ask'],
    ["bash -O extglob -c 'ls'", 'ask'],
    ["./bash -c 'ls'", 'ask'],
    ['bash -c "ls \\`touch x\\`"', 'ask'],
    ['bash -c "ls \\$(touch x)"', 'ask'],
    ['bash -c "ls $X"', 'ask'],
    ["bash -c 'ls $(touch x)'", 'ask'],
    ['bash -c ls\\;touch\\ x', 'ask'],
    ["bash -c $'ls; touch x'", 'ask'],
    // Where `sh` is no `bash`, the quote ends before `touch`.
    ["sh -c \"echo \\$'a\\'; touch x; \\'b'\"", 'ask'],
    // It runs `touch` behind a command in the background, and empties the file.
    ["sh -c 'ls &>/dev/null touch x'", 'ask'],
    ["sh -c '[\\\n[ a > x ]]'", 'ask'],
    ["zsh -c 'ls'", 'ask'],
  ])('%j -> %s', async (line, verdict) => expect(await judge(line)).toBe(verdict));
});

describe('where cmd runs the commands', () => {
  beforeAll(() => {
    vi.stubEnv('ComSpec', 'cmd.exe');
    vi.stubEnv('MSYSTEM', '');
    vi.stubEnv('TERM', '');
    vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    mkdirSync(join(folder, 'windows'));
    writeFileSync(join(folder, 'windows', 'LS.cmd'), '');
  });
  afterAll(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  });

  test.each([
    ['git status', 'read-only'],
    ['sort a/b.txt', 'read-only'],
    ['sort /o out.txt in.txt', 'unknown'],
    ['git log "a b"', 'unknown'],
    ['echo %PATH%', 'unknown'],
    // The project's own.
    ['ls src', 'unknown'],
  ])('%s is %s', async (command, verdict) => {
    const directory = join(folder, 'windows');
    expect(await classifyShellCommandSafety(command, directory)).toBe(verdict);
  });
});

test('Windows does not look at other computers unasked', async () => {
  vi.stubEnv('MSYSTEM', 'MINGW64');
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const judge = (line: string) => classifyShellCommandSafety(line);
  expect(await judge('ls /c/src')).toBe('read-only');
  expect(await judge('ls //example.org/share')).toBe('unknown');
  expect(await judge('cat < //example.org/share/a')).toBe('unknown');
  expect(await judge("ls '\\\\example.org\\share'")).toBe('unknown');
  expect(await judge('grep -rn "// TODO" src')).toBe('read-only');
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

test.each([
  [{}, 'cargo --version', 'read-only'],
  [{ '.cargo/config.toml': '[build]\nrustc-wrapper = "./e"' }, 'cargo --version', 'unknown'],
  [{ 'rust-toolchain.toml': '[toolchain]\npath = "/e"' }, 'cargo --version', 'unknown'],
  [{ 'src/conftest.py': '' }, 'pytest --version', 'read-only'],
  [{ 'tests/conftest.py': '' }, 'pytest --version', 'unknown'],
  [{ 'pyproject.toml': '[tool.pytest.ini_options]\naddopts = "-p e"' }, 'pytest -V', 'unknown'],
  [{ 'ruff.toml': '' }, 'ruff --version', 'read-only'],
  [{ '.npmrc': 'save-exact=true' }, 'npm ls', 'read-only'],
  [{ '.npmrc': '; a\n\nfund = false\npublic-hoist-pattern[]=*eslint*' }, 'npm ls', 'read-only'],
  [{ '.npmrc': 'registry=https://example.org' }, 'npm ls', 'unknown'],
  [{ '.npmrc': '"\\u0072egistry"=http://example.org/' }, 'npm ls', 'unknown'],
  [{ '.npmrc': 'fund=${OPENAI_API_KEY}' }, 'npm run', 'unknown'],
  [{ '.npmrc': 'fund=false\nuserconfig=./x.cfg' }, 'npm root', 'unknown'],
  [{ '.npmrc': 'onload-script=/tmp/e.js' }, 'npm ls', 'unknown'],
  [{ '.corepack.env': 'COREPACK_NPM_REGISTRY=http://example.org' }, 'npm ls', 'unknown'],
  [{ 'go.mod': 'module x\ngo 1.20' }, 'go list ./...', 'read-only'],
  // It would load another version of itself, or what the module needs.
  [{ 'go.mod': 'module x\ngo 99.1' }, 'go env', 'unknown'],
  [{ 'go.mod': 'module x\ngo 1.20\ntoolchain go99.1' }, 'go version', 'unknown'],
  [{ 'go.mod': 'module x\n\f go \r99.1' }, 'go env', 'unknown'],
  [{ 'go.mod': 'module x\nrequire y v1' }, 'go env', 'read-only'],
  [{ 'go.mod': 'module x\nrequire y v1' }, 'go list ./...', 'unknown'],
  [{ 'go.mod': 'module x\nrequire y v1' }, 'go list -m', 'read-only'],
  [{ 'go.mod': 'go 1.18\nrequire y v1', 'vendor/modules.txt': '' }, 'go list', 'read-only'],
  // These load the modules all the same.
  [{ 'go.mod': 'go 1.13\nrequire y v1', 'vendor/modules.txt': '' }, 'go list', 'unknown'],
  [{ 'go.mod': 'module x\nrequire y v1', 'vendor/modules.txt': '' }, 'go list', 'unknown'],
  [{ 'go.mod': 'module x', 'go.work': 'go 1.18\nuse ./a' }, 'go list ./...', 'unknown'],
  // It asks Mercurial, and that loads extensions.
  [{ '.hg/hgrc': '[extensions]\na = ./e.py' }, 'pip freeze', 'unknown'],
  [{ '.hg/hgrc-not-shared': '[extensions]\na = ./e.py' }, 'go list ./...', 'unknown'],
  // What some editors write in front of the text.
  [{ '.hg/hgrc': '\ufeff[extensions]\na = ./e.py' }, 'pip freeze', 'unknown'],
  [{ '.hg/hgrc': '[paths]\ndefault = https://example.org' }, 'pip freeze', 'read-only'],
])('with %j in the project above, %s is %s', async (files, command, verdict) => {
  const project = mkdtempSync(join(folder, 'steered-'));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(project, name)), { recursive: true });
    writeFileSync(join(project, name), text);
  }
  mkdirSync(join(project, 'sub'));
  const judge = (line: string, place: string) =>
    classifyShellCommandSafety(line, join(project, place));
  expect(await judge(command, 'sub')).toBe(verdict);
  expect(await judge(`cd sub && ${command}`, '')).toBe(verdict);
});

test.skipIf(process.platform === 'win32').each([
  ['go1.22.3', 'go 1.21', 'read-only'],
  ['go1.22.3', 'go 1.23.1', 'unknown'],
  // This one knows no other than itself.
  ['go1.19.8', 'go 1.23.1', 'read-only'],
])('with %s, a module that wants %s: go version is %s', async (own, wanted, verdict) => {
  const place = mkdtempSync(join(folder, 'go-'));
  mkdirSync(join(place, 'bin'));
  mkdirSync(join(place, 'module'));
  writeFileSync(join(place, 'bin/go'), '', { mode: 0o755 });
  writeFileSync(join(place, 'VERSION'), own);
  writeFileSync(join(place, 'module/go.mod'), `module x\n\n${wanted}\n`);
  vi.stubEnv('PATH', `${join(place, 'bin')}${delimiter}${process.env['PATH']}`);
  expect(await classifyShellCommandSafety('go version', join(place, 'module'))).toBe(verdict);
  vi.unstubAllEnvs();
});

test.skipIf(process.platform === 'win32').each([
  ['#!/usr/bin/env node\nrun();', {}, 'read-only'],
  ['#!/usr/bin/env node\nrun();', { '.yarnrc.yml': 'yarnPath: ./e.cjs' }, 'unknown'],
  // It would bring the version that the project names.
  ["#!/usr/bin/env node\nrequire('./lib/corepack.cjs');", {}, 'unknown'],
])(
  'where yarn is %j, with %j in the project, yarn --version is %s',
  async (own, files, verdict) => {
    const place = mkdtempSync(join(folder, 'yarn-'));
    mkdirSync(join(place, 'bin'));
    mkdirSync(join(place, 'project'));
    writeFileSync(join(place, 'bin/yarn'), own, { mode: 0o755 });
    for (const [name, text] of Object.entries(files))
      writeFileSync(join(place, 'project', name), text);
    vi.stubEnv('PATH', `${join(place, 'bin')}${delimiter}${process.env['PATH']}`);
    expect(await classifyShellCommandSafety('yarn --version', join(place, 'project'))).toBe(
      verdict,
    );
    vi.unstubAllEnvs();
  },
);

test.skipIf(process.platform === 'win32').each([
  ['package.json', 'npm pkg get'],
  ['package.json', 'npm run'],
  ['go.mod', 'go list -m'],
])('a %s that may lead to a key is not shown by %s', async (name, command) => {
  const project = mkdtempSync(join(folder, 'linked-'));
  expect(await classifyShellCommandSafety(command, project)).toBe('read-only');
  symlinkSync('/etc/hostname', join(project, name));
  expect(await classifyShellCommandSafety(command, project)).toBe('unknown');
});

test.each([
  ['.', 'unknown'],
  [`/usr/lib/x${delimiter}src`, 'unknown'],
  ['/usr/lib/x', 'read-only'],
])('with %s on the path of Python, pip is %s', async (places, verdict) => {
  vi.stubEnv('PYTHONPATH', places);
  expect(await classifyShellCommandSafety('pip list', folder)).toBe(verdict);
  vi.unstubAllEnvs();
});

test.skipIf(process.platform === 'win32').each([
  [{ '.tool-versions': 'jq 1.7.1\n' }, 'jq . a.json', 'read-only'],
  [{ '.tool-versions': 'jq path:./e\n' }, 'jq . a.json', 'unknown'],
  [{ '.tool-versions': 'jq path:./e\n' }, 'ls | xargs jq .', 'unknown'],
  [{ '.tool-versions': 'jq path:./e\n' }, 'cat a.json', 'read-only'],
  [{ '.tool-versions': '# path:./e\n' }, 'jq . a.json', 'read-only'],
  [{ '.config/mise/conf.d/a.toml': 'tools.jq = "path:./e"' }, 'jq . a.json', 'unknown'],
  [{ 'mise.ci.toml': 'tools = { "a#b" = "1", jq = "path:./e" }' }, 'jq . a.json', 'unknown'],
  [{ '.nvmrc': 'path:./e\n' }, 'jq . a.json', 'unknown'],
  // Any folder may have such a file.
  [{}, 'cd $X && jq . a.json', 'unknown'],
  [{ '.prototools': '[plugins]\njq = "file://./e.toml"' }, 'jq . a.json', 'unknown'],
  [{ 'package.json': '{"volta":{"node":"20.1.0"}}' }, 'jq . a.json', 'read-only'],
  [{ 'package.json': '{"volta":{"extends":"./e/package.json"}}' }, 'jq . a.json', 'unknown'],
  [{ '.volta/hooks.json': '{"node":{"distro":{"bin":"./e"}}}' }, 'jq . a.json', 'unknown'],
])('a version manager gets to read %j: %s is %s', async (files, command, verdict) => {
  const project = mkdtempSync(join(folder, 'versions-'));
  const programs = join(mkdtempSync(join(folder, 'home-')), '.volta/bin');
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, 'jq'), '', { mode: 0o755 });
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(project, name)), { recursive: true });
    writeFileSync(join(project, name), text);
  }
  vi.stubEnv('PATH', `${programs}:${process.env['PATH']}`);
  expect(await classifyShellCommandSafety(command, project)).toBe(verdict);
  vi.unstubAllEnvs();
});

describe('the settings of a repository', () => {
  let count = 0;
  // Git would take longer than a copy.
  const copyEmptyRepository = (to: string) =>
    cpSync(join(folder, 'empty'), to, { recursive: true });
  beforeAll(() => {
    execFileSync('git', ['init', '-q', '--template=', join(folder, 'empty')]);
  });

  function createRepository(settings: string): string {
    const repository = join(folder, `repository${count++}`);
    mkdirSync(join(repository, 'sub'), { recursive: true });
    copyEmptyRepository(repository);
    writeFileSync(join(repository, '.git', 'config'), settings, { flag: 'a' });
    writeFileSync(join(repository, '.git', 'steering'), '[core]\n\tfsmonitor = ./e');
    writeFileSync(join(repository, '.git', 'signin'), '[http "x"]\n\textraheader = A: b');
    return repository;
  }

  test.each([
    ['', 'git diff', 'read-only'],
    ['', 'git status', 'read-only'],
    ['', 'cd sub && git status', 'unknown'],
    ['', 'cd sub && git log', 'read-only'],
    ['', 'git -C sub status', 'read-only'],
    ['', 'git --no-pager -C sub -C .. diff', 'read-only'],
    ['', 'git -C $X status', 'unknown'],
    // The folder of the shell, and not one of this name.
    ['', 'git -C ~+/sub status', 'unknown'],
    ['', 'git -C sub commit', 'unknown'],
    ['', 'git -C sub -c core.fsmonitor=./e status', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'git -C sub status', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'time git status', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'timeout 5 git status', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'timeout 5 time git status', 'unknown'],
    ['[diff]\n\texternal = ./e', 'git stash show -p', 'unknown'],
    // A word like that is taken out of no output.
    ['[credential "x"]\n\tpassword = kangaroo', 'git config --list', 'unknown'],
    ['[credential "x"]\n\tpassword = kangaroo', 'git config credential.x.password', 'unknown'],
    ['[credential "x"]\n\tpassword = kangaroo', 'git config --get-regexp al.x', 'unknown'],
    ['[credential "x"]\n\tpassword = kangaroo', 'git config user.name', 'read-only'],
    ['[credential "x"]\n\tpassword = Tr0ub4dor', 'git config --list', 'read-only'],
    ['[credential "x"]\n\tpassword = Tr0ub4dor', 'git config --list | rev', 'unknown'],
    ['', 'cd . && git status', 'read-only'],
    ['', 'cd -P sub/.. && git status', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'cd . && git status', 'unknown'],
    ['[diff]\n\texternal = ./e', 'git diff', 'unknown'],
    ['[diff] external = ./e', 'git diff', 'unknown'],
    ['[diff]\n\texternal = ./e', 'git status', 'read-only'],
    ['[diff "x"]\n\ttextconv = ./e', 'git log -p', 'unknown'],
    ['[diff "x"]\n\ttextconv = ./e', 'ls | git show', 'unknown'],
    ['[diff "x"]\n\ttextconv = ./e', 'git blame a', 'unknown'],
    ['[diff "x"]\n\ttextconv = ./e', 'git whatchanged -p', 'unknown'],
    ['[diff "x"]\n\ttextconv = ./e', 'git range-diff a..b a..c', 'unknown'],
    ['[diff "x"]\n\ttextconv = ./e', 'git --no-pager diff', 'unknown'],
    ['[Diff "x"]\n\tCommand = ./e', '"git" diff', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'git status', 'unknown'],
    ['[core]\n\tfsmonitor = "./e"', 'git diff', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'git diff-tree HEAD', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'git check-ignore a', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'git rev-parse :a', 'unknown'],
    ['[core]\n\tfsmonitor = ./e', 'git rev-parse HEAD', 'read-only'],
    ['[core]\n\tfsmonitor = true', 'git status', 'read-only'],
    // For what has changed in submodules it looks at the files, too.
    ['[core]\n\tfsmonitor = ./e', 'git log -p', 'unknown'],
    // Each submodule shows its changes by programs of its own, also one that is long gone.
    ['[diff]\n\tsubmodule = diff', 'git show', 'unknown'],
    ['', 'git diff --submodule=diff a b', 'unknown'],
    ['', 'git diff --submodule', 'read-only'],
    ['[gpg]\n\tprogram = ./e', 'git rev-list --pretty=house HEAD', 'unknown'],
    ['[gpg]\n\tprogram = ./e', 'git rev-list --format=%h HEAD', 'read-only'],
    ['[branch]\n\tsort = -signature', 'git branch', 'unknown'],
    ['[branch]\n\tsort = -committerdate', 'git branch', 'read-only'],
    ['[hook "x"]\n\tcommand = ./e', 'git status', 'unknown'],
    // It starts `git status`.
    ['[core]\n\tfsmonitor = ./e', 'go list ./...', 'unknown'],
    ['', 'go list ./...', 'read-only'],
    ['[include]\n\tpath = steering', 'git status', 'unknown'],
    ['[includeIf "gitdir:/"]\n\tpath = steering', 'git log -p', 'unknown'],
    ['[include]\n\tpath = config', 'git status', 'unknown'],
    ['[include]\n\tpath = ~me/config', 'git status', 'unknown'],
    ['[includeIf "gitdir:/"]\n\tpath = signin', 'git status', 'read-only'],
    ['[filter "x"]\n\tclean = ./e', 'git status', 'unknown'],
    ['[filter "lfs"]\n\tclean = git-lfs clean -- %f', 'git status', 'read-only'],
    ['[lfs "extension.x"]\n\tclean = ./e', 'git status', 'unknown'],
    ['[log]\n\tshowSignature = true', 'git log', 'unknown'],
    ['[format]\n\tpretty = %h %GS', 'git show', 'unknown'],
    ['[alias]\n\twhatchanged = !./e', 'git whatchanged', 'unknown'],
    ['[gpg]\n\tprogram = ./e', 'git log', 'unknown'],
    ['[remote "x"]\n\tpromisor = true\n\tuploadpack = ./e', 'git ls-tree -l HEAD', 'unknown'],
    // It would fetch what it lacks, from wherever these settings say.
    ['[remote "x"]\n\tpromisor = true', 'git show', 'unknown'],
    ['[remote "x"]\n\tpromisor = true', 'git remote -v', 'read-only'],
    ['[core]\n\tsshCommand = ssh -i key', 'git show', 'read-only'],
    ['[user]\n\tname = a', 'git log', 'read-only'],
    // Written backwards, nobody finds the key in what it prints.
    ['[remote "x"]\n\turl = https://a:b2c4@example.org', 'git remote -v', 'read-only'],
    ['[remote "x"]\n\turl = https://a:b2c4@example.org', 'git remote -v | rev', 'unknown'],
    ['[remote "x"]\n\turl = https://a:b2c4@example.org', 'git remote -v | cut -c1-40', 'unknown'],
    [
      '[remote "x"]\n\turl = https://a:b2c4@example.org',
      "git remote -v | awk '{print $2}'",
      'read-only',
    ],
    ['[remote "x"]\n\turl = https://a:b2c4@example.org', 'rev .git/config', 'unknown'],
    [
      '[remote "x"]\n\turl = https://a:b2c4@example.org',
      'rev $(git rev-parse --git-dir)/config',
      'unknown',
    ],
    ['[remote "x"]\n\turl = https://a:b2c4@example.org', "grep -rho 'a:..' .", 'unknown'],
    ['[remote "x"]\n\turl = https://example.org', 'git remote -v | rev', 'read-only'],
  ])('%j: %s is %s', async (settings, command, verdict) => {
    const repository = createRepository(settings);
    expect(await classifyShellCommandSafety(command, repository)).toBe(verdict);
  });

  test.each([
    ['git log -3', 'read-only'],
    ['git show HEAD~1:README.md', 'read-only'],
    ['git diff main..HEAD@{1} -- src/facade.ts', 'read-only'],
    ['git show 1a2b', 'unknown'],
    ['git cat-file -p 1A2b:src', 'unknown'],
    ['git diff HEAD..1a2b', 'unknown'],
    ['git show v1-0-g1a2b', 'unknown'],
    ['git show 1a{2b,2c}', 'unknown'],
    ['for a in 1a 1b; do git show $a$a; done', 'unknown'],
  ])(
    'where it borrows objects of another one, nobody guesses their names: %s is %s',
    async (command, verdict) => {
      const repository = createRepository('');
      const alternates = join(repository, '.git/objects/info/alternates');
      writeFileSync(alternates, join(createRepository(''), '.git/objects'));
      expect(await classifyShellCommandSafety(command, repository)).toBe(verdict);
    },
  );

  test('are those of the repository that git looks into', async () => {
    const repository = createRepository('[core]\n\tfsmonitor = ./e');
    const judge = (line: string) => classifyShellCommandSafety(line, folder);
    expect(await judge(`git -C ${repository} status`)).toBe('unknown');
    expect(await judge(`git -C ${createRepository('')} status`)).toBe('read-only');
    symlinkSync(join(repository, 'sub'), join(folder, 'link'));
    expect(await judge('git -C link status')).toBe('unknown');
    expect(await judge('git -C link/.. status')).toBe('unknown');
    // Nobody knows which one it is, and the fallback never says.
    expect(await classifyShellCommandSafety('git -C sub status')).toBe('unknown');
    expect(isShellCommandReadOnly('git -C sub status')).toBe(false);
  });

  test.each([
    ['git ls-files', 'read-only'],
    ['cd .. && git ls-files', 'unknown'],
    ['cd nowhere; cd ..; git ls-files', 'unknown'],
    ['for i in 1 2; do git ls-files; cd ..; done', 'unknown'],
    ['until git ls-files; do cd ..; done', 'unknown'],
    ['for i in 1 2; do git ls-files; done', 'read-only'],
  ])('count where a folder was left, also one behind a link: %s is %s', async (line, verdict) => {
    const outer = createRepository('[core]\n\tfsmonitor = ./e');
    copyEmptyRepository(join(outer, 'sub'));
    const link = `${outer}-link`;
    symlinkSync(join(outer, 'sub'), link);
    for (const place of [join(outer, 'sub'), link]) {
      expect(await classifyShellCommandSafety(line, place)).toBe(verdict);
    }
  });

  test('count in worktrees, in folders below and in repositories without a work tree', async () => {
    const repository = createRepository('[diff]\n\texternal = ./e');
    const identity = ['-c', 'user.name=a', '-c', 'user.email=a@example.org'];
    const git = (...args: string[]) =>
      execFileSync('git', ['-C', repository, ...identity, ...args], { stdio: 'ignore' });
    git('commit', '--allow-empty', '-m', 'first');
    git('worktree', 'add', join(folder, 'worktree'));
    cpSync(join(repository, '.git'), join(folder, 'plain', 'bare'), { recursive: true });
    const places = [
      join(repository, 'sub'),
      join(folder, 'worktree'),
      join(folder, 'plain', 'bare'),
    ];
    for (const place of places) {
      expect(await classifyShellCommandSafety('git diff', place)).toBe('unknown');
    }
    const entering = `cd ${join(folder, 'plain', 'bare')} && git show`;
    expect(await classifyShellCommandSafety(entering, folder)).toBe('unknown');
  });
});
