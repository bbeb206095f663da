import {
  LOAD_UPDATES_METHOD,
  PROMPT_CANCEL_METHOD,
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
  SESSION_HISTORY_METHODS,
  SET_PERMISSION_RULES_METHOD,
  SETTINGS_EXT_METHODS,
  TODO_STOP_GUARD_QUEUE_RELEASE_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import type { TarnAgent } from '../tarnAgent.ts';
import { EXT_HANDLERS } from './handlers.ts';

const files = useTestHome();

test('there is an answer to each method that the agent may be asked', () => {
  const methods = [
    ...Object.values(SERVE_CONTROL_EXT_METHODS).filter(name => !name.startsWith('tarn/client/')),
    ...Object.values({ ...SERVE_STATUS_EXT_METHODS, ...SETTINGS_EXT_METHODS }),
    ...Object.values(SESSION_HISTORY_METHODS),
    LOAD_UPDATES_METHOD,
    PROMPT_CANCEL_METHOD,
    SET_PERMISSION_RULES_METHOD,
    TODO_STOP_GUARD_QUEUE_RELEASE_METHOD,
  ];
  expect(methods.filter(name => !Object.hasOwn(EXT_HANDLERS, name))).toEqual([]);
});

test.each([
  ['one that has read the list', { known: ['a', 'gone'] }, ['a', 'mine', 'theirs']],
  ['one that replaces it', {}, ['a', 'gone', 'mine']],
])('rules of %s', async (_client, more, expected) => {
  files.write(files.userFile, { permissions: { deny: ['a', 'theirs'] } });
  const params = { cwd: files.project, ruleType: 'deny', rules: ['a', 'gone', 'mine'], ...more };
  const agent = { sessions: new Map() } as unknown as TarnAgent;
  await EXT_HANDLERS[SET_PERMISSION_RULES_METHOD]?.(agent, params, new AbortController().signal);
  expect(JSON.parse(files.read(files.userFile)).permissions.deny).toEqual(expected);
});
