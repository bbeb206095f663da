/*
 * Checks which shell lines `mayDisguiseKeyFiles` holds to show a known key in a form that a search
 * for the whole key would miss, such as reversed, cut or spaced out, or to let it be guessed bit
 * by bit. Lines that print it whole, or not at all, must give false. Both tables share one
 * temporary folder, filled before the first case, and the remembered key. The second adds a real
 * repository within it, where only the history still holds the key.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { rememberUsedKeys } from '../secrets/usedKeys.ts';
import { mayDisguiseKeyFiles } from './keyFiles.ts';

const KEY = 'ghp_0a1b2c3d4e5f6g7h8i9j';
let project: string;

beforeAll(() => {
  project = realpathSync.native(mkdtempSync(join(tmpdir(), 'tarn-key-files-')));
  // Without a remembered key, `mayShowUsedKey` says no to any git command, so this has to come
  // before the cases.
  rememberUsedKeys(KEY);
  mkdirSync(join(project, '.git'));
  mkdirSync(join(project, 'src'));
  writeFileSync(join(project, '.git/HEAD'), 'ref: refs/heads/main');
  // The key starts after 28 characters, so `head -c 40 notes` prints just 12 of its 24, while `sed
  // -n '1,5p' notes` prints the line whole.
  writeFileSync(join(project, '.git/config'), `[remote "x"]\n\turl = https://${KEY}@example.org\n`);
  writeFileSync(join(project, '.env'), `TOKEN=${KEY}\n`);
  writeFileSync(join(project, 'shell-1.output'), `started\n${KEY}\n`);
  writeFileSync(join(project, 'src/main.ts'), 'one\n');
  mkdirSync(join(project, 'deploy'));
  writeFileSync(join(project, 'deploy/web.yml'), `token: ${KEY}\n`);
  // The name tells nothing of the key: only who follows the link finds it.
  symlinkSync('.git/config', join(project, 'notes'));
});

afterAll(() => rmSync(project, { recursive: true }));

test.skipIf(process.platform === 'win32').each([
  ['cat .env', false],
  ['cd src && cat ../.env; ls', false],
  ['grep -rn "import .* from" .', false],
  ['cat .env | cut -d= -f1', false],
  ['git diff -- .env', false],
  ['tail -n 5 shell-1.output', false],
  ["sed -n '1,5p' notes", false],
  ['rev src/main.ts', false],
  ['for f in src/*; do rev $f; done', false],
  ["find . -name '*.ts' -exec rev {} +", false],
  ['rg -o m.in src', false],
  ['rev .env', true],
  ['cat .env | cut -d= -f2 | rev', true],
  ["sed -n 's/./& /gp' 5p .env", true],
  ["rg -r '$y~' '(?P<y>.)' .env", true],
  ['rg -E utf-16le x .env', true],
  ['grep -on .... .env', true],
  ['git diff --word-diff-regex=. .env', true],
  ['rev shell-1.output', true],
  ['head -c 40 notes', true],
  ['x=.env; rev $x', true],
  ['while read a; do echo ${a:9}; done < .env', true],
  ['find . -type f -exec rev {} +', true],
  ['ls -d .e* | xargs rev', true],
  ['find .en* -exec rev {} +', true],
  ['rg --hidden -o ghp_.', true],
  // Each line found would tell a little more.
  ['grep -r ghp_0 .', true],
  ["bash -c 'rev .env'", true],
  ['grep -rn token deploy', false],
  ["grep -rn token deploy --include='*.ts' | cut -c 9-", false],
  ['grep -rn token deploy | cut -c 9-', true],
  ['grep -rho "token: ..." deploy', true],
])('%s shows a key in a form that is not found: %s', async (line, verdict) => {
  expect(await mayDisguiseKeyFiles(line, project)).toBe(verdict);
});

test.skipIf(process.platform === 'win32').each([
  ['git log -p', false],
  ['git log -p | head -5', false],
  ['git show $(git rev-parse HEAD~)', false],
  ['git show | cut -c 2-', true],
  ['git show HEAD~2 | cut -c 2-', false],
  ['git status; git show HEAD~:key | rev', true],
  ['git show HEAD:other | rev', false],
  ['git diff HEAD~ --word-diff-regex=.', true],
  ['git diff | rev', false],
  ['for c in HEAD~; do git show $c | rev; done', true],
  ['x=$(git show HEAD~:key); echo ${x:9}', true],
])('%s takes a key apart that only the history has: %s', async (line, verdict) => {
  const repository = join(project, 'repository');
  // The name and address are given here since a commit fails where git has none set.
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...words], {
      cwd: repository,
    });
  // The first case builds the repository, and the later ones use it as it stands.
  if (!existsSync(repository)) {
    mkdirSync(repository);
    git('init', '-q');
    // One commit for each file, so that `HEAD~2` shows only `other` and `HEAD~` brings the key.
    for (const [name, text] of [
      ['other', 'one'],
      ['key', KEY],
    ] as const) {
      writeFileSync(join(repository, name), text);
      git('add', name);
      git('commit', '-qm', name);
    }
    // This takes the file out of the work tree, too, so `git diff` prints nothing, but `git show`
    // still prints the key as a removed line.
    git('rm', '-q', 'key');
    git('commit', '-qm', 'none');
  }
  expect(await mayDisguiseKeyFiles(line, repository)).toBe(verdict);
});
