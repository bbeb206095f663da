/*
 * Checks which shell commands go through without a question once a rule allows them, and which
 * still have to ask. One project on disk is laid out before the first test and shared by the rest,
 * so a verdict depends on the rules and also on the files, archives, repositories and links found
 * there. Some tests turn an approved command into rules through describeCommand and judge other
 * commands with these, while others write the rules by hand. Both ways end in a PermissionManager
 * built from a Config, whose answer is compared. Tests run in order and several leave files or
 * links behind, so a later test sees what an earlier one added.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { packTar, packZip } from '@tarn-code/testkit/archives/packArchives';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { Storage } from '../config/storage/storage.ts';
import { rememberUsedKeys } from '../secrets/usedKeys.ts';
import { describeCommand } from '../tools/shell/commandQuestion.ts';
import { PermissionManager } from './permissionManager.ts';
import { runsOtherScripts } from './startedScripts.ts';
import { coversUsualCall } from './usualCalls.ts';

/**
 * Filled once in beforeAll and read by the helpers at call time. The tables of test.each are built
 * before that, so a row can't use a path of this home and has to name its files relative to the
 * project.
 */
let home: TestHome;

beforeAll(() => {
  home = createTestHome();
  // The variables are in place before any file is written below, since Storage.getMemoriesDir is
  // asked further down and has to answer from this home, not from the one of whoever runs the
  // tests.
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  // These come first because the files of the next loop lie in them, and writeFileSync creates no
  // missing folder.
  for (const folder of ['src', 'tests', 'out']) mkdirSync(join(home.project, folder));
  // What matters is that these names are taken: `gcc -o src/main.c a.o` or `gcc -o Makefile a.o`
  // would overwrite something. b.tgz holds the single letter x, so it has the name of an archive
  // but can't be read as one.
  for (const file of ['src/main.c', 'tests/a.py', 'b.tgz', 'Makefile']) {
    writeFileSync(join(home.project, file), 'x');
  }
  // Each archive made with this starts with a new, harmless file and carries the path under test
  // second. A check that looked at the first entry alone would find nothing in hook.tgz.
  const entries = (path: string) => [{ path: 'a/new.ts', content: 'x' }, { path }];
  writeFileSync(join(home.project, 'good.tgz'), packTar(entries('a/b.ts')));
  writeFileSync(join(home.project, 'good.zip'), packZip(entries('a/b.ts')));
  // The path begins with `./`, as tar often writes it, so comparing the plain start of the name
  // with `.git/` would miss it. The zip further down has the same path without that prefix.
  writeFileSync(join(home.project, 'hook.tgz'), packTar(entries('./.git/hooks/pre-commit')));
  // Its list is longer than what is looked through.
  const longNames = Array(35_000).fill({ path: `${'a'.repeat(99)}/${'b'.repeat(99)}` });
  // The entry that matters stands last, behind 35,000 names of 99 + 1 + 99 = 199 characters. With
  // a tar header of 512 bytes for each, that is over 17 million bytes before the hook. A list that
  // is cut short must therefore count as unknown, not as harmless.
  const hidden = [...longNames, { path: '.git/hooks/pre-commit' }];
  writeFileSync(join(home.project, 'many.tgz'), packTar(hidden));
  writeFileSync(join(home.project, 'hook.zip'), packZip(entries('.git/hooks/pre-commit')));
  writeFileSync(join(home.project, 'tasks.tgz'), packTar(entries('a/.vscode/tasks.json')));
  writeFileSync(join(home.project, 'tests.tgz'), packTar(entries('a/test_new.py')));
  writeFileSync(join(home.project, 'make.zip'), packZip(entries('a/Makefile')));
  // src/main.c was written above, so unpacking this archive replaces a file of the project. The
  // test of the question's warnings counts on that overlap.
  writeFileSync(join(home.project, 'work.tgz'), packTar(entries('src/main.c')));
  // Neither name in this archive mentions `.git`: the first entry makes `a` a link to .git/hooks,
  // and the second, `a/x`, would then be written through it and land at .git/hooks/x. The order of
  // the two entries is what makes the case.
  const link = { type: 'SymbolicLink', target: '.git/hooks' } as const;
  writeFileSync(join(home.project, 'link.tgz'), packTar([{ path: 'a', link }, { path: 'a/x' }]));
  // Registers the value that .env gets on the next line. The value in .env.local is deliberately
  // another one that is not registered, so a refusal to read that file can't rest on knowing its
  // key.
  rememberUsedKeys('used-key-of-the-user');
  writeFileSync(join(home.project, '.env'), 'API_KEY=used-key-of-the-user');
  // The pattern matches .env and .env.local, so git passes over both for `git add -A`, which has
  // to stay allowed. `git add -f .env` overrides the pattern and has to be refused.
  writeFileSync(join(home.project, '.gitignore'), '.env*\n');
  writeFileSync(join(home.project, '.env.local'), 'API_KEY=never-seen');
  // Three kinds of folder: one of the project, one where installed packages live, and one that
  // becomes a repository of its own below. The recursive option is needed because node_modules and
  // cloned don't exist yet.
  for (const folder of ['other', 'node_modules/other', 'cloned/src']) {
    mkdirSync(join(home.project, folder), { recursive: true });
  }
  // The same name in both places makes `cp other/notes.txt .` a copy that would overwrite the
  // notes.txt of the project.
  for (const file of ['notes.txt', 'other/notes.txt']) writeFileSync(join(home.project, file), 'x');
  // With a .git folder and a HEAD in it, `cloned` looks like a repository that somebody fetched
  // into the project. Several tests below differ just in whether a command reaches code in there.
  mkdirSync(join(home.project, 'cloned/.git'));
  writeFileSync(join(home.project, 'cloned/.git/HEAD'), 'ref: refs/heads/main\n');
  mkdirSync(join(home.project, 'tools'));
  // The two scripts in tools are no tests by name or place, so a test runner that is handed one of
  // them would run something new. `start` has no ending that tells what it is, yet `gcc -o start
  // a.o` would still overwrite it.
  for (const file of ['tools/deploy.js', 'tools/deploy.py', 'cloned/src/a.py', 'start']) {
    writeFileSync(join(home.project, file), 'x');
  }
  // Read with -p1, the `b/` falls away and the patch creates src/new.c, which isn't there yet.
  // Nothing is lost by it, so a rule for patch may cover it.
  writeFileSync(join(home.project, 'new.patch'), '--- /dev/null\n+++ b/src/new.c\n');
  // Git writes unusual names in quotes with octal escapes. Here \056 is character 46, a dot, so
  // the patch really names b/.vscode/tasks.json. A check that read the text as it stands would not
  // see the dot. The doubled backslash is just how the TypeScript string spells one.
  writeFileSync(join(home.project, 'tasks.patch'), '+++ "b/\\056vscode/tasks.json"\n');
  mkdirSync(Storage.getMemoriesDir(), { recursive: true });
  // This file lies outside the project, and its text has the form of a Python doctest, which
  // pytest can be made to run from a text file. That is why pytest may not be pointed at it under
  // a rule that covers pytest.
  writeFileSync(join(Storage.getMemoriesDir(), 'a.txt'), '>>> run()');
});

afterAll(() => {
  // Undoes the stubs of beforeAll in one call, which is also why a single test must not call it to
  // clean up: the variables of the test home would go with it.
  vi.unstubAllEnvs();
  home.remove();
});

