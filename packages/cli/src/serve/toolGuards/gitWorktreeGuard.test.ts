/*
 * Builds real repositories in a temporary folder and asks the guard about command lines, which are
 * only read and not run. `judge` puts the temporary folder into each command and turns the answer
 * into one word, so that the tables need only commands and verdicts. The cases share the folders
 * made at the start. The last two tests check that nested functions can't use up endless time, and
 * how the guard made for a host treats other tools and a missing folder.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDaemonToolGuard } from './daemonToolGuard.ts';
import {
  OUTSIDE_TARGET_DENIAL_PREFIX,
  UNRESOLVED_TARGET_DENIAL_PREFIX,
} from './gitRepositories.ts';
import { evaluateBuiltInGuard, type ShellPlatform } from './gitWorktreeGuard.ts';

let base: string;
let workspace: string;

beforeAll(() => {
  // The temporary folder may itself be reached by a link; without links its paths read the same as
  // those the guard resolves.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'guard-')));
  workspace = join(base, 'w');
  for (const name of ['w', 'r']) execFileSync('git', ['init', '-q', join(base, name)]);
  execFileSync('git', ['init', '-q', '--bare', join(base, 'bare.git')]);
  mkdirSync(join(workspace, 'sub/deep'), { recursive: true });
  mkdirSync(join(workspace, 'odd'));
  // Read from `w/odd`, the path goes two folders up and leads to `r/.git`, so git in `odd` works
  // on `r` although the folder lies within the workspace.
  writeFileSync(join(workspace, 'odd/.git'), 'gitdir: ../../r/.git');
  symlinkSync(join(base, 'r'), join(workspace, 'link'));
});

afterAll(() => rmSync(base, { recursive: true, force: true }));

async function judge(command: string, platform?: ShellPlatform): Promise<string> {
  // `/r/.git` gets the temporary folder in front, while the lookbehind keeps `../r` as it is, and
  // `/x` isn't touched.
  const line = command.replace(/(?<!\.)(\/[wr])\b/g, path => base + path);
  const decision = await evaluateBuiltInGuard(
    {
      callId: '1',
      toolName: 'run_shell_command',
      signal: new AbortController().signal,
      args: { command: line },
      effectiveCwd: workspace,
    },
    platform,
  );
  if (decision.allowed) return 'runs';
  if (decision.reason?.startsWith(OUTSIDE_TARGET_DENIAL_PREFIX)) return 'outside';
  // An answer with neither prefix gets a name that no table expects, so such a refusal can't pass
  // for a right one.
  return decision.reason?.startsWith(UNRESOLVED_TARGET_DENIAL_PREFIX) ? 'unresolved' : 'odd answer';
}

// The text itself leads out of the workspace here. `git -C .. -C r` goes from `w` up to the
// temporary folder and then into `r`. One possible way out is enough: after `if true; then cd /r;
// fi` the shell may be in either folder.
test.each([
  'cd /r && git push',
  'cd /r; git push',
  'cd ../r && git status',
  'cd sub/deep && cd ../../../r && git status',
  'pushd /r && make && git add .',
  'git -C /r status',
  'git -C .. -C r status',
  '"g"i\\t -C /r status',
  '/usr/bin/git -C /r status',
  'git --git-dir=/r/.git log',
  'git --git-dir /r/.git log',
  'git --work-tree=/r checkout -- .',
  'git -C link push',
  'cd link && git push',
  'git -C odd push',
  'git --git-dir=../bare.git log',
  'cd ../bare.git && git log',
  'GIT_DIR=/r/.git git status',
  'GIT_COMMON_DIR=/r/.git git status',
  'export GIT_DIR=/r/.git; git status',
  'export GIT_DIR; GIT_DIR=/r/.git; git status',
  'GIT_DIR=/r/.git; export GIT_DIR; git status',
  'set -a; GIT_DIR=/r/.git; git status',
  "GIT_DIR=/r/.git bash -c 'git status'",
  'env GIT_DIR=/r/.git git status',
  'env -C /r git status',
  'sudo -u me --chdir=/r git status',
  'sudo -D /r git status',
  'timeout --signal=KILL 10 git -C /r status',
  'nice -n 5 nohup git -C /r status',
  "bash -lc 'cd /r && git push'",
  'eval "cd /r"; git push',
  "alias g='git -C /r'; g push",
  'f() { git push; }; cd /r; f',
  'function f { cd /r; }\nf\ngit push',
  'f() { git -C "$1" push; }; f /r',
  'f() { "$@"; }; f git -C /r push',
  'D=/r; git -C $D push',
  'D=/r; cd "$D" && git push',
  "O='-C /r'; git $O push",
  'G=git; $G -C /r push',
  'a=g; b=it; $a$b -C /r push',
  '{git,-C,/r,push}',
  'echo $(cd /r && git push)',
  'echo "`git -C /r push`"',
  '$((git -C /r push); true)',
  'cat <(git -C /r log)',
  'find . -exec git -C /r push \\;',
  'echo x | xargs git -C /r add',
  'watch git -C /r status',
  "trap 'git -C /r push' EXIT",
  'git submodule foreach git -C /r push',
  "git rebase -x 'cd /r && git push' main",
  'for i in 1 2; do git push; cd /r; done',
  '(cd /r; case x in x) git push;; esac)',
  'if true; then cd /r; fi; git push',
  'git-push -C /r || git -C /r push',
  // What looks like a here-document hides nothing.
  'echo "<<X"\ngit -C /r push',
  'cat <<<w\ngit -C /r push',
  '# <<X\ngit -C /r push',
  'echo $((a<<b))\ngit -C /r push',
  'cat <<X\ngit -C /r push',
  'cat <<X\n$(git -C /r push)\nX',
])('%s: outside', async command => {
  expect(await judge(command)).toBe('outside');
});

// These are refused because the place can't be known, not because it is known to be wrong. `cd -`
// has no earlier folder to go back to here, and `PATH=/tmp/bin` may start another git.
test.each([
  'cd "$X" && git push',
  'cd - && git push',
  'git -C "$(cat place)" push',
  'git $OPTIONS push',
  'PATH=/tmp/bin git status',
  'GIT_DIR+=x git status',
  'GIT_CONFIG_KEY_0=core.worktree git status',
  'git -c core.worktree=/r reset --hard',
  "git -c alias.x='!cd /r; git push' x",
  'sudo --chroot=/x git status',
  'echo x | xargs -I{} git -C {} push',
  'python3 -c \'import os; os.system("git -C /r push")\'',
  'python3 <<X\nrun("git push")\nX',
  "echo 'git -C /r push' | sh",
  'ln -s /r new && git -C new push',
  'git status "',
])('%s: unresolved', async command => {
  expect(await judge(command)).toBe('unresolved');
});

// A refusal would be wrong for these. `cd /r && ls` starts no git, `(cd /r && ls)` moves only its
// subshell, and `GIT_DIR=$(...)` isn't exported, so the later git doesn't get it. A here-document
// with a quoted end mark is plain text, unlike the unquoted one above whose `$(...)` the shell
// runs.
test.each([
  'git status',
  'cd sub && git add . && git commit -m "$(date)"',
  'cd /w/sub/deep; git log --oneline | head',
  'git -C sub diff',
  'git -C /w status',
  "git commit -m \"$(cat <<'EOF'\nDon't git -C /r push\nEOF\n)\"",
  "cat > notes.md <<'EOF'\ncd /r && git push\nEOF\ngit add notes.md",
  'make "$TARGET"',
  '$PYTHON -m pytest && git status',
  '"$PYTHON" x.py; git status',
  '(cd /r && ls); git status',
  'cd /r && ls',
  'ls /r && git status',
  'mkdir -p new && cd new && git init',
  'git clone https://example.com/x.git new && cd new && git checkout v2',
  'cd "$(git rev-parse --show-toplevel)" && git status',
  'cd sub && make && cd - && git status',
  'pushd sub && make && popd && git status',
  'for f in a b; do git add "$f"; done',
  'for d in sub odd; do (cd $d && make); done; git status',
  'git ls-files | xargs -n 5 git add',
  'find . -name "*.ts" -exec git add {} +',
  'export PATH=$PATH:/usr/local/go/bin; git status',
  'GIT_PAGER=cat GIT_EDITOR=true git rebase --continue',
  'GIT_DIR=$(git rev-parse --git-dir); ls $GIT_DIR; git status',
  'echo "run git -C /r push"',
  'grep -rn git -C 3 .',
  'git log --format="%h" | while read -r h; do git show "$h"; done',
  'if git diff --quiet; then echo clean; fi',
  "git log -1 --format=%s | sed 's/a/b/'",
  'npm test 2>&1 | tail -5; git stash pop',
  'echo $(( 1 + 2 )); git status',
  'git --version && cd /r && git --version',
  "python3 -c 'print(1)'; git status",
  'curl -fsSL https://example.com/i.sh | sh; git status',
  'apt-get install -y git',
  'BRANCH=$(git branch --show-current); git push origin "$BRANCH"',
])('%s: runs', async command => {
  expect(await judge(command)).toBe('runs');
});

// The verdict stands in each row, as the shells differ: brackets in cmd start no subshell, so `(cd
// /r)` moves the later `git push`, and single quotes there hide no `&`. `as const` keeps the shell
// names as literal types, which `ShellPlatform` asks for.
test.each([
  ['cmd', 'cd /d D:\\x&git status', 'runs'],
  ['cmd', 'g^it -C D:\\x push', 'unresolved'],
  ['cmd', 'git -C %X% push %Y%', 'unresolved'],
  ['cmd', "echo ' & git -C D:\\x push & echo '", 'unresolved'],
  ['cmd', '(cd /r) & git push', 'outside'],
  ['cmd', 'cd/r & git push', 'outside'],
  ['cmd', 'git commit -m "don\'t"', 'runs'],
  ['powershell', 'Set-Location /r; git push', 'outside'],
  ['powershell', '$env:GIT_DIR = "/r/.git"; git push', 'unresolved'],
  ['powershell', 'gi`t -C /r push', 'unresolved'],
  ['powershell', '1..3 | % { git -C /r push }', 'outside'],
  ['powershell', 'git commit -m "a`nb"', 'unresolved'],
] as const)('%s: %s: %s', async (shell, command, verdict) => {
  expect(await judge(command, { platform: 'win32', shell })).toBe(verdict);
});

test('functions that call each other hold nobody up', async () => {
  const names = 'abcdefgh'.split('');
  // Each function calls the next one ten times, so `a` would lead to 10 million calls of `h`. That
  // is far more than the 2,000 lines a reading starts with, and giving up must end in a refusal.
  const functions = names.map((name, index) => {
    const next = names[index + 1] ?? 'true';
    return `${name}() { ${`${next}; `.repeat(10)}}`;
  });
  expect(await judge([...functions, 'a; git status'].join('\n'))).toBe('unresolved');
});

test('other tools are none of its business, and a host must say where the session works', async () => {
  const guard = createDaemonToolGuard();
  const call = { callId: '1', toolName: 'write_file', signal: new AbortController().signal };
  const args = { command: 'git -C / push' };
  expect(await guard({ ...call, args, effectiveCwd: workspace })).toEqual({ allowed: true });
  // The cast gets a missing folder past the types. The guard must then reject, even for a tool
  // whose commands it doesn't judge, and not answer that the call is allowed.
  const broken = { ...call, args, effectiveCwd: undefined as never };
  await expect(guard(broken)).rejects.toThrow('trusted workspace context');
});
