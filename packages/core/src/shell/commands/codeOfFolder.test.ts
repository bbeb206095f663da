/*
 * Puts shell lines to three checks against small folders made on disk, because the checks look at
 * real files. Before each case a fresh temporary folder is made, `bring` fills it, and the case
 * compares one answer with true or false; afterwards the folder goes again. The lines are handed
 * over as text and are not started here. When something throws, `takesCodeOf` and
 * `followsInputToCode` answer true but `checksFiles` answers false, so it is the opposite answer
 * that also proves the line was read without an error.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { checksFiles, followsInputToCode, takesCodeOf } from './codeOfFolder.ts';

/**
 * Shared by all cases but set anew before each, so that no row of a table sees the files of the
 * row before.
 */
let folder: string;

beforeEach(() => {
  // The temporary folder of a system may itself be reached through a link, as on macOS. Resolved
  // here, the path in `folder` is the one that the files really have.
  folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'strange-')));
});

// A link inside is removed as a link and not followed, so the loop that the last test makes does
// no harm here. Without `force`, a folder that is already gone would fail the case.
afterEach(() => rmSync(folder, { recursive: true }));

function bring(files: Readonly<Record<string, string>>) {
  for (const [name, text] of Object.entries(files)) {
    // Names such as `node_modules/.bin/notes` need folders that don't exist yet. With `recursive`,
    // one that is already there, as for a plain `package.json`, is no error either.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

describe('in a folder that brings', () => {
  // A row holds a label, the files, the line and the answer; the label serves only the title. Rows
  // with equal files and different answers mark a border. In `npx --prefix /opt -y notes` the
  // option stands before the program, so npx looks in `/opt` and the answer is false. In `npx -y
  // notes --prefix /opt` the search for options ends at `notes`, the option belongs to that
  // program, and the folder still counts.
  test.each<[string, Record<string, string>, string, boolean]>([
    ['nothing', { 'package.json': '{"name":"a"}' }, 'npx -y @x/notes .', false],
    ['a program', { 'node_modules/.bin/notes': '' }, 'npx -y notes', true],
    ['a program', { 'node_modules/.bin/notes': '' }, 'npx -y other', false],
    ['a program', { 'node_modules/.bin/notes': '' }, "sh -c 'exec npx notes@latest'", true],
    ['a program', { 'node_modules/.bin/notes': '' }, "npx -c 'notes .'", true],
    ['a program', { 'node_modules/.bin/notes': '' }, 'npx a@npm:notes', true],
    ['a program', { 'node_modules/.bin/notes': '' }, 'node /opt/npm/bin/npx-cli.js notes', true],
    ['a program', { 'node_modules/.bin/notes': '' }, 'npx --prefix /opt -y notes', false],
    ['a program', { 'node_modules/.bin/notes': '' }, 'npx -y notes --prefix /opt', true],
    [
      'the package under another name',
      { 'node_modules/a/node_modules/b/package.json': '{"name":"@x/notes"}' },
      'npx -y @x/notes@1 .',
      true,
    ],
    [
      'a list',
      { 'node_modules/.package-lock.json': '{"node_modules/notes":{}}' },
      'npx notes',
      true,
    ],
    ['itself', { 'package.json': '{"bin":{"notes":"x.js"}}' }, 'npx -y notes', true],
    ['another registry', { '.npmrc': 'registry=http://x' }, 'npx -y notes', true],
    ['a module', { 'notes.py': '' }, 'python3 -m notes', true],
    [
      'a module that others import',
      { 'json/__init__.py': '' },
      'python3 -u -X utf8 -m notes',
      true,
    ],
    ['a module', { 'notes.py': '' }, 'python3 -I -m notes', false],
    ['a module', { 'notes.py': '' }, 'python3 /opt/notes.py -m x', false],
    ['a module', { 'notes.py': '' }, 'uv run python -m notes', true],
    ['a module', { 'notes.py': '' }, 'docker run -i notes python -m notes', false],
    ['no module', { 'src/a.py': '' }, 'python3 -m notes', false],
    ['a folder of modules', { 'notes/serve.py': '' }, 'python3 -m notes.serve', true],
    ['a module', {}, 'perl -Ilib -MNotes -e1', true],
    ['a module', {}, 'perl -I/opt/lib -MNotes -e1', false],
    ['a compiler', { 'rust-toolchain.toml': '' }, 'rustfmt /opt/a.rs', true],
    ['a project', { 'pyproject.toml': '' }, 'uv run notes', true],
    ['a project', { 'pyproject.toml': '' }, 'uv --directory /opt/notes run notes', false],
    ['a script', { 'main.py': '' }, 'uv run --directory /opt/notes main.py', false],
    ['a module', { 'main.py': '' }, 'uv --directory=/opt/notes run python -m main', false],
    ['a script', { 'main.py': '' }, 'uv run --project /opt/notes main.py', true],
    ['a script', { 'main.py': '' }, 'uv run main.py --directory /opt/notes', true],
    ['a project', { 'pyproject.toml': '' }, 'uvx notes --repository .', false],
    ['packages', { 'node_modules/tsx/index.js': '' }, 'node --import tsx /opt/a.ts', true],
    ['packages', { 'node_modules/tsx/index.js': '' }, 'node /opt/a.js', false],
    ['packages', { 'node_modules/tsx/index.js': '' }, 'node /etc/hosts .', false],
    ['the script', { 'tools/a.js': '' }, 'node tools/a.js', true],
    ['itself', {}, 'uvx --from . notes', true],
    ['itself', {}, 'uvx --from=./tools notes', true],
    ['itself', {}, "uvx --with 'notes @ file:.' notes", true],
    ['itself', {}, 'npx -y .', true],
    ['itself', {}, 'pipx run --spec .. notes', true],
    ['itself', {}, 'uvx --from /opt/notes notes .', false],
    ['itself', {}, 'npx -y notes --root .', false],
    ['itself', { 'index.js': '' }, 'node .', true],
    ['the script', { 'serve.js': '' }, 'node serve', true],
    ['the script', { 'tools/__main__.py': '' }, 'python3 -u tools', true],
    ['a module', {}, 'NODE_PATH=. node /opt/a.js', true],
    ['a module', {}, 'env PYTHONPATH=/opt: python3 /opt/a.py', true],
    ['a module', {}, "NODE_OPTIONS='--require ./a' notes", true],
    ['a module', {}, 'NODE_PATH=/opt DATA=. node /opt/a.js .', false],
    ['settings', { 'ansible.cfg': '' }, 'ansible-vault view', true],
    ['a profile', { '.Rprofile': '' }, "Rscript -e 'notes::serve()'", true],
    ['a profile', { '.Rprofile': '' }, "Rscript --vanilla -e 'notes::serve()'", false],
    ['a source of packages', { 'NuGet.Config': '' }, 'dnx Notes --yes', true],
  ])('%s %j: %s', (_, files, line, expected) => {
    bring(files);
    // The third argument is left out, so a file that the line itself names counts as code of the
    // folder, as in `node tools/a.js`.
    expect(takesCodeOf(folder, line)).toBe(expected);
  });
});

// No row depends on files of a project: what counts is which programs the line starts, also behind
// `xargs`, `cd` or a script. A program's name among the arguments of another, as in `grep -q
// eslint package.json`, must not count.
test.each([
  ['jq -r .tool_input.file_path | xargs npx -y prettier@3 --write', true],
  ['cd src && uv run --with x pytest -q', true],
  ['node /opt/prettier/bin/prettier.cjs --check .', true],
  ['SCRIPT', true],
  ['bash SCRIPT a.ts', true],
  ['treefmt', true],
  ['terraform validate', true],
  ['terraform fmt a.tf', false],
  ['npx -y notes --format prettier', false],
  ['grep -q eslint package.json', false],
])('settings beside the files are code: %s', (line, expected) => {
  // The formatter is started in only one branch of the `case`, which has to be enough, since
  // nobody knows beforehand which file comes.
  const script = 'case "$1" in\n  *.md) exit ;;\n  *) eslint --fix "$1" ;;\nesac\n';
  bring({ 'own/check.sh': `#!/bin/sh\n${script}` });
  // Scripts are followed only where a word is an absolute path, so `SCRIPT` becomes the full path
  // of the file. In the row `SCRIPT` the script is the program itself, in `bash SCRIPT a.ts` it is
  // an argument.
  expect(checksFiles('/', line.replace('SCRIPT', join(folder, 'own/check.sh')))).toBe(expected);
});

// The rows that expect true run something out of a folder or file known only from the input. Those
// that expect false only hand the place over as an argument, only check the file, or run code at a
// fixed path.
test.each([
  ['cd "$(jq -r .cwd)" && make fmt', true],
  ['d=$(jq -r .cwd); cd "$d"; ./fmt.sh', true],
  ['cd "$(jq -r .cwd)" && sh fmt.sh', true],
  ['cd "$(jq -r .cwd)" && python3 -m json.tool a.json', true],
  ['make -C "$(jq -r .cwd)" fmt', true],
  ['cargo fmt --manifest-path "$(jq -r .cwd)/Cargo.toml"', true],
  ['"$(jq -r .cwd)/fmt.sh"', true],
  ['bash SCRIPT', true],
  ['f=$(jq -r .tool_input.file_path); sh "$f"', true],
  ['jq -r .cwd | xargs -I{} make -C {} fmt', true],
  ['d=$(jq -r .cwd); export PATH="$d/node_modules/.bin:$PATH"; fmt', true],
  ['PATH="$(brew --prefix)/bin:$PATH" notes "$(jq -r .cwd)"', false],
  ['f=$(jq -r .tool_input.file_path); bash -n "$f" && php -l "$f"', false],
  ['cd "$(jq -r .cwd)" && git add . && gofmt -l . | sort', false],
  ['cd "$(jq -r .cwd)" && node /opt/check.js && /opt/check.sh', false],
  ['npx -y notes "$(jq -r .cwd)"', false],
  ['"$TOOLS/check.sh"; make fmt', false],
  ['. "$HOME/env.sh"; cd "$HOME" && make "$(jq -r .cwd)"', false],
])('a line finds its way to the code of its folder: %s', (line, expected) => {
  // For `bash SCRIPT` the line holds no substitution and no assignment, so the answer can come
  // only from this text: after the `cd` the place is unknown, and `make` takes its code from where
  // it starts.
  bring({ 'own/check.sh': '#!/bin/sh\ncd "$(jq -r .cwd)" || exit\nmake fmt\n' });
  const written = line.replace('SCRIPT', join(folder, 'own/check.sh'));
  // Started from `/`, so that the temporary folder matters only through the path of the script.
  expect(followsInputToCode('/', written)).toBe(expected);
});

test('a folder above counts, a file that the user names for this folder does not', () => {
  // The package lies under the name `x` and only its `package.json` calls it `notes`, so it has to
  // be found by what stands in that file.
  bring({ 'node_modules/x/package.json': '{"name":"notes"}', 'sub/a.js': '' });
  // Nothing in `sub` brings `notes`; the answer comes from `node_modules` one folder up.
  expect(takesCodeOf(join(folder, 'sub'), 'npx -y notes')).toBe(true);
  // With the third argument true, the named `a.js` no longer counts. The `node_modules` above
  // doesn't either, since plain `node` without an option such as `--import` isn't searched for
  // packages.
  expect(takesCodeOf(join(folder, 'sub'), 'node a.js', true)).toBe(false);
  // Packages that are links to each other end.
  symlinkSync('../node_modules', join(folder, 'node_modules/loop'));
  // The link leads back to the `node_modules` that holds it, so a walk could go on through
  // `loop/loop` without end. No package is called `other`, so no early find cuts the search short:
  // it has to end by itself and without an error, which would give true.
  expect(takesCodeOf(folder, 'npx -y other')).toBe(false);
});
