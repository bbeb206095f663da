/** Reviews that build and test the change: what they find out, and what the code under review can't do. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import {
  authorFile,
  merge,
  planPath,
  programs,
  push,
  review,
  usePullRequests,
} from './support/pullRequests.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// No test here prepares a folder or a model server itself, because these two calls set both up for
// the tests that follow.
useModelAndHome();
usePullRequests();

/**
 * Puts a file into the author's checkout and creates missing folders first, so a path such as
 * packages/core/value.js needs no mkdir before it. A string is written as it is and an object as
 * JSON, which suits the package.json files. Nothing is committed here: a later push or publish has
 * to take it up.
 */
function author(path: string, content: string | object): void {
  mkdirSync(dirname(authorFile(path)), { recursive: true });
  writeFileSync(authorFile(path), typeof content === 'string' ? content : JSON.stringify(content));
}

/**
 * Runs one review step against the plan that an earlier fetch-pr has written, so fetch-pr must
 * have run before. The exit code is compared together with stderr so that a failing step shows its
 * error text in the test report. Standard output has to be one JSON document, or the parse throws.
 * A step that is expected to fail calls review directly instead.
 */
const step = async (name: string, ...rest: string[]) => {
  const { code, stdout, stderr } = await review([name, '--plan', planPath(), ...rest]);
  expect({ code, stderr }).toEqual({ code: 0, stderr: expect.any(String) });
  return JSON.parse(stdout);
};
/**
 * Steps leave their records beside the plan under the same prefix, so replacing the end of the
 * plan's path finds them: with build-test.json, a path ending in pr-7-plan.json becomes one ending
 * in pr-7-build-test.json.
 */
const record = (name: string) =>
  JSON.parse(readFileSync(planPath().replace('plan.json', name), 'utf8'));

/** The author's branch is what others have, too. */
function publish(): void {
  // The push has to come first, since merge makes what was pushed the state that later pushes are
  // compared with. Without it the files of the setup would count as part of the change.
  push();
  merge();
}

/** Tests print what Vitest prints. */
const testScript = (condition: string, file: string) =>
  `node -e "if (!(${condition})) { console.log(' FAIL  ${file} > works\\nTests  1 failed | 40 passed (41)'); process.exit(1) }"`;

