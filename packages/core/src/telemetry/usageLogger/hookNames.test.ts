import { expect, test } from 'vitest';
import { sanitizeHookName } from './hookNames.ts';

test.each([
  [undefined, 'unknown-command'],
  ['   ', 'unknown-command'],
  ['make lint', 'make'],
  ['/usr/local/bin/check.sh --all', 'check.sh'],
  ['C:\\tools\\run.bat fast', 'run.bat'],
  ['/home/me/scripts/', 'unknown-command'],
  ['API_TOKEN=abc make lint', 'make'],
  ['API_TOKEN="a b" MODE=x make lint', 'make'],
  ['API_TOKEN=abc', 'unknown-command'],
  ['"/home/me/My Project/check.sh" --all', 'check.sh'],
  ['https://user:key@hooks.example/T0/secret?key=x', 'hooks.example'],
])('%j becomes %s', (name, sent) => {
  expect(sanitizeHookName(name)).toBe(sent);
});