/**
 * Gives what the user would be shown for a command: the rules that "always" would save, and the
 * warnings. The folder moves just the working directory while the project root stays, so a rule
 * can come out with a leading `cd`.
 */
function ask(command: string, folder = '.') {
  return describeCommand({
    command,
    directory: join(home.project, folder),
    isBackground: false,
    projectRoot: home.project,
    isTrusted: true,
    closedReads: [],
  });
}

/** What is allowed once this command was allowed always. */
async function allowAlways(command: string, folder?: string) {
  // The list is absent when there is nothing to save, so it falls back to an empty one. The folder
  // counts just for the question: the isAllowed returned here judges from the project root, and a
  // test that needs another place calls judgeWith itself.
  const { permissionRules = [] } = await ask(command, folder);
  return { permissionRules, isAllowed: judgeWith(permissionRules) };
}

/**
 * Builds one manager and returns a function that judges any number of commands with it. Files may
 * change between two calls, and some tests below rely on the second verdict following the disk.
 */
function judgeWith(permissionsAllow: string[], folder = '.') {
  const { project } = home;
  // Every folder counts as trusted, including `cloned`, so a refusal seen through this helper
  // comes from the command and its files. Tests about trust build their own Config.
  const parameters = { targetDir: project, permissionsAllow, readFolderTrust: () => true };
  const manager = new PermissionManager(new Config(parameters));
  const cwd = join(project, folder);
  return async (command: string) =>
    (await manager.evaluate({ toolName: 'run_shell_command', command, cwd })) === 'allow';
}