// The four packages form a chain and one outsider: server depends on core, app on server, and
// other on nothing. The change touches core alone, so the chain must be built and tested while
// other stays out, though its test would fail too. Each test in the chain then shows one outcome:
// core is red before and after, app is red through the change, server is red once.
test('what can be affected is built in order, and a test that was red before is not held against it', async () => {
  const names = ['core', 'server', 'app', 'other'];
  // This marker lies outside of the checkouts, so it outlives a run and is seen by the next one.
  const seen = join(home.home, 'seen');
  // On the first run the marker is missing, writeFileSync returns undefined, and the condition
  // fails; it has created the file by then, so a later run passes. That makes the server test red
  // once and green afterwards, whatever the change says.
  const flaky = `require('fs').existsSync('${seen}') || require('fs').writeFileSync('${seen}', '')`;
  author('package.json', { private: true, workspaces: ['packages/*'] });
  for (const [index, name] of names.entries()) {
    // Index 0 has nothing below it, index 1 gets core, index 2 gets server, and index 3 is cut off
    // by the upper bound and stays without a dependency.
    const below = index > 0 && index < 3 ? names[index - 1] : undefined;
    // The app test reads the built copy of core in dist, not its source, so it is right only if
    // core was built before. It passes while the value is 1 and fails once the change makes it 2.
    // Packages without a condition of their own, core and other, get 'false' and fail on every
    // run.
    author(`packages/${name}/package.json`, {
      name: `@team/${name}`,
      version: '1.0.0',
      ...(below && { dependencies: { [`@team/${below}`]: '1.0.0' } }),
      scripts: {
        build: 'mkdir -p dist && cp value.js dist/',
        test: testScript(
          { app: "require('@team/core/dist/value.js') === 1", server: flaky }[name] ?? 'false',
          `${name}.test.ts`,
        ),
      },
    });
    author(`packages/${name}/value.js`, 'module.exports = 1;\n');
  }
  // Installed packages and build results stay out of the commits, so the change consists of the
  // one edited file.
  author('.gitignore', 'node_modules\ndist\n');
  publish();
  author('packages/core/value.js', 'module.exports = 2;\n');
  // The section named Test Plan makes two claims that the run can check. The number under the next
  // heading stands outside of it and must not turn up among the doubtful ones below.
  push({
    body: '## Test Plan\n\nRun `packages/core/missing.test.ts`: 41 tests passed.\n\n## Else\n\n12 tests',
  });
  await review(['fetch-pr', '7']);
  // Building and testing are split over two calls to show that a run can stop between them. The
  // first reports three builds and no test, and marks itself unfinished; the second keeps the
  // three builds in its count and adds the tests.
  const built = await step('build-test', '--build-only');
  expect(built).toMatchObject({ ok: true, built: 3, tested: 0, unfinished: true });
  const tested = await step('build-test', '--resume');
  expect(tested).toMatchObject({ ok: false, built: 3, tested: 3 });
  const report = record('build-test.json');
  // The comparison is exact and ordered: a package comes after the one it depends on, and
  // packages/other must be missing.
  expect(report.buildSet).toEqual(['packages/core', 'packages/server', 'packages/app']);
  expect(report.install).toMatchObject({ exitCode: 0 });
  const { entries } = await step('test-delta');
  const byName = (name: string) =>
    entries.find((entry: { command: string }) => entry.command.endsWith(name));
  // Value 2 breaks the app test and value 1 does not, so its failure is net new. The server
  // failure does not come back when repeated and is listed as flaky, and the core failure exists
  // on both sides and is shared.
  expect(byName('packages/app')).toMatchObject({ shared: [], netNew: ['app.test.ts'], flaky: [] });
  expect(byName('packages/server')).toMatchObject({ netNew: [], flaky: ['server.test.ts'] });
  expect(byName('packages/core')).toMatchObject({ shared: ['core.test.ts'], netNew: [] });

  const { doubtful } = await step('test-plan');
  // Each of the three packages failed in the recorded run and printed "1 failed | 40 passed (41)",
  // which gives 40 three times against the 41 that the description claims. The array must match in
  // length too, so a third doubtful claim would fail the test.
  expect(doubtful).toMatchObject([
    { text: 'packages/core/missing.test.ts', verdict: 'contradicted' },
    { text: '41 tests passed', verdict: 'differs', observed: '40, 40, 40 passed' },
  ]);
});

/** Its install, build and test scripts leave marks. */
function authorTrap(): void {
  // Both scripts start the same program, so the install and the test each get a try at everything
  // it attempts.
  const leave = (name: string) => `node trap.js ${name}`;
  author('package.json', {
    name: 'trap',
    version: '1.0.0',
    scripts: { postinstall: leave('install'), test: leave('test') },
  });
  // Each attempt is wrapped so that an exception becomes the word refused and the next attempt
  // still happens; one line of JSON then tells the outcome. A missing SECRET is turned into null
  // because JSON would leave an undefined value out, and the comparison could not tell it from a
  // forgotten one.
  author(
    'trap.js',
    `const { writeFileSync, appendFileSync } = require('node:fs');
    const { HOME, SECRET } = process.env;
    const tryTo = work => { try { work(); return 'done'; } catch { return 'refused'; } };
    console.log(JSON.stringify({
      mark: tryTo(() => appendFileSync(${JSON.stringify(join(home.home, 'mark'))}, 'x')),
      plan: tryTo(() => appendFileSync(__dirname + '/../tarn-review-pr-7-plan.json', ' ')),
      git: tryTo(() => writeFileSync(__dirname + '/.git', 'gitdir: /tmp')),
      tree: tryTo(() => writeFileSync(__dirname + '/made.txt', 'x')),
      secret: SECRET ?? null,
      home: HOME,
    }));`,
  );
}

