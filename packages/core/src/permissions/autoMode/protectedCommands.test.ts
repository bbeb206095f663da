import { afterEach, expect, test, vi } from 'vitest';
import { rawFlagValue, shouldForceAutoModeReviewForAllow } from './protectedCommands.ts';

afterEach(() => vi.unstubAllEnvs());

test.for([
  ['echo x >> .tarn/settings.json', true],
  ["echo x >'/h/hooks/x.sh'", true],
  ['sed -i s/a/b/ TARN.md', true],
  ['sed -n p TARN.md', false],
  ['cp a "$TARGET"', true],
  ['tar xf a.tar -C/h/skills', true],
  ['tee .git/hooks/pre-commit < a', true],
  ["sed -n 'w .tarn/settings.json' a", true],
  ['git log --output=.tarn/settings.json', true],
  ['git format-patch -o .git/hooks HEAD~1', true],
  // A rule for git covers what its words say.
  ['x=reset; git $x --hard', true],
  ['m=--hard; git reset "$m"', true],
  ["git -c alias.x='reset --hard' x", true],
  ["git -c core.fsmonitor='rm a' status", true],
  ['git config core.hooksPath hooks', true],
  ['git bisect run ./test.sh', true],
  ['git -c core.pager=cat log -1', false],
  ['git config user.name', false],
  ['git commit -m "$(date)"', false],
  ['git push origin "$BRANCH"', false],
  ['git log --format=%s -- "$FILE"', false],
  ['cat TARN.md', false],
  ['echo x 2>&1', false],
  ['cp a.txt b.txt', false],
  ['echo x > /h/tmp/notes.txt', false],
  ['npm test', false],
] as const)('%s: looked at again %s', ([command, isForced]) => {
  vi.stubEnv('TARN_HOME', '/h');
  const context = { toolName: 'run_shell_command', command };
  expect(shouldForceAutoModeReviewForAllow(context, '/work')).toBe(isForced);
});

test.for([
  ['/h/settings.local.json', true],
  ['/h/.mcp.json', true],
  ['/h/notes.txt', true],
  ['/h/scratch/app/a.ts', false],
  ['docs/TARN.md', true],
] as const)('writing %s: looked at again %s', ([filePath, isForced]) => {
  vi.stubEnv('TARN_HOME', '/h');
  expect(shouldForceAutoModeReviewForAllow({ toolName: 'write_file', filePath })).toBe(isForced);
});

test('a flag has its value only with its own command', () => {
  expect(rawFlagValue('-C/h/skills', 'tar xf a -C/h/skills')).toBe('/h/skills');
  expect(rawFlagValue('-C/h/skills', 'git -C/h/skills log')).toBeUndefined();
  expect(rawFlagValue('--output=a', 'patch --output=a')).toBe('a');
});