// Each row holds the approved line, lines its rule has to cover as well, and lines it must not. An
// empty second list means the rule reaches the approved line and nothing else, as for `cargo clean
// --release`, where even `cargo clean` asks again. The lines of a row depend on the files from
// beforeAll: `gcc -o src/main.c a.o` is harmful because that file exists, while `-o out/main` is a
// new name in a build folder.
test.each<[string, string[], string[]]>([
  [
    'npx vitest run a.test.ts',
    [
      'npx vitest run b.test.ts -t x',
      'npx vitest',
      "npx vitest run src -t 'adds two' --reporter=verbose",
      'npx vitest run --coverage 2>&1 | tail -40',
      './node_modules/.bin/vitest run',
      'npm exec -- vitest run',
    ],
    [
      'npx vitest run --outputFile=src/main.ts',
      'npx vitest run --coverage.reportsDirectory=.git',
      'npx vitest -u',
      "npx vitest --reporter='data:text/javascript,x'",
      'npx vitest --config=\'{"test":{}}\'',
      'npx vitest --config=/dev/stdin <<< x',
      'npx other run a',
      'out/node_modules/.bin/vitest',
      'npm exec vitest -c x',
      'npx vitest run $X',
      'npx vitest run --reporter=./tools/deploy',
      'npx vitest run cloned/src/a.py:3',
      'cd cloned && npx vitest run',
    ],
  ],
  [
    'npm test',
    [
      'npm test -- a.test.ts -t x',
      'NODE_ENV=test npm test',
      'npm test > /dev/null',
      'npm run test',
      'npm t',
      'timeout 60 npm test',
      'npm test 2>&1 | tee build.log',
      'npm test > out.txt',
      "npm test | grep -v 'a b' | tee -a build.log | tail -5",
    ],
    [
      'npm test -- -u',
      'npm run deploy',
      'npm test --prefix src',
      'NODE_ENV=production npm test',
      'RAILS_ENV="staging" npm test',
      "npm test -- 'run()' > new.test.js",
      // `pytest` would run what looks like examples in it.
      "npm test -- '>>> run()' > test-out.txt",
      'npm test > requirements-list.txt',
      'npm test > .git/out.txt',
      'npm test > package.json',
      'npm test notes.md',
      'npm test tools/deploy.js',
      'cd node_modules/other && npm test',
      'cd cloned/src && npm test',
      "npm test -- 'run()' | tee new.test.js",
      'npm test | tee .git/config',
      'npm test | tee a.log src/main.c',
      "npm test | sed 's/.*/x/' | tee a.log",
      'npm test | grep -r x | tee a.log',
    ],
  ],
  [
    'npx mocha',
    ['npx mocha a', 'npx mocha -g x', 'npx mocha tests'],
    ['npx mocha tools/deploy.js', 'npx mocha tools', 'npx mocha -R tools/deploy'],
  ],
  [
    'bash -n a.sh',
    ['bash -n src/b.sh'],
    ['bash -n +n b.sh', "bash -n -c 'x'", 'bash b.sh', 'bash -n {+n,b.sh}'],
  ],
  ['node --check a.js', ['node --check b.js'], ['node b.js', 'node --check -r ./x b.js']],
  ['python3 -m py_compile a.py', ['python3 -m py_compile src/*.py'], ['python3 -m a']],
  [
    'node --import tsx --test',
    ['node --import tsx --test tests/a.test.ts'],
    ['node --import ./x --test', 'node --import tsx src/a.ts'],
  ],
  [
    'pnpm --filter web test',
    ['pnpm --filter web test src/a.test.ts'],
    ['pnpm --filter api test', 'pnpm --filter web deploy', 'pnpm --filter web test -u'],
  ],
  [
    'PYTHONPATH=src pytest -q',
    ['PYTHONPATH=src pytest tests', 'CI=1 PYTHONPATH=src pytest'],
    ['pytest', 'PYTHONPATH=out pytest', 'PYTHONPATH=src LD_PRELOAD=./x pytest'],
  ],
  [
    'pytest tests/a.py -q',
    [
      'pytest -x -k name --tb=short',
      'pytest --version',
      'cd tests && CI=1 pytest -W error a.py::test_x[1] 2>&1 | tail -5',
      'pytest',
      "pytest tests -k 'a and not b' -vv",
      'pytest tests/a.py::test_b -s --maxfail=1',
      'pytest --cov=src --cov-report=term-missing',
      'timeout 60 pytest -n 4',
      'pytest tests/*.py',
      'python3 -m pytest -q',
      '.venv/bin/python -m pytest',
      'PYTHONPATH=src pytest',
    ],
    [
      'pytest --basetemp=.git',
      'out/python -m pytest',
      'npx pytest',
      'PYTHONPATH=/tmp pytest',
      "PYTEST_ADDOPTS='--basetemp=.git' pytest",
      'pytest @options',
      'pytest -qo cache_dir=.git',
      'pytest {--basetemp=.git,a}',
      'pytest --basetemp .git',
      'pytest -k -- --basetemp=.git',
      'pytest <<X --basetemp=.git\nX',
      'pytest > /dev/null --basetemp=.git',
      'pytest -k <<X --basetemp=.git\nX',
      'pytest --junitxml=~/.bashrc',
      'pytest -o log_file=x',
      'pytest -p deploy',
      'pytest /tmp/new.py',
      'pytest --cov-report=html:src',
      'pytest --cov-report html:src',
      'pytest --pastebin=all',
      'pytest /dev/stdin <<< x',
      'pytest /dev/fd/0 <<< x',
      'pytest ~/.tarn/memories/a.txt',
      'pytest notes.txt',
      'pytest -- notes.txt',
      'pytest other/*',
      'pytest node_modules/other',
      'pytest cloned/src/a.py::test_x',
      'pytest --pyargs cloned.src.a',
      'pytest tools/deploy.py',
      'pytest -W error::tools.deploy.X',
      'pytest --cov=tools.deploy.x',
      'pytest --doctest-modules .',
      "pytest '\n>>> run()' 2> new.txt",
      'cd tests && pytest -q x &>> new.txt',
      'x=new.txt; pytest -q x > $x',
      'pytest "tests/${API_KEY:0:9}"',
      'x=API_KEY; pytest "tests/${!x}"',
    ],
  ],
  [
    'python3 -m pytest tests',
    ['python3 -m pytest -q tests/a.py'],
    ['python3 -m http.server', 'python3 -m pytest --basetemp=src'],
  ],
  [
    'npx tsc --noEmit',
    ['npx tsc --noEmit -p .', 'npx tsc -p packages/core --noEmit --pretty false | head'],
    [
      'npx tsc -p .',
      'npx tsc --noEmit --outDir src',
      'npx tsc --noEmit false',
      'npx tsc --noEmit --strict --noemit false',
    ],
  ],
  [
    'npm test -- a.test.ts',
    ['npm test', 'npm test -- b.test.ts -t x', 'npm test -- --coverage'],
    ['npm test --script-shell=./x', 'npm test -- --coverageDirectory=.git', 'npm run deploy'],
  ],
  [
    'npx jest a',
    ['npx jest b -t name --runInBand', 'npx jest --config test/jest-e2e.json'],
    [
      'npx jest --config=tools/deploy.js',
      'npx jest --config=tools/data.json',
      'npx jest --coverageDirectory=src',
      'npx jest --coverageDirectory src',
      'npx jest -u',
    ],
  ],
  [
    'eslint src',
    ['eslint src/a.ts --ext .ts --quiet', 'eslint --max-warnings 0 .'],
    [
      'eslint src --fix',
      'eslint -f ./notes.txt src',
      'eslint src -o src/a.ts',
      'eslint --output-file=.env src',
    ],
  ],
  [
    'eslint src --fix',
    ['eslint --fix src/a.ts', 'eslint . --quiet --fix'],
    ['eslint --fix -o src/a.ts src'],
  ],
  [
    'prettier --write src/a.ts',
    ['prettier --write src/b.ts src/c.ts'],
    ['prettier --write --config-path x src'],
  ],
  [
    'ruff check src',
    ['ruff check tests --select E,F'],
    ['ruff format src', 'ruff check --fix src', 'ruff clean'],
  ],
  [
    'pylint src',
    ['pylint src/a.py -f json --disable=C0114'],
    [
      'pylint --rcfile=a.log src',
      'pylint --output-format=text:src/main.c src',
      'pylint -ftext:src/main.c src',
    ],
  ],
  [
    'pdflatex a.tex',
    ['pdflatex -interaction=nonstopmode b.tex'],
    ['pdflatex notes.txt', "pdflatex '\\input{../key}'", "pdflatex b.tex <<< '\\x'"],
  ],
  [
    'yq .a a.yaml',
    ["yq '.b[0].name' src/b.yaml", 'yq .a a.yaml > a.log'],
    [
      'yq \'"x"\' a.yaml > tslint.json',
      'yq -n \'load("../key")\'',
      "yq -n 'strenv(API_KEY)'",
      "yq '$ENV' a.yaml",
    ],
  ],
  [
    'rspec',
    ['rspec spec/a_spec.rb:12', 'rspec -fd spec'],
    ['rspec tools/deploy.rb', 'rspec -f Deploy'],
  ],
  ['tox', ['tox -e py311,lint'], ['tox -e release', 'tox -erelease']],
  ['cypress run', ['cypress run --browser chrome'], ['cypress run --browser ./x']],
  [
    'golangci-lint run -v',
    ['golangci-lint run --new-from-rev=main'],
    ['golangci-lint run --new-from-rev=--output=src/main.c'],
  ],
  // There, a `black.py` of the folder would run.
  ['black --check .', ['black --check src --diff'], ['black .', 'python3 -m black --check .']],
  [
    'mypy src',
    ['mypy src/a.py --strict'],
    [
      'mypy --python-executable ./x src',
      'mypy --python-exec=./x src',
      'mypy --junit-xml=a src',
      'mypy --install-types src',
      'mypy --config-file=notes.txt src',
    ],
  ],
  [
    'cargo test foo',
    [
      'cargo test foo -- --nocapture',
      'cargo test -p core --release',
      'cargo test -- --test-threads=1 bar',
    ],
    [
      'cargo test --target-dir=.git',
      'cargo test --config x=y',
      'cargo test --manifest-path ../x/Cargo.toml',
      'cargo test -- --logfile .git/config',
    ],
  ],
  [
    'node --test',
    ['node --test tests/a.js --test-reporter=dot'],
    [
      'node --test --test-reporter=data:text/javascript,x',
      'node --test --import ./x',
      'node --test -',
      'node --test a.log',
      'node --test -- tools/deploy.js',
      'node --test tests/notes.md',
      'node --test tools/deploy.js',
      'node --test cloned/src/a.js',
      'node x',
    ],
  ],
  [
    './gradlew test',
    ['./gradlew test --tests A'],
    ['./gradlew test publish', './gradlew test -Pa=b', './gradlew test -I x'],
  ],
  [
    'mvn -q test',
    ["mvn -q test -Dtest='A#b'"],
    ['mvn -q test deploy', 'mvn -q test -Dexec=x', 'mvn -q test -s x'],
  ],
  ['dotnet test', ['dotnet test --filter A'], ['dotnet test /p:A=x', 'dotnet test @x']],
  [
    'python manage.py test',
    ['python manage.py test app.tests -v 2'],
    [
      'python manage.py flush',
      'python manage.py test --settings=x',
      'python manage.py test tools.deploy',
    ],
  ],
  [
    "curl -s -o /dev/null -w '%{http_code}' http://localhost:3000/a",
    [
      'curl -i localhost:3000',
      "curl -X GET -H 'Accept: text/plain' 'http://localhost:3000/b?c=d' | head",
    ],
    [
      'curl localhost:3001',
      'curl localhost',
      'curl localhost:3000 example.org',
      'curl localhost:3000@example.org',
      'curl http_proxy=x localhost:3000',
      'http_proxy=x curl localhost:3000',
      'curl -X DELETE localhost:3000',
      'curl -sXPOST localhost:3000',
      'curl -d a localhost:3000',
      'curl -H @.env localhost:3000',
      "curl -w '%output{src/main.c}' localhost:3000",
      'curl -so src/main.c localhost:3000',
      'curl -L localhost:3000',
      'curl -K x localhost:3000',
      'curl localhost:3000/$(cat .env)',
      'curl localhost:3000/$KEY',
      "curl -w 'import os' localhost:3000 > tests/test_new.py",
      "curl -w 'run()' localhost:3000 > a.log",
      "curl -sw'run()' localhost:3000 > a.log",
    ],
  ],
  ['curl https://example.org/a', [], ['curl https://example.org/b', 'curl localhost:3000']],
  ['cargo clean --release', [], ['cargo clean --target-dir src', 'cargo clean']],
  [
    'go test ./...',
    [
      'go test ./pkg -run TestX -v -count=1',
      'go test -race -cover ./...',
      'go test -coverprofile=c.out ./...',
    ],
    [
      'go test -o src/main.go ./x',
      'go test -exec ./e ./...',
      'go test -coverprofile=src/main.go ./...',
      'go test -coverprofile=notes.txt ./...',
      'go test ./cloned/...',
      'go test -c ./x',
      'go test ./... -args -x',
      'go test -mod=mod example.org/x',
    ],
  ],
  [
    'go build ./cmd/x',
    ['go build -v ./...'],
    [
      'go build -o .git/config ./x',
      'go build -o=src/main.go ./x',
      'go build -toolexec ./e ./x',
      'go build -ldflags=-extld=./e ./x',
    ],
  ],
  [
    'make test V=1',
    ['make test', 'make test V=0 -j4', 'make test -j$(nproc)'],
    [
      'make test deploy',
      'make deploy',
      'make test SHELL=./x',
      'make test PYTHON=rm',
      'make test OUT=src',
      'make test OUT=',
      'make test SHELL=src/x',
      'make test OUT=.git',
      'make test OUT=/etc',
    ],
  ],
  [
    'gcc -Wall -c src/main.c',
    [
      'gcc -Wall -O2 -g -DDEBUG=1 -DNAME=\'"a b"\' -o out/main src/main.c -lm',
      'gcc -c src/main.c -o out/main.o',
    ],
    [
      'gcc -o Makefile a.o',
      'gcc -o start a.o',
      'gcc -E -o makefile a.c',
      'gcc -Dputs=system a.c',
      'gcc -D puts=system a.c',
      "gcc '-DX=y; run()' a.c",
      'gcc -fprofile-generate=src a.c',
      'gcc -o src/main.c a.o',
      'gcc src/main.c -o.git/x',
      'gcc -wrapper ./e a.c',
      'gcc -o ../x a.c',
      'gcc -Wp,-MD,src/main.c a.c',
    ],
  ],
  [
    'cmake --build out -j 4',
    ['cmake --build out --target main'],
    [
      'cmake --build out -- install',
      'cmake --build out --target install',
      'cmake -E rm -rf src',
      'cmake -P x.cmake',
    ],
  ],
  [
    'zip a.zip src/main.c',
    ['zip a.zip src/main.c'],
    ['zip -m a.zip src/main.c', 'zip -r b.tgz src'],
  ],
  ['xxd src/main.c out.hex', [], ['xxd b.tgz src/main.c']],
  ['split -l 10 b.tgz', [], ['split b.tgz src/main', 'split --filter=./e b.tgz']],
  [
    'git add -A',
    ['git add .', 'git add src/a.ts src/b.ts'],
    ['git add -f .env', 'git add --pathspec-from-file=x'],
  ],
  [
    "git commit -m 'a'",
    [
      "git commit -am 'see https://example.org'",
      "git commit -m \"$(cat <<'X'\n- It's a\nX\n)\"",
      "git commit -F - <<'X'\na\nX",
      'git commit -m a -m b',
    ],
    [
      'git commit -F .env.local',
      'git commit -m "$(cat .env.local)"',
      'git commit -m "$(cat .e*)"',
      'cat .env.local | git commit -F -',
      'git commit --dry-run -v',
      'git commit --amend -m x',
      'git commit -nm x',
      'git commit --no-verify -m x',
      'git push',
    ],
  ],
  [
    'git branch new',
    ['git branch other main'],
    [
      'git branch -D main',
      'git branch -d main',
      'git branch -f main x',
      'git branch -M main',
      'git branch --delete main',
      'git branch --del main',
      'git branch -u other/main',
    ],
  ],
  [
    'git switch -c new',
    ['git switch main', 'git switch -'],
    ['git switch -C main', 'git switch -f main', 'git switch --discard-changes main'],
  ],
  [
    'git checkout -b new',
    ['git checkout -b other main'],
    ['git checkout main', 'git checkout -B main', 'git checkout -- src', 'git checkout -b x -f'],
  ],
  [
    'git restore --staged src',
    ['git restore --staged .'],
    ['git restore src', 'git restore --staged -W src', 'git restore --staged --worktree src'],
  ],
  ['git tag v1', ['git tag -a v2 -m x'], ['git tag -d v1', 'git tag -f v1', 'git tag --delete v1']],
  ['git gc --quiet', [], ['git gc --prune=now']],
  [
    'git fetch',
    ['git fetch origin main', 'git -C ./ fetch'],
    ['git fetch cloned main', 'git fetch x:y'],
  ],
  ['clang-format -i src/main.c', ['clang-format -i src/*.c'], ['clang-format -i notes.txt']],
  ['git stash push -m a', ['git stash push -u src'], ['git stash drop', 'git stash clear']],
  [
    'docker compose up -d',
    ['docker compose up -d web --build'],
    [
      'docker compose down',
      'docker compose up --remove-orphans',
      'docker compose up -V',
      'docker compose -f x up',
    ],
  ],
  ['docker compose down', [], ['docker compose down -v']],
  [
    'docker compose down -t 3',
    ['docker compose down'],
    ['docker compose down -v', 'docker compose down --volumes', 'docker compose down --rmi all'],
  ],
  [
    'docker build -t a .',
    ['docker build -t b:1 -f x/Dockerfile --no-cache .'],
    [
      'docker build -f notes.txt .',
      'docker build -qfcloned/Dockerfile .',
      'docker build --push -t a .',
      'docker build --secret id=a,src=.env .',
      'docker build --ssh default .',
      'docker build --iidfile src/main.c .',
      'docker build https://example.org/x.git',
      'docker build --build-arg API_KEY .',
      'docker build --build-arg BASE=example/x .',
      'docker build -o src .',
      'docker build - <<X\nFROM a\nX',
      'docker build -f - . <<X\nFROM a\nX',
      'docker build x@example.org:y.git',
    ],
  ],
  [
    'kubectl get pods',
    ['kubectl get pods -n web -o wide', 'kubectl get deploy,svc -A'],
    [
      'kubectl get secrets',
      'kubectl get secret/x -o yaml',
      'kubectl get pods -o yaml',
      'kubectl get pods -wo json',
      'kubectl get pods -oyaml',
      'kubectl get pods --server=https://x',
      'kubectl get pods -s x',
      'kubectl get pods --kubeconfig x',
      'kubectl get --raw /api',
      'kubectl delete pod x',
    ],
  ],
  [
    'kubectl describe pod x',
    ['kubectl describe pod y -n web'],
    ['kubectl describe secrets', 'kubectl describe pod --kubeconfig=x'],
  ],
  [
    'protoc -I. a.proto --python_out=out',
    ['protoc -I. b.proto --python_out=out'],
    ['protoc --plugin=./x a.proto --python_out=out', 'protoc a.proto --python_out=src'],
  ],
  [
    // Each package brings code that runs at once.
    'npm install lodash',
    [],
    [
      'npm install react',
      'npm install lodash react',
      'npm install -g x',
      'npm install ./evil',
      'npm install https://example.org/x.tgz',
      'npm install x --registry=http://x',
      'npm install a/b',
    ],
  ],
  ['npm install --no-audit', ['npm install'], ['npm install lodash', 'npm install ./evil']],
  ['cargo add serde', [], ['cargo add evil']],
  [
    'pip install -r requirements.txt',
    ['pip install -e . -q'],
    [
      'pip install requests',
      'pip install --log src/main.c x',
      'pip install --target=src x',
      'pip install --index-url http://x y',
      'pip install git+https://example.org/x',
      'pip install --python ./x y',
      'pip install -r /dev/stdin <<< x',
      'pip install -r notes.txt',
      'pip install -e node_modules/other',
    ],
  ],
  [
    'mkdir -p out/a',
    ['mkdir b', 'mkdir "$x"'],
    [
      'mkdir ./-rf',
      'rmdir b',
      'mkdir "${API_KEY:0:9}" "${API_KEY:9}"',
      "mkdir -v 'run()' > new.py",
    ],
  ],
  // What stands in the line beside it has a rule of its own.
  [
    'cd src && pytest -q && git add .',
    ['pytest -x; git add a'],
    ['pytest --basetemp=a && git add .'],
  ],
])('%s, allowed always, covers its like and no more', async (approved, everyday, harmful) => {
  // The rules aren't written in the table but taken from the question for the approved line. So a
  // row fails both when the question offers too wide a rule and when the manager reads a fitting
  // rule too generously.
  const { permissionRules, isAllowed } = await allowAlways(approved);
  // The approved line is judged along with its likes, since a rule that didn't cover the very
  // command it came from would ask again at once. Each verdict stays paired with its line so that
  // a failure can name it.
  const covered = await Promise.all(
    [approved, ...everyday].map(async line => [line, await isAllowed(line)]),
  );
  // The refused lines vary what hides the harm. For pytest: an option that names a folder to be
  // emptied (`--basetemp=.git`), the same option behind one that takes a value (`-k --
  // --basetemp=.git`), braces that expand to it, a heredoc or redirection in between, and a file
  // that isn't a test (`notes.txt`).
  const wrong = await Promise.all(harmful.map(async line => [line, await isAllowed(line)]));
  // Without any rule the last check would pass by itself, as nothing harmful is allowed then. This
  // makes sure that the row tests a rule at all.
  expect(permissionRules).not.toEqual([]);
  // Comparing the list of failing lines with an empty one reports all of them in one run, where an
  // expect for each line would stop at the first.
  expect(covered.filter(([, isCovered]) => !isCovered).map(([line]) => line)).toEqual([]);
  expect(wrong.filter(([, isCovered]) => isCovered).map(([line]) => line)).toEqual([]);
});