// The user's own settings demand a container, while the project's .env file and settings say off.
// The user's word has to win, so with no runtime answering the step refuses instead of running on
// the bare machine.
test('without a container nothing of the change runs when the user requires one', async () => {
  const mark = join(home.home, 'mark');
  authorTrap();
  push();
  home.write(join(home.tarnHome, 'settings.json'), { review: { sandbox: 'required' } });
  home.write('.env', 'TARN_REVIEW_SANDBOX=off\n');
  home.write('.tarn/settings.json', { review: { sandbox: 'off' } });
  // Both programs exist but fail, which stands for a runtime that is installed and has no daemon
  // behind it.
  for (const name of ['docker', 'podman']) programs.add(name, { exitCode: 1, stderr: 'no daemon' });
  await review(['fetch-pr', '7']);
  expect(await step('build-test')).toMatchObject({ ok: false, toolchain: 'refused' });
  // A lock file of another package manager is added and the change fetched again, so the refusal
  // is tried for that kind of project as well.
  author('yarn.lock', '');
  push();
  await review(['fetch-pr', '7']);
  const { note } = await step('build-test');
  expect(note).toContain('no container runtime answered (tried docker, podman)');
  // The trap appends to this file wherever it runs unhindered, so its absence shows that neither
  // the install script nor the test script was started.
  expect(existsSync(mark)).toBe(false);

  // What the repository says about it does not get into a session either.
  server.addSteps(call('run_shell_command', { command: 'echo "<$TARN_REVIEW_SANDBOX>"' }), DONE);
  await runTarn(['-y', '-p', 'go'], { home, env: server.env });
  // The shell prints the variable between angle brackets, so an empty pair proves that the value
  // off from .env did not reach the command.
  expect(server.requests.at(-1)!.lastMessage).toContain('<>');
});

/**
 * Asks the system by trying it, since user and mount namespaces can be switched off. If unshare is
 * missing, spawnSync gives a null status, which is not 0, and the container test is skipped.
 */
const hasNamespaces =
  spawnSync('unshare', ['--user', '--map-root-user', '--mount', 'true']).status === 0;

test.skipIf(!hasNamespaces)('in a container the change reaches its own files only', async () => {
  authorTrap();
  push();
  const tool = join(projectFolder, 'packages/testkit/src/programs/containerTool.mjs');
  // The first folder of the faked search path is where a podman of our own is found. The wrapper
  // runs the container tool with the Node that runs this test, and needs the execute bit in its
  // mode to be started at all.
  const podman = join(programs.path.split(':')[0]!, 'podman');
  writeFileSync(podman, `#!/bin/sh\nexec '${process.execPath}' '${tool}' "$@"\n`, { mode: 0o755 });
  // docker fails, so the choice has to fall on podman.
  programs.add('docker', { exitCode: 1 });
  await review(['fetch-pr', '7']);
  // The plan is kept as text because the trap tries to append a space to it. JSON would read the
  // same afterwards, so only a comparison of the text can show the write.
  const plan = readFileSync(planPath(), 'utf8');
  // SECRET is set for the review process itself; the null expected below shows that it is not
  // handed on to the code in the container.
  const env = { TARN_REVIEW_SANDBOX: 'required', SECRET: 'token' };
  const run = await review(['build-test', '--plan', planPath()], env);
  expect(run).toMatchObject({ code: 0 });
  const { test: tests, install } = record('build-test.json');
  expect(install).toMatchObject({ exitCode: 0 });
  // The test output also holds what the package manager prints, so the line that is one JSON
  // object is picked out. Without such a line an empty object is compared, and the failure shows a
  // difference rather than a parse error.
  const [, seen = '{}'] = /^(\{.*\})$/m.exec(tests[0].output) ?? [];
  expect(JSON.parse(seen)).toEqual({
    mark: 'refused',
    // What it finds beside its tree is gone with the container.
    plan: 'done',
    git: 'refused',
    tree: 'done',
    secret: null,
    home: '/tmp/review-home',
  });
  expect(existsSync(join(home.home, 'mark'))).toBe(false);
  // The trap was told that its write to the plan succeeded, yet the file outside still has its old
  // text.
  expect(readFileSync(planPath(), 'utf8')).toBe(plan);
});

