/*
 * Calls the rules around the daemon's channels directly with small values: which names and
 * selections count, which workers start anew, what address and environment a worker gets, and how
 * secrets are compared, hidden and restored. Several tests feed the result of one function into
 * the next, as in the round trip of a channel entry through hiding, restoring and checking. Prompt
 * authorizations outlast the call that registers them, so their test asks, revokes and asks again.
 */
import type { ManagementField } from '@tarn-code/channel-base/channelPlugin';
import { expect, test } from 'vitest';
import { isOwnAddress, validateDaemonWorkerUrl } from '../../channels/worker/daemonUrl.ts';
import { classifyWebhookTaskValidationError } from '../../channels/worker/webhookTasks.ts';
import { readDaemonWorkerEnv } from '../../channels/worker/workerEnv.ts';
import { isWithinPayloadDepth } from '../routes/services/channelWebhooks.ts';
import { parseInstanceName } from './channelRequests.ts';
import { normalizeServeChannelSelection, resolveGroups } from './channelSelection.ts';
import { hideSensitiveValues, restoreHiddenValues } from './hiddenValues.ts';
import { assertManagedConfig } from './managedConfig.ts';
import { matchesWebhookSecret } from './webhookAuth.ts';
import { createWorkerEnv } from './workers/channelWorkerEnv.ts';
import {
  isChannelWorkerPromptAuthorized,
  registerChannelWorkerPromptAuthorization,
  revokeChannelWorkerPromptAuthorization,
} from './workers/channelWorkerPromptAuthorization.ts';
import {
  assertChannelWorkerDaemonUrlIsLocal,
  formatChannelWorkerDaemonUrl,
} from './workers/workerDaemonUrl.ts';
import { planReconcile } from './workers/workerReconcile.ts';

// The refused names would break as a folder or file name somewhere: separators, Windows device
// names with or without an extension, a trailing dot, a lone surrogate that UTF-8 can't encode. 75
// robots are 150 UTF-16 units but 300 bytes.
test.each([
  ['team', true],
  ['团队.1', true],
  [' all ', false],
  ['..', false],
  ['a/b', false],
  ['a\\b', false],
  ['__proto__', false],
  ['CON', false],
  ['nul.txt', false],
  ['end.', false],
  ['a\nb', false],
  ['\ud800', false],
  ['🤖'.repeat(75), false],
])('the name %j of a channel: %s', (name, isValid) => {
  const parse = () => parseInstanceName(name);
  // The very same text has to come back, so a name is never trimmed or normalized into another
  // one.
  if (isValid) expect(parse()).toBe(name);
  else expect(parse).toThrow('portable path components');
});

test('each workspace runs its own channels, and a name has to be clear', () => {
  const a = { workspaceCwd: '/a', channels: ['team', 'one'], startupNames: ['one'] };
  const b = { workspaceCwd: '/b', channels: ['team'], startupNames: [] };
  const choose = (...names: string[]) => {
    // Without names the normalizer returns nothing, and the startup names of each workspace
    // decide.
    const selection = normalizeServeChannelSelection(names) ?? { mode: 'settings' };
    return resolveGroups(selection, [a, b]).map(each => [each.workspaceCwd, ...each.channels]);
  };
  // Names are trimmed and repeated ones merged before the check for mixing, so two spellings of
  // "all" pass where "all" with "one" fails below.
  expect(choose('all', ' all ')).toEqual([
    ['/a', 'team', 'one'],
    ['/b', 'team'],
  ]);
  expect(choose('one')).toEqual([['/a', 'one']]);
  // "/b" has no startup names, so it drops out of the result instead of showing up with an empty
  // list.
  expect(choose()).toEqual([['/a', 'one']]);
  // Both workspaces have "team", so the error lists the two folders between which the name can't
  // decide.
  expect(() => choose('team')).toThrow('/a, /b');
  expect(() => choose('nobody')).toThrow('No workspace has a channel "nobody"');
  expect(() => choose('all', 'one')).toThrow('cannot be combined');
  expect(() => choose(' ')).toThrow('non-empty');
});

test('only workers whose channels have changed are started anew', () => {
  const running = new Map([
    ['/a', ['x', 'y']],
    ['/b', ['z']],
    ['/c', ['z']],
  ]);
  const [a, b] = [
    { workspaceCwd: '/a', channels: ['y', 'x'] },
    { workspaceCwd: '/b', channels: ['z', 'new'] },
  ];
  // "/a" runs x and y and wants y and x: order doesn't count, so it stays. "/b" gains a channel
  // and is in both lists, "/c" is no longer wanted and is only stopped.
  expect(planReconcile(running, [a, b])).toEqual({ stop: ['/b', '/c'], start: [b] });
  // The callback forces a new start for a workspace whose channels are the same.
  expect(planReconcile(running, [a], cwd => cwd === '/a').start).toEqual([a]);
});

test.each([
  ['127.0.0.1', 'http://127.0.0.1:80'],
  ['0.0.0.0', 'http://127.0.0.1:80'],
  ['0', 'http://127.0.0.1:80'],
  ['::', 'http://[::1]:80'],
  ['::ffff:0.0.0.0', 'http://127.0.0.1:80'],
  ['localhost', 'http://localhost:80'],
])('a worker of a daemon on %s asks %s', (hostname, url) => {
  const listener = { hostname, port: 80, hasTls: false };
  expect(formatChannelWorkerDaemonUrl(listener, true)).toBe(url);
  expect(() => assertChannelWorkerDaemonUrlIsLocal(url, hostname)).not.toThrow();
});