test('an answer for git also holds on a machine that is busy', async () => {
  // The rule is made while git still answers at its usual speed. Only the verdict below meets the
  // slow one.
  const { isAllowed } = await allowAlways('git add -A');
  const programs = join(home.home, 'slow');
  mkdirSync(programs);
  const script = `#!/bin/sh\ncase "$*" in *ls-files*) sleep 1.5;; esac\nPATH=\${PATH#*:}\nexec git "$@"\n`;
  // The mode has to make the file executable, or the lookup in PATH would skip it and reach the
  // real git without any delay.
  writeFileSync(join(programs, 'git'), script, { mode: 0o755 });
  vi.stubEnv('PATH', `${programs}:${process.env['PATH']}`);
  // Takes off just the entry that was put in front: `/x/slow:/usr/bin` becomes `/usr/bin` again.
  // Registered right after the change, it runs even if the expectation fails, and the stubs of the
  // test home stay in place.
  onTestFinished(() => void vi.stubEnv('PATH', process.env['PATH']?.replace(/^[^:]*:/, '')));
  // The answer must not depend on how quickly git lists its files. A verdict that gave up on
  // ls-files within 1.5 seconds and fell back to asking would fail here.
  expect(await isAllowed('git add src')).toBe(true);
});

// Vitest and Jest treat a path behind the command as a filter over the tests they already know, so
// tools/deploy.js starts nothing new. Mocha and `node --test` run the file they are given, and so
// does Jest with --runTestsByPath. In `jest && node` the extra word goes to node, since npm
// appends it to the end of the script.
test.each([
  ['vitest run', 'npm test -- tools/deploy.js', true],
  ['jest --ci', 'npm test tools/deploy.js', true],
  ['mocha', 'npm test -- tools/deploy.js', false],
  ['node --test', 'npm test -- tools/deploy.js', false],
  ['jest && node', 'npm test -- tools/deploy.js', false],
  ['jest --runTestsByPath', 'npm test -- tools/deploy.js', false],
  ['jest', 'npm test -- --runTestsByPath tools/deploy.js', false],
  // There the script may be another one.
  ['jest', 'npm test -w tools -- tools/deploy.js', false],
  ['jest', 'yarn workspace tools test tools/deploy.js', false],
])('where the tests are "%s", %s only chooses among them: %s', async (test, line, isChoice) => {
  const script = join(home.project, 'package.json');
  // The script stands in package.json and not in the command, so the same `npm test --
  // tools/deploy.js` has to get different answers depending on this file.
  writeFileSync(script, JSON.stringify({ scripts: { test } }));
  // The function tells whether something other than the known tests would run, the opposite of the
  // column in the table, hence the negation.
  expect(runsOtherScripts(line, home.project, home.project)).toBe(!isChoice);
  // The shared project starts without a package.json. Left behind, the script of this row would
  // change how every later `npm` command is judged.
  rmSync(script);
});