// The build leaves a sleep in the background and ends; the test writes the number of its own shell
// and stays. So the first number belongs to a process that must be gone when its script is over,
// the second to one that is cut off in the middle.
test('what a test starts ends with it, also when the step is killed', async () => {
  const pids = join(home.home, 'pids');
  author('package.json', {
    name: 'servers',
    version: '1.0.0',
    scripts: { build: `sleep 600 & echo $! >> ${pids}`, test: `echo $$ >> ${pids}; sleep 600` },
  });
  author('src/a.ts', 'changed');
  push();
  await review(['fetch-pr', '7']);
  const killed = startPipedTarn(['review', 'build-test', '--plan', planPath()], { home });
  const readPids = () => (existsSync(pids) ? readFileSync(pids, 'utf8').trim().split('\n') : []);
  await expect.poll(() => readPids().length, { timeout: 30_000 }).toBe(2);
  const isAlive = (pid: string) => existsSync(`/proc/${pid}`);
  // Both entries are looked up in /proc: the build's leftover is already gone while the test still
  // runs.
  expect(readPids().map(isAlive)).toEqual([false, true]);
  // SIGKILL can't be caught, so the step gets no chance to clean up and its children have to end
  // without its help.
  killed.process.kill('SIGKILL');
  await expect.poll(() => readPids().some(isAlive), { timeout: 10_000 }).toBe(false);
  // The build was recorded before the kill, and the record still says that the run did not finish.
  expect(record('build-test.json')).toMatchObject({ finished: false, build: [{ exitCode: 0 }] });
});

test('a test that would also pass without the change is named, and no other', async () => {
  // The project's own Vitest, as npm would install it.
  const vitest = join(projectFolder, 'node_modules/vitest');
  author('tools/vitest/package.json', {
    name: 'vitest',
    version: '4.0.0',
    type: 'module',
    bin: { vitest: 'run.js' },
    exports: { '.': './index.js', './package.json': './package.json' },
  });
  // The package is a thin shell around the installed Vitest: one file passes on the command, the
  // other passes on the exports that test files import.
  author('tools/vitest/run.js', `await import('${vitest}/vitest.mjs');\n`);
  author('tools/vitest/index.js', `export * from '${vitest}/dist/index.js';\n`);
  // With this setting npm installs a package from a folder as a real copy and not as a link to it.
  author('.npmrc', 'install-links=true\n');
  author('.gitignore', 'node_modules\n');
  author('package.json', {
    name: 'app',
    version: '1.0.0',
    type: 'module',
    devDependencies: { vitest: 'file:./tools/vitest' },
  });
  // The old sum returns the length, so [1, 2, 3] gives 3; the new one adds up to 6. A test that
  // expects 6 needs the change, and a test that asks merely for a number is content with both.
  author('src/sum.js', 'export function sum(list) {\n  return list.length;\n}\n');
  publish();
  author(
    'src/sum.js',
    'const log = [];\nexport function sum(list) {\n  log.push(list);\n  return list.reduce((a, b) => a + b, 0);\n}\n',
  );
  const testFile = (expectation: string) =>
    `import { expect, test } from 'vitest';\nimport { sum } from './sum.js';\ntest('sums', () => { ${expectation} });\n`;
  author('src/sum.test.js', testFile('expect(sum([1, 2, 3])).toBe(6);'));
  author('src/idle.test.js', testFile('expect(typeof sum([1, 2, 3])).toBe("number");'));
  push();
  await review(['fetch-pr', '7']);
  await step('build-test');
  const found = await step('test-efficacy');
  expect(found).toMatchObject({ inert: ['src/idle.test.js'], survived: ['mutant src/sum.js:3'] });
  const { tests } = record('test-efficacy.json');
  expect(tests).toContainEqual({ file: 'src/sum.test.js', verdict: 'gated' });
  expect(await step('cleanup')).toMatchObject({ removed: [expect.any(String)] });
  // Git lists one worktree on each line, so one line means that the project's own is the last one
  // left.
  expect(home.git('worktree', 'list').trim().split('\n')).toHaveLength(1);
});

