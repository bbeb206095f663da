import { expect, test } from 'vitest';
import { readHooks, restoreRedactedHookSecrets } from './hookSettings.ts';

test('secrets stay hidden and come back, in whatever form they were written', () => {
  const hook = { type: 'command', command: 'x', env: { TOKEN: 's3cret', PIN: 1234 } };
  const other = { type: 'http', url: 'https://h.test', headers: 's3cret' };
  const stored = { hooks: [hook, other] };
  const [shown] = readHooks({ hooks: { Stop: [stored] } }, 'user') as Array<{ hook: never }>;
  expect(JSON.stringify(shown)).not.toMatch(/s3cret|1234/);
  const restored = restoreRedactedHookSecrets(shown?.hook as never, stored);
  expect(restored.hooks[0]).toEqual(hook);
  expect(JSON.stringify(restored)).not.toContain('redacted');
});

test('a malformed hook leaves its number unused', () => {
  const fine = { hooks: [{ type: 'command', command: 'x' }] };
  const listed = readHooks({ hooks: { Stop: [fine, { hooks: [] }, fine] } }, 'user');
  expect(listed).toMatchObject([{ index: 0 }, { index: 2 }]);
});