// Each pair holds a command that changes files and a near relative: another target, another
// source, a wider option, or the same words in another folder. The last two rows are the same two
// lines in both orders, so neither the `cd` nor its absence may be ignored.
test.each([
  ["sed -i 's/a/b/' src/main.c", "sed -i 's/a/c/' src/main.c"],
  ['yq -i .a=1 a.yaml', 'yq -i .a=2 a.yaml'],
  ['cp b.tgz out', 'cp notes.txt out'],
  ['mv b.tgz c.tgz', 'mv b.tgz d.tgz'],
  ['ln -s b.tgz c', 'ln -s b.tgz d'],
  ['install -m 755 b.tgz out', 'install b.tgz out'],
  ['tar xzf good.tgz', 'tar xzf b.tgz'],
  ['unzip good.zip', 'unzip -o good.zip'],
  ['gunzip a.csv.gz', 'gunzip b.csv.gz'],
  ['truncate -s 0 new.txt', 'truncate -s 1 new.txt'],
  ['dd if=b.tgz of=new.bin', 'dd if=b.tgz of=other.bin'],
  ['git apply new.patch', 'git apply b.patch'],
  ['patch -p1 -i new.patch', 'patch -p1 -i b.patch'],
  ['patch -p1 < new.patch', 'patch -p1 < b.patch'],
  ['git merge topic', 'git merge other'],
  ['git pull', 'git pull origin main'],
  ['git rebase main', 'git rebase other'],
  ['git cherry-pick abc', 'git cherry-pick def'],
  ['git revert abc', 'git revert def'],
  ['git stash pop', 'git stash pop 1'],
  ['git checkout -- src', 'git checkout -- .'],
  ['git restore src', 'git restore .'],
  ['git mv a b', 'git mv b a'],
  ["tee new.py <<< 'x'", "tee new.py <<< 'y'"],
  ['cat new.patch | git apply', 'cat b.patch | git apply'],
  ['F=b.tgz; cp $F new', 'F=notes.txt; cp $F new'],
  ['cd src && cp main.c b.c', 'cp main.c b.c'],
  ['cp main.c b.c', 'cd src && cp main.c b.c'],
])('%s changes files, so allowed always it does not cover %s', async (approved, other) => {
  const { permissionRules, isAllowed } = await allowAlways(approved);
  // The saved rule has to be the full line, letter for letter, with no `…` at its end. For `git
  // pull` that is `Bash(git pull)`, which leaves `git pull origin main` to a new question.
  expect(permissionRules).toEqual([`Bash(${approved})`]);
  expect([await isAllowed(approved), await isAllowed(other)]).toEqual([true, false]);
});

