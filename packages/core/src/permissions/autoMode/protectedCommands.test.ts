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
  ['cat TARN.md', false],
  ['echo x 2>&1', false],
  ['cp a.txt b.txt', false],
  ['echo x > /h/notes.txt', false],
  ['npm test', false],
] as const)('%s: looked at again %s', ([command, isForced]) => {
  vi.stubEnv('TARN_HOME', '/h');
  const context = { toolName: 'run_shell_command', command };
  expect(shouldForceAutoModeReviewForAllow(context, '/work')).toBe(isForced);
});

test.for([
  ['/h/settings.local.json', true],
  ['/h/.mcp.json', true],
  ['/h/notes.txt', false],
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