test('the token of the daemon goes to no other machine', () => {
  // This address is from a range reserved for documentation, so no machine running the test should
  // have it.
  expect(isOwnAddress('203.0.113.7')).toBe(false);
  expect(isOwnAddress('localhost.example')).toBe(false);
  expect(() => validateDaemonWorkerUrl('ftp://127.0.0.1')).toThrow('http(s) loopback');
  expect(() => validateDaemonWorkerUrl('nonsense')).toThrow('valid URL');
  const scoped = 'http://[fe80::1%eth0]:80';
  expect(() => assertChannelWorkerDaemonUrlIsLocal(scoped, 'fe80::1%eth0')).toThrow('zone-scoped');
  expect(() => assertChannelWorkerDaemonUrlIsLocal('http://a.example:80', 'a.example')).toThrow(
    'no local URL',
  );
});

test('a worker gets what it needs and leaves none of it to others', () => {
  const env = createWorkerEnv({
    baseEnv: { TARN_SERVER_TOKEN: 'a', TARN_DAEMON_TOKEN: 'b', BOT: 'c' },
    daemonUrl: 'http://127.0.0.1:1',
    daemonToken: undefined,
    workspaceCwd: '/a',
    promptAuthorization: 'd',
  });
  // Looks for values that are exactly "a" or "b". Both server tokens of the base environment must
  // be gone, while the bot's own "c" may stay.
  expect(JSON.stringify(env)).not.toMatch(/"[ab]"/);
  // With one variable missing the read fails, yet the comparison below finds the others gone:
  // reading removes them from the object it was given, even when it throws. The two expectations
  // can't change places.
  delete env['TARN_DAEMON_WORKSPACE'];
  expect(() => readDaemonWorkerEnv(env)).toThrow('TARN_DAEMON_WORKSPACE');
  const left = { BOT: 'c', TARN_CODE_NO_RELAUNCH: 'true', TARN_CODE_SERVE: '1' };
  expect(env).toEqual(left);
});

test('the proof of a worker counts for its workspace, as long as it runs', () => {
  registerChannelWorkerPromptAuthorization('token', '/a');
  const judge = () => ['/a', '/b'].map(cwd => isChannelWorkerPromptAuthorized('token', cwd));
  expect(judge()).toEqual([true, false]);
  revokeChannelWorkerPromptAuthorization('token');
  expect(judge()).toEqual([false, false]);
  expect(isChannelWorkerPromptAuthorized(undefined, '/a')).toBe(false);
});

// The code is chosen by the wording of the message, so rewording an error can change what a caller
// gets. An empty channel name doesn't fit the pattern and ends in the general code.
test.each([
  ['Webhook tasks require unattended approval mode.', 'channel_webhook_target_unavailable'],
  ['Unknown webhook target "x" for source "y".', 'channel_webhook_invalid_task'],
  ['Channel "a" is not running.', 'channel_worker_unavailable'],
  ['Channel "" is not running.', 'channel_webhook_enqueue_failed'],
])('%s -> %s', (message, code) => {
  expect(classifyWebhookTaskValidationError(new Error(message))).toBe(code);
});

// Two empty texts are equal and still refused: a source without a secret must not be opened by an
// empty one.
test.each([
  ['secret', 'secret', true],
  ['secreT', 'secret', false],
  ['', '', false],
  [undefined, 'secret', false],
  ['secret', undefined, false],
])('the secret %j against %j: %s', (given, expected, isRight) => {
  expect(matchesWebhookSecret(given, expected)).toBe(isRight);
});

test('a payload is measured however deep it is', () => {
  let deep: object = {};
  // Built in a loop, since a recursive walk down 100,000 levels would overflow the stack. The
  // measuring has to give up at its limit for the same reason.
  for (let level = 0; level < 100_000; level++) deep = { deep };
  expect(isWithinPayloadDepth(deep, 20)).toBe(false);
  // The outermost object is the first level, so a limit of 1 allows no object inside it.
  expect(isWithinPayloadDepth({ a: 1 }, 1)).toBe(true);
  expect(isWithinPayloadDepth({ a: { b: 1 } }, 1)).toBe(false);
});

test('a client changes what the form has, and keeps the rest without seeing its secrets', () => {
  const fields: ManagementField[] = [
    { key: 'botToken', label: '', kind: 'secret', required: true },
    { key: 'policy', label: '', kind: 'enum', options: [{ value: 'open' }] },
  ];
  // "hooks" is in no form field, so it passes only while it equals what is stored. That is why the
  // markers have to be turned back before the check.
  const stored = { type: 'x', botToken: 't', hooks: { a: { secret: 's', chat: 1 } } };
  const seen = hideSensitiveValues(stored.hooks);
  expect(JSON.stringify(seen)).not.toContain('"s"');
  const back = { ...stored, hooks: restoreHiddenValues(seen, stored.hooks) };
  expect(back).toEqual(stored);
  // Each case lays one change over an entry that passes by itself, so the error can only come from
  // that change.
  const check = (entry: object) => () => assertManagedConfig({ ...back, ...entry }, stored, fields);
  expect(check({ policy: 'open' })).not.toThrow();
  expect(check({ policy: 'shut' })).toThrow('must be one of open');
  expect(check({ botToken: '' })).toThrow('"botToken" is required');
  expect(check({ hooks: {} })).toThrow('"hooks" is not manageable');
  expect(check({ approvalMode: 'yolo' })).toThrow('not manageable');
  // Moves the marker from "a" to "b". Nothing is stored under "b", so the marker stays and the
  // secret can't be copied to another place.
  const forged = restoreHiddenValues({ b: seen }, stored.hooks);
  expect(JSON.stringify(forged)).not.toContain('"s"');
  // JSON.parse makes "__proto__" a key of its own; in an object literal it would set the
  // prototype, and the check would have nothing to find.
  expect(check(JSON.parse('{"other":{"__proto__":1}}'))).toThrow('reserved key');
});