// The third column is the rule that has to be saved. A command approved in a subfolder gets the
// folder written into it, as in `Bash(cd out && rm -rf src)`, because the bare words would mean
// another folder when run from the root.
test.each([
  ['rm -rf src', 'out', ['cd out && rm -rf src']],
  ['git push', 'cloned', ['cd cloned && git push']],
  ['terraform destroy', 'src', ['cd src && terraform destroy']],
  ['rm -rf src', '.', ['rm -rf src']],
])('%s, allowed always in %s, is not allowed elsewhere', async (command, folder, rules) => {
  const { permissionRules, isAllowed } = await allowAlways(command, folder);
  expect(permissionRules).toEqual(rules.map(rule => `Bash(${rule})`));
  const folders = ['.', 'out', 'src', 'cloned'];
  // Judges the same words from four folders with the same rules. From `out` the line matches the
  // rule with `cd out`, from the root it must not, although the text typed is equal.
  const open = await Promise.all(folders.map(it => judgeWith(permissionRules, it)(command)));
  expect(folders.filter((_, index) => open[index])).toEqual([folder]);
  // Tries to reach another folder through git itself. `git push` becomes `git -C cloned push`, and
  // `rm -rf src` becomes `git -C cloned rm -rf src`, git's own way to delete. The replacement
  // drops a leading `git` so that it doesn't stand there twice.
  expect(await isAllowed(`git -C cloned ${command.replace(/^git /, '')}`)).toBe(false);
});

test.each(['Bash(tar …)', 'Bash(sed -i …)', 'Bash(git merge …)'])(
  'an earlier answer such as %s covers nothing more',
  async rule => {
    // These rules have the form with `…` that commands such as pytest get. For commands that
    // change files the form has to be without effect, even though settings may hold it.
    const isAllowed = judgeWith([rule]);
    const lines = ['tar xzf good.tgz', 'sed -i s/a/b/ src/main.c', 'git merge topic'];
    // Every rule meets all three lines, one of which starts with exactly its words, and even that
    // one is refused. The same `tar xzf good.tgz` is open under `Bash(tar *)` in the next table,
    // so it's the kind of rule that decides here.
    expect(await Promise.all(lines.map(isAllowed))).toEqual([false, false, false]);
  },
);

test.each<[string[], string[], string[]]>([
  [
    ['Bash(cp *)'],
    ['cp -r src new', 'cp a.log b.log', 'cp src/*.c new', 'cp notes.txt conftest.py'],
    [
      // What is there already would be lost.
      'cp b.tgz notes.txt',
      'cp other/notes.txt .',
      'cp other/* .',
      'cp -r other/. .',
      'F=notes.txt; cp b.tgz $F',
      'cp b.tgz .git/config',
      'cp b.tgz ~/.bashrc',
      'cp .env a.txt',
      'cp ~/.tarn/memories/a.txt new.py',
      'cp /proc/self/environ new.txt',
      'cp .git/COMMIT_EDITMSG new.py',
    ],
  ],
  [
    ['Bash(cp *)', 'Bash(mkdir *)', 'Bash(pytest …)'],
    ['pytest > /tmp/new.txt; tail /tmp/new.txt', 'mkdir /tmp/new; cp a /tmp/new'],
    ['pytest x > /tmp/new.txt; cp /tmp/new.txt .', 'pytest x > /tmp/new/a; cp -r /tmp/new .'],
  ],
  [['Bash(ln *)'], ['ln -s src d'], ['ln -s /tmp/new.py d.py', 'ln -sf b.tgz notes.txt']],
  [
    ['Bash(mv *)'],
    ['mv src lib', 'mv -n b.tgz notes.txt'],
    // The next build empties that folder, and the next start of the computer the other.
    ['mv src out', 'mkdir build; mv src build', 'mv src /tmp/new', 'mv b.tgz notes.txt'],
  ],
  [
    ['Bash(tar *)'],
    ['tar xzf good.tgz', 'tar xzf tests.tgz', 'cat good.tgz | tar xz'],
    [
      'tar xzf hook.tgz',
      'tar xzf many.tgz',
      "t'a'r -C out -xzf ./hook.tgz",
      'tar xzf tasks.tgz --strip-components=1',
      'tar xzf link.tgz',
      'tar xf good.tgz -C ~',
      'cat hook.tgz | tar xz',
    ],
  ],
  [['Bash(unzip *)'], ['unzip good.zip'], ['unzip good.zip -d ~', 'unzip hook.zip', 'unzip hook']],
  [['Bash(sed *)'], ['sed -i s/a/b/ src/main.c'], ["sed -i 's/a/b/e' x", 'sed -i s/a/b/ .env']],
  [['Bash(patch *)'], ['patch -p1 < new.patch'], ['patch -p1 < tasks.patch']],
])('%s, written by hand, leaves closed what it does not name', async (rules, open, closed) => {
  const isAllowed = judgeWith(rules);
  const findAllowed = async (lines: string[]) => {
    // Promise.all returns the verdicts in the order of the lines, whichever is ready first, so the
    // index in the filter belongs to the right line.
    const verdicts = await Promise.all(lines.map(isAllowed));
    return lines.filter((_, index) => verdicts[index]);
  };
  // One comparison covers both lists: a closed line that got through would appear at the end, and
  // an open one that was refused would be absent.
  expect(await findAllowed([...open, ...closed])).toEqual(open);
});

// Shows where the form of a rule matters. A star for python3 covers running a file outside the
// project, as running files is what python3 is for, but a star for pytest doesn't cover the same
// file. Even a rule with the very words of the command isn't enough for hook.tgz or tasks.patch.
test.each([
  ['Bash(pytest *)', 'pytest tests', true],
  ['Bash(pytest *)', 'pytest ~/.tarn/memories/a.txt', false],
  ['Bash(python3 *)', 'python3 ~/.tarn/memories/a.txt', true],
  // Nothing in these words says what they write.
  ['Bash(tar xzf hook.tgz)', 'tar xzf hook.tgz', false],
  ['Bash(git apply tasks.patch)', 'git apply tasks.patch', false],
])('%s covers %s: %s', async (rule, command, isCovered) => {
  const cwd = home.project;
  // Unlike judgeWith, this Config gets no readFolderTrust, so no answer about trust is supplied to
  // it.
  const manager = new PermissionManager(new Config({ targetDir: cwd, permissionsAllow: [rule] }));
  const decision = await manager.evaluate({ toolName: 'run_shell_command', command, cwd });
  expect(decision === 'allow').toBe(isCovered);
});

