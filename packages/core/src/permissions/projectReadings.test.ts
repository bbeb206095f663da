/*
 * Checks what a chat session may run unasked, using real files in a test home and a Config whose
 * source type marks the chat. The first table asks findClosedReads whether a command shows
 * anything beyond the project. The second asks evaluate about files that hold keys, and repeats
 * each command without the chat source type.
 */
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { CHAT_SOURCE_TYPE } from '../sessions/worksForChat.ts';
import { PermissionManager } from './permissionManager.ts';

const home = useTestHome();

// Some closed rows are a small step from an open one: `npm ls --depth=0` fits PACKAGES_OF_PROJECT
// and `npm ls -g` does not, while `-Ra/b` is `--repo a/b` in its short, joined form.
test.skipIf(process.platform === 'win32').each([
  // The project, and what is worked out of it.
  ['ls -la && git status', true],
  ['git -C src log --oneline | head -5', true],
  ["find . -name '*.ts' | xargs grep -n TODO | sort | uniq -c", true],
  ['for f in src/*.ts; do echo "== $f"; head -3 "$f"; done', true],
  ["awk -F/ '{ print $NF }' a.txt 2>/dev/null", true],
  ['[[ -f a.txt ]] && cat "$PWD/a.txt"', true],
  ['gh issue view 7 --comments', true],
  ['node --version', true],
  ['npm ls --depth=0 && cat /etc/os-release', true],
  // The environment of the owner.
  ['env', false],
  ['find . -exec printenv {} +', false],
  ['for i in 1; do timeout 5 env; done', false],
  ['echo "$OWNER_NOTE"', false],
  ['cat <<E\n${OWNER_NOTE%x}\nE', false],
  ['x=OWNER_NOTE; echo ${!x}', false],
  ['[[ OWNER_NOTE -eq 1 ]]', false],
  ["awk 'BEGIN { for (k in ENVIRON) print k }'", false],
  ['jq -n env', false],
  ['set', false],
  // His machine, his accounts and what else he has.
  ['ps aux', false],
  ['gh pr list --repo a/b', false],
  ['gh pr view 7 -Ra/b', false],
  ['GH_REPO=a/b gh pr list', false],
  ['gh issue view https://github.com/a/b/issues/1', false],
  ['gh auth status', false],
  ['git config --list', false],
  ['npm ls -g', false],
  ['npm ls --prefix ..', false],
  ['cd .. && npm ls', false],
  ['git -C ~ log -p', false],
  ['cd ~ && git log', false],
  ['cat /etc/passwd', false],
  ['ls ~', false],
  ['echo ~/*', false],
  ['test -f ~/notes.txt', false],
])('members of a chat see it unasked: %j: %s', async (command, isOpen) => {
  // A variable counts as the owner's when its name is in `process.env`, so without this stub `echo
  // "$OWNER_NOTE"` would name an unknown variable and pass.
  vi.stubEnv('OWNER_NOTE', 'private');
  vi.stubEnv('HOME', home.home);
  home.write(join(home.home, 'notes.txt'), 'text');
  home.write('src/main.ts', 'text');
  const options = { targetDir: home.project, interactive: false };
  const ofChat = new Config({ ...options, sessionSourceType: CHAT_SOURCE_TYPE });
  const findClosed = (config: Config) =>
    new PermissionManager(config).findClosedReads(command, home.project);
  // An empty list means that nothing is closed to the chat.
  expect((await findClosed(ofChat)).length === 0).toBe(isOpen);
});

// `cd packages/a && cat .env.local` names its file relative to the folder that `cd` enters.
test.skipIf(process.platform === 'win32').each([
  ['cat .env', 'ask'],
  ['grep -r KEY .', 'ask'],
  ['cd packages/a && cat .env.local', 'ask'],
  ['cat .npmrc', 'ask'],
  ['head -5 prod.env', 'ask'],
  ['cat packages/a/server.pem', 'ask'],
  ['cat config/secrets.yml', 'ask'],
  ['cat credentials.json', 'ask'],
  ['cat config/credentials.yml.enc', 'default'],
  ['cat .env.example', 'default'],
  ['grep -rn TODO packages/a/src', 'default'],
  ['ls -la', 'default'],
])('members of a chat read the passwords of the project: %s: %s', async (command, decision) => {
  const keys = ['.env', '.npmrc', 'prod.env', 'packages/a/.env.local', 'packages/a/server.pem'];
  const others = ['config/secrets.yml', 'credentials.json', 'config/credentials.yml.enc'];
  // `grep -r KEY .` names no key file itself, so the folder has to hold some.
  for (const name of [...keys, ...others, '.env.example', 'packages/a/src/a.ts'])
    home.write(name, 'text');
  const evaluate = (sessionSourceType?: string) => {
    const given = sessionSourceType === undefined ? {} : { sessionSourceType };
    const config = new Config({ targetDir: home.project, interactive: false, ...given });
    const context = { toolName: 'run_shell_command', command, cwd: home.project };
    return new PermissionManager(config).evaluate(context);
  };
  expect(await evaluate(CHAT_SOURCE_TYPE)).toBe(decision);
  // Outside a chat even the key files give `default`, which shows that `ask` comes from the source
  // type and not from the command alone.
  expect(await evaluate()).toBe('default');
});