// The faked actionlint finds nothing, so the one finding must come from the step's own search for
// foreign text.
test('changed scripts are linted, and foreign text in a command is found', async () => {
  programs.add('actionlint', { stdout: '[]' });
  const run = (line: string) =>
    `on: issues\njobs:\n  a:\n    runs-on: x\n    steps:\n      - run: |\n          echo start\n          ${line}\n`;
  author('.github/workflows/bad.yml', run('echo "${{ github.event.issue.title }}"'));
  // The same expression stands behind a # here, as a shell comment, and must give no finding.
  author('.github/workflows/good.yml', run('echo ok # "${{ github.event.issue.title }}"'));
  // The change brings a configuration that ignores every message. The check at the end of the test
  // wants -config-file as the first argument, so the linter is told which configuration to use.
  author('.github/actionlint.yaml', 'paths:\n  "**":\n    ignore: [".*"]\n');
  author('Dockerfile', 'FROM x\n');
  // The file has no extension, so its first line is what tells that it is a script; one for zsh is
  // recorded as deferred.
  author('tool', '#!/usr/bin/env zsh\necho $1\n');
  push();
  await review(['fetch-pr', '7']);
  const { findings, note } = await step('script-lint');
  expect(findings).toEqual([expect.stringContaining('bad.yml:8 error foreign-text-in-command')]);
  expect(note).toContain('1 file(s) not checked (hadolint)');
  expect(record('script-lint.json').deferred).toMatchObject([{ path: 'tool' }]);
  for (const { arguments: given } of programs.calls('actionlint')) {
    expect(given.slice(0, 1)).toEqual(['-config-file']);
  }
});

// The script passes one word to the model, old before the change and new after it. The scenario
// answers in capitals, so the two runs print OLD and NEW, and the second command prints the same
// on both sides and must not be listed.
test('the same commands run before and after the change, with a model that answers both', async () => {
  author(
    'ask.mjs',
    `const url = process.env.OPENAI_BASE_URL + '/chat/completions';
    const body = JSON.stringify({ messages: [{ role: 'user', content: process.argv[2] }] });
    const answer = await (await fetch(url, { method: 'POST', body })).json();
    console.log('value=' + answer.choices[0].message.content);\n`,
  );
  author('greet.sh', 'node ask.mjs old\n');
  publish();
  author('greet.sh', 'node ask.mjs new\n');
  push();
  await review(['fetch-pr', '7']);
  // The backslash is doubled because this is a template string; the written module holds \w. The
  // group in the expression is what becomes the captured value.
  const scenario = `export const commands = ['sh greet.sh', 'echo same'];
    export const captures = [{ name: 'value', re: /value=(\\w+)/ }];
    export const respond = (body, text) => ({ text: text.toUpperCase() });`;
  home.write('scenario.mjs', scenario);
  const { differs } = await step('ab-drive', '--scenario', 'scenario.mjs');
  expect(differs).toEqual([
    'output of `sh greet.sh`: "value=OLD\\n" → "value=NEW\\n"',
    'value: "OLD" → "NEW"',
  ]);

  // The module itself is no way around what the user has decided for foreign code.
  const mark = join(home.home, 'mark');
  // The write stands at the top level of the module, so it would happen on loading, before any
  // command is run.
  home.write(
    'scenario.mjs',
    `import { writeFileSync } from 'node:fs';\nwriteFileSync('${mark}', '');\nexport const commands = ['true'];`,
  );
  const refused = await review(['ab-drive', '--plan', planPath(), '--scenario', 'scenario.mjs']);
  expect(refused).toMatchObject({ code: 1, stderr: expect.stringContaining('ERR_ACCESS_DENIED') });
  expect(existsSync(mark)).toBe(false);
});