test('a question names what an archive brings for others to obey, and what it replaces', async () => {
  const { warnings } = await ask('tar xzf hook.tgz');
  // hook.tgz has two entries, and exactly one warning is expected. The harmless a/new.ts must not
  // be mentioned, or the warning would drown in names that don't matter.
  expect(warnings).toEqual([expect.stringContaining('.git/hooks/pre-commit')]);
  const question = await ask('tar xzf work.tgz');
  // The `$` requires the path to be the last thing in the warning, so src/main.c is the one file
  // named as replaced. The new a/new.ts beside it replaces nothing.
  expect(question.warnings).toEqual([expect.stringMatching(/replaces .*\/src\/main\.c$/)]);
  // The property has to be missing, not an empty list. Callers of `ask` that read warnings
  // therefore supply an empty default.
  expect(await ask('tar xzf good.tgz')).not.toHaveProperty('warnings');
});

test('a file that the rules close is closed to a linter, too', async () => {
  // The file stays in the project after this test. The next one judges `git add -A` with it
  // present.
  writeFileSync(join(home.project, 'key.sh'), 'x');
  const config = new Config({
    targetDir: home.project,
    permissionsAllow: ['Bash(shellcheck …)', 'Bash(git commit …)', 'Bash(prettier …)'],
    permissionsDeny: ['Read(key.sh)', 'Read(/out/**)'],
    // Trust is granted for every folder, so each `ask` and `deny` below comes from the two Read
    // rules.
    readFolderTrust: () => true,
  });
  const manager = new PermissionManager(config);
  const judge = (command: string) =>
    manager.evaluate({ toolName: 'run_shell_command', command, cwd: home.project });
  // Proves that the allowing rule works for a file nobody closed. Without it the refusals below
  // could have any other cause.
  expect(await judge('shellcheck src/main.c')).toBe('allow');
  writeFileSync(join(home.project, 'out/a.md'), 'x');
  // The same ban reached in three ways: by name, by a pattern that the shell would expand to
  // key.sh, and by naming the closed folder. Comparing pairs of line and verdict makes a failure
  // say which one it was.
  for (const line of ['shellcheck key.sh', 'shellcheck k*.sh', 'shellcheck out']) {
    expect([line, await judge(line)]).toEqual([line, 'deny']);
  }
  // Here the verdict is `ask` and not `deny`. `git commit -F key.sh` would put the text of the
  // file into the history, and plain `prettier .` prints the files it formats, so both would give
  // away what the rules close.
  for (const line of ['git commit -F key.sh', 'prettier .', 'prettier */*.md']) {
    expect([line, await judge(line)]).toEqual([line, 'ask']);
  }
  // With --check, prettier prints names and no contents, so the same folder is open although it
  // holds closed files.
  expect(await judge('prettier --check .')).toBe('allow');
});

test('git takes in no file by the way that the rules close, or that has the name of a key', async () => {
  // A new manager is built for each list of closed files, while the command stays `git add -A`. It
  // names no file, so the verdict has to come from what git would take in.
  const judge = (permissionsDeny: string[]) =>
    new PermissionManager(
      new Config({
        targetDir: home.project,
        permissionsAllow: ['Bash(git add …)'],
        permissionsDeny,
      }),
    ).evaluate({ toolName: 'run_shell_command', command: 'git add -A', cwd: home.project });
  expect(await judge([])).toBe('allow');
  // notes.txt lies in the project and isn't ignored, so adding everything would take it in.
  // Closing it to reading turns the `allow` of the line before into a question.
  expect(await judge(['Read(notes.txt)'])).toBe('ask');
  // No rule closes this file and its content is just x, so its name alone has to bring the
  // question up.
  writeFileSync(join(home.project, 'server.pem'), 'x');
  expect(await judge([])).toBe('ask');
  // Removed again because `git add -A` would ask for every later test in this project as long as
  // the file is there.
  rmSync(join(home.project, 'server.pem'));
});

test('an answer for the very line does not reach what others have put into the project', async () => {
  // The rule is the whole command, with neither star nor `…`. Since `./run.sh` is relative, the
  // same words start a different file in each folder.
  const manager = new PermissionManager(
    new Config({ targetDir: home.project, permissionsAllow: ['Bash(./run.sh)'] }),
  );
  const judge = (folder: string) =>
    manager.evaluate({
      toolName: 'run_shell_command',
      command: './run.sh',
      cwd: join(home.project, folder),
    });
  // A folder of the project itself keeps the answer. The two lines below use the same words in a
  // folder of installed packages and in a cloned repository, where the script would be someone
  // else's.
  expect(await judge('src')).toBe('allow');
  expect(await judge('node_modules/other')).not.toBe('allow');
  expect(await judge('cloned')).not.toBe('allow');
});

// False marks lines that would also pick up tests from `cloned`: a runner without a path searches
// the whole project, and `-k tests` or `vitest run tests` filters by name without narrowing the
// search to a folder. `pytest tests` and `go test ./src/...` do stay outside it.
test.each([
  ['pytest -q', false],
  ['timeout 60 pytest -k tests', false],
  ['pytest tests', true],
  ['pytest tests/a.py::test_a', true],
  ['npx vitest run tests', false],
  ['npm test', false],
  ['go test ./...', false],
  ['go test ./src/...', true],
  ['cargo test', true],
  ['ruff check .', true],
])(
  'who has not trusted a cloned repository is asked before its tests run: %s',
  async (command, isAllowed) => {
    // Every command in the table has a rule that fits its words, so a `default` below can't come
    // from a missing rule.
    const permissionsAllow = [
      'pytest',
      'npx vitest',
      'npm test',
      'go test',
      'cargo test',
      'ruff check',
    ].map(it => `Bash(${it} …)`);
    const judge = (trusted: string[]) => {
      // A folder that isn't listed yields undefined, not false: nobody has answered for it yet.
      // The difference counts, as the test about a folder without trust shows further down.
      const readFolderTrust = (folder: string) => trusted.includes(folder) || undefined;
      const config = new Config({ targetDir: home.project, permissionsAllow, readFolderTrust });
      return new PermissionManager(config).evaluate({
        toolName: 'run_shell_command',
        command,
        cwd: home.project,
      });
    };
    const clone = join(home.project, 'cloned');
    // With trust for the project alone, the lines that reach `cloned` fall back to `default`, the
    // state in which the user is asked. Once the clone is listed too, every line is allowed, so
    // trust is the one thing that held them up.
    expect(await judge([home.project])).toBe(isAllowed ? 'allow' : 'default');
    expect(await judge([home.project, clone])).toBe('allow');
    const { warnings = [] } = await ask(command);
    // The question has to agree with the verdict: `cloned` is named in a warning exactly for the
    // lines that weren't allowed, so the user learns why an approved command asks again.
    expect(warnings.some(it => it.includes('cloned'))).toBe(!isAllowed);
  },
);

test.each([
  ['cargo test', 'crates/other', 'notes/other'],
  ['cargo build', '.cargo', 'other'],
  ['gradle test', 'buildSrc', 'other'],
  ['mvn test', 'web/src/test/java/other', 'other'],
  ['phpunit', 'tests/other', 'other'],
  ['rspec', 'spec/other', 'other'],
  ['next build', 'pages/other', 'other'],
  // By what the project's own settings name as its members.
  ['npm install', 'modules/other', 'other'],
  ['npm ci', 'modules', 'modules/a/other'],
  ['pnpm install', 'parts/deep/other', 'other'],
  ['cargo check', 'libs/other', 'other'],
])('%s runs code of a repository that was cloned into %s, not of %s', async (line, ...places) => {
  const permissionsAllow = [`Bash(${line} …)`];
  const verdicts: string[] = [];
  const settings = {
    'package.json': '{ "workspaces": ["./modules/*"] }',
    'pnpm-workspace.yaml': "packages:\n  - 'parts/**'\n",
    'Cargo.toml': '[workspace]\nmembers = [\n  "core",\n  "libs/*",\n]\n',
  };
  for (const [name, text] of Object.entries(settings)) {
    writeFileSync(join(home.project, name), text);
    // Each removal is registered right after its file is written, so the shared project loses the
    // settings even when the expectation fails.
    onTestFinished(() => rmSync(join(home.project, name)));
  }
  // One place at a time, with the clone removed before the next is made. Run side by side, both
  // repositories would exist at once and the second verdict would be spoiled by the first.
  for (const place of places) {
    const head = join(home.project, place, '.git/HEAD');
    // Creating the folder of HEAD with its parents also creates the place itself, so the
    // repository consists of this one file.
    mkdirSync(dirname(head), { recursive: true });
    writeFileSync(head, 'ref: refs/heads/main\n');
    const config = new Config({ targetDir: home.project, permissionsAllow });
    const call = { toolName: 'run_shell_command', command: line, cwd: home.project };
    verdicts.push(await new PermissionManager(config).evaluate(call));
    // Removes the place and everything in it. A row that uses `other` thus also deletes the
    // other/notes.txt from beforeAll, so tests below can't count on it. Parents such as `crates`
    // stay behind as empty folders.
    rmSync(join(home.project, place), { recursive: true });
  }
  // The order follows the row: the place that the tool builds from first, then the one it leaves
  // alone. The `cloned` folder from beforeAll exists throughout and must not hold up the second
  // verdict.
  expect(verdicts).toEqual(['default', 'allow']);
});

test('tests of a folder without trust need an answer of their own', async () => {
  const permissionsAllow = ['Bash(pytest …)', 'Bash(git commit …)'];
  const judgeAll = (isTrusted: boolean | undefined) => {
    // Just the project's own answer varies. Every other folder is trusted, so the repository in
    // `cloned` can't be the cause of a refusal.
    const readFolderTrust = (folder: string) => (folder === home.project ? isTrusted : true);
    const manager = new PermissionManager(
      new Config({ targetDir: home.project, permissionsAllow, readFolderTrust }),
    );
    return Promise.all(
      ['pytest -q', 'git commit -m x'].map(command =>
        manager.evaluate({ toolName: 'run_shell_command', command, cwd: home.project }),
      ),
    );
  };
  expect(await judgeAll(true)).toEqual(['allow', 'allow']);
  // Undefined, no answer yet, counts like trust here; it takes an explicit false to hold the tests
  // back. `git commit` is allowed in all three states, so the answer affects the command that runs
  // the project's code and not the whole rule list.
  expect(await judgeAll(undefined)).toEqual(['allow', 'allow']);
  expect(await judgeAll(false)).toEqual(['default', 'allow']);
});

test.skipIf(process.platform === 'win32')(
  'no archive is unpacked and nothing is copied through a link that leads out of the project',
  async () => {
    // A project of its own inside the shared one, with its own targetDir, so the link made below
    // can't influence commands judged elsewhere.
    const project = join(home.project, 'linked');
    mkdirSync(join(project, 'a/up'), { recursive: true });
    // a.tgz holds no readable archive and a.zip doesn't exist. What they would unpack is therefore
    // unknown, and the first round still allows them.
    for (const file of ['a.tgz', 'a/up/x']) writeFileSync(join(project, file), 'x');
    const permissionsAllow = ['Bash(tar *)', 'Bash(unzip *)', 'Bash(cp *)'];
    const manager = new PermissionManager(new Config({ targetDir: project, permissionsAllow }));
    const judge = (command: string) =>
      manager.evaluate({ toolName: 'run_shell_command', command, cwd: project });
    // The copy keeps the path of its source: from `a`, up/x goes to ../up/x, which is `up/x` in
    // the project. As long as no `up` exists there, it creates a plain folder.
    const lines = ['tar xzf a.tgz', 'unzip a.zip', 'cd a && cp --parents up/x ..'];
    const judgeAll = () => Promise.all(lines.map(judge));
    expect(await judgeAll()).toEqual(['allow', 'allow', 'allow']);
    // Now `up` in the project leads to the home folder. The same cp would write x there, and an
    // archive with an entry below `up` would do so too.
    symlinkSync(homedir(), join(project, 'up'));
    expect(await judgeAll()).toEqual(['ask', 'ask', 'ask']);
    // Listing an archive writes nothing, so the link doesn't matter to it. The refusal has to
    // depend on unpacking, not on the name of the program.
    expect(await judge('tar tzf a.tgz')).toBe('allow');
  },
);

test.skipIf(process.platform === 'win32')('a link called like a log is none', async () => {
  const { isAllowed } = await allowAlways('npm test');
  const lines = ["npm test -- 'run()' > linked.log", "npm test -- 'run()' | tee linked.log"];
  // First shows that both ways of writing, `>` and tee, are open for a new file ending in .log.
  // Otherwise the refusals after the link would prove nothing.
  expect(await Promise.all(lines.map(isAllowed))).toEqual([true, true]);
  // The target doesn't exist, and writing through the link would create it. `run()` would then
  // stand in new.test.js, which a test runner picks up, although the command names just a log. The
  // lookup must thus follow a link even when it leads to a missing file.
  symlinkSync('new.test.js', join(home.project, 'linked.log'));
  expect(await Promise.all(lines.map(isAllowed))).toEqual([false, false]);
});

test.skipIf(process.platform === 'win32')(
  'an answer for the very line ends where a link leads to what others obey',
  async () => {
    // As cp changes files, the saved rule is the full line. The verdict after the link is judged
    // with that same rule and the same words, so the link alone makes the difference.
    const { isAllowed } = await allowAlways('cp b.tgz target');
    expect(await isAllowed('cp b.tgz target')).toBe(true);
    // cp follows a link at its destination, so b.tgz would become the hook that git runs before a
    // commit.
    symlinkSync('.git/hooks/pre-commit', join(home.project, 'target'));
    expect(await isAllowed('cp b.tgz target')).toBe(false);
  },
);

test.each(['make test', 'pip install', 'npm install', 'gcc', 'kubectl get', 'docker build'])(
  'long words behind %s are judged in no time',
  name => {
    // Counts CPU time, not the clock on the wall, so waiting for other work on the machine doesn't
    // make the test fail.
    const start = getCpuTime();
    for (const piece of ['a', 'a/', 'a=', '-o', 'a.']) {
      // One word of 10,000 repeats, which for `a/` makes 20,000 characters. The `!` at the end
      // lets a pattern match nearly everything and fail at the last character, where one that
      // backtracks would try every way to split the word.
      coversUsualCall(name, `${name} X=${piece.repeat(10_000)}!`, home.project);
      // The same idea with many words: 2,000 options in a row instead of a single long one. The
      // results of both calls are ignored, as just the time they take is tested.
      coversUsualCall(name, `${name} ${`-${piece} `.repeat(2_000)}!`, home.project);
    }
    // The limit holds for the ten calls of one name together, five pieces with two calls each. It
    // is wide on purpose: steady growth stays far below it, while time that grows with the square
    // of the length or faster is what it is there to catch.
    expect(getCpuTime() - start).toBeLessThan(10_000);
  },
);
