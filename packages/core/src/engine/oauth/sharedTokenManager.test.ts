/*
 * Runs sign-in, refresh and sign-out against a test OAuth server and a credentials file in a test
 * home. Each test gets a new server, reached through the environment, and an emptied shared
 * manager. Managers made by startOther stand for other processes: they share the file and its
 * lock, but not their memory. The server's log tells the tests when to go on and shows which
 * requests were made.
 */
import { existsSync, lstatSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import {
  type OAuthServer,
  startOAuthServer,
} from '@tarn-code/testkit/oauthServer/startOAuthServer';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pollDeviceToken, signIn, TarnOAuthPollError, tarnOAuth2Events } from './deviceFlow.ts';
import { clearTarnCredentials, TarnOAuth2Client } from './oauthClient.ts';
import {
  getOAuthCredentialsPath,
  SignInRequiredError,
  validateCredentials,
} from './oauthCredentials.ts';
import { SharedTokenManager } from './sharedTokenManager.ts';

const home = useTestHome();
let service: OAuthServer;
let path: string;

beforeEach(async () => {
  service = await startOAuthServer();
  Object.assign(process.env, service.env);
  path = getOAuthCredentialsPath();
  // The instance outlives a test, and tokens left in it would be used in the next one.
  SharedTokenManager.getInstance().clearCache();
});
afterEach(async () => {
  // Done here so that the real clock also returns after a test that failed with a faked one.
  vi.useRealTimers();
  await service.close();
});

/** What another process would have. */
const startOther = () => ({ manager: new SharedTokenManager(), client: new TarnOAuth2Client() });

/**
 * An expiry_date of 1 passes validation, which refuses only zero and what isn't a number, although
 * such a token ran out in 1970.
 */
const VALID = { access_token: 'a', refresh_token: 'r', token_type: 'Bearer', expiry_date: 1 };

test.each([
  [null, 'Invalid credentials format'],
  [{ ...VALID, token_type: '' }, 'Invalid credentials: missing token_type'],
  [{ ...VALID, expiry_date: 0 }, 'Invalid credentials: missing expiry_date'],
  [{ ...VALID, expiry_date: '1' }, 'Invalid credentials: missing expiry_date'],
  [{ ...VALID, other: 1 }, undefined],
])('%j as credentials', (value, message) => {
  if (message) expect(() => validateCredentials(value)).toThrow(message);
  else expect(validateCredentials(value)).toBe(value);
});

test('many processes spend one refresh token', async () => {
  home.write(path, { ...service.issueExpired(), account: 'moss' });
  // Keeps the first refresh under way while the other managers queue for the lock.
  service.refreshDelayMs = 50;
  // The two calls within a manager share one refreshPromise. Between managers the lock decides:
  // the first one refreshes, and the other four find the new token in the file.
  const processes = Array.from({ length: 5 }, startOther);
  const credentials = await Promise.all(
    processes.flatMap(({ manager, client }) => [
      manager.getValidCredentials(client),
      manager.getValidCredentials(client),
    ]),
  );
  expect(new Set(credentials.map(it => it.access_token)).size).toBe(1);
  expect(service.log.map(entry => entry.kind)).toEqual(['refresh-asked', 'refreshed']);
  // The account stands only in the file written above; toCredentials carries it over into the
  // renewed credentials.
  expect(JSON.parse(home.read(path))).toMatchObject({ account: 'moss' });
  // The mask removes the bits for the file type and leaves the permissions.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(existsSync(`${path}.lock`)).toBe(false);

  // Served from memory now, until the service refuses the token.
  const [{ manager, client }] = processes as [ReturnType<typeof startOther>];
  const { access_token: old } = await manager.getValidCredentials(client);
  expect(service.log).toHaveLength(2);
  // Naming the token as refused makes it unusable although its date is still good, which forces a
  // second refresh.
  expect((await manager.getValidCredentials(client, old)).access_token).not.toBe(old);
  expect(service.tokensUsedTwice).toEqual([]);
});

test('signing out in one process ends the sign-in of the others at their next refresh', async () => {
  home.write(path, service.issueExpired());
  const { manager, client } = startOther();
  const { access_token: token } = await manager.getValidCredentials(client);
  await clearTarnCredentials();
  // The token in memory is still valid, so the file isn't looked at.
  expect((await manager.getValidCredentials(client)).access_token).toBe(token);
  // Now the manager looks under the lock: wasInFile is set but the file is gone, so it clears its
  // memory and sends no refresh.
  await expect(manager.getValidCredentials(client, token)).rejects.toThrow(SignInRequiredError);
  expect(existsSync(path)).toBe(false);
});

test('signing out while a refresh is under way counts', async () => {
  home.write(path, service.issueExpired());
  service.refreshDelayMs = 100;
  const { manager, client } = startOther();
  const refresh = manager.getValidCredentials(client);
  // Keeps the rejection from counting as unhandled while the test waits for other things.
  refresh.catch(() => {});
  await service.waitForLog('refresh-asked');
  await clearTarnCredentials();
  // The answer comes after the sign-out. The file no longer holds the spent token, so replace
  // drops the new one instead of storing it.
  await expect(refresh).rejects.toThrow(SignInRequiredError);
  expect(existsSync(path)).toBe(false);
});

test('only a refused refresh token removes the credentials', async () => {
  home.write(path, { ...service.issueExpired(), refresh_token: 'unknown' });
  const { env } = service;
  process.env['TARN_OAUTH_TOKEN_URL'] = 'http://127.0.0.1:9/token';
  const { manager, client } = startOther();
  // A failed connection says nothing about the refresh token, so the file has to stay.
  await expect(manager.getValidCredentials(client)).rejects.not.toThrow(SignInRequiredError);
  expect(existsSync(path)).toBe(true);
  Object.assign(process.env, env);
  await expect(manager.getValidCredentials(client)).rejects.toThrow(SignInRequiredError);
  expect(existsSync(path)).toBe(false);
});

test('the file is looked at every five seconds, and read when it has changed', async () => {
  // Only Date is faked; timers stay real, so the time limits on file access run as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { manager, client } = startOther();
  const look = async () => {
    // Both calls share one check. The client goes with the first, because only the call that
    // starts the check passes its client on.
    await Promise.all([manager.checkAndReloadIfNeeded(client), manager.checkAndReloadIfNeeded()]);
    return manager.getDebugInfo().hasCredentials;
  };
  expect(await look()).toBe(false);
  home.write(path, VALID);
  // The file exists by now, but the last look was less than 5,000 ms ago.
  expect(await look()).toBe(false);
  vi.advanceTimersByTime(5_001);
  expect(await look()).toBe(true);
  expect(client.getCredentials()).toEqual(VALID);

  rmSync(path);
  vi.advanceTimersByTime(5_001);
  // A missing file only sets fileModTime back to 0; the credentials in memory stay.
  expect(await look()).toBe(true);
  home.write(path, 'broken');
  vi.advanceTimersByTime(5_001);
  // After that reset any file counts as newer, so this one is read, and its broken JSON empties
  // the memory.
  expect(await look()).toBe(false);
});

test('a link in the place of the file is never followed', async () => {
  home.write('target', 'mine');
  home.write(path, '');
  // Writing and removing the file leaves its folder behind, which symlinkSync needs.
  rmSync(path);
  symlinkSync(join(home.project, 'target'), path);
  await expect(new SharedTokenManager().saveCredentialsToFile(VALID)).rejects.toMatchObject({
    code: 'FILE_ACCESS_ERROR',
    message: expect.stringMatching(/^Failed to write credentials file: /),
  });
  expect(home.read('target')).toBe('mine');
  expect(lstatSync(path).isSymbolicLink()).toBe(true);
});

test('the user confirms a code, and the tokens are stored', async () => {
  const notices: unknown[] = [];
  tarnOAuth2Events.once('auth-uri', notice => notices.push(notice));
  const signedIn = signIn();
  // Confirming only after polls were logged makes signIn go through pending answers first.
  await service.waitForLog('poll', 2);
  service.confirm();
  const { access_token: token } = await signedIn;
  // The device code, the verifier and the interval must not be in the notice, and toEqual would
  // fail on them.
  expect(notices).toEqual([
    {
      user_code: 'MOSS-FERN',
      verification_uri: expect.any(String),
      verification_uri_complete: expect.stringContaining('user_code=MOSS-FERN'),
      expires_at: expect.any(Number),
    },
  ]);
  expect(await new TarnOAuth2Client().getAccessToken()).toEqual({ token });
});

test('a network that fails for a moment does not end the sign-in', async () => {
  const signedIn = signIn();
  await service.waitForLog('poll');
  process.env['TARN_OAUTH_TOKEN_URL'] = 'http://127.0.0.1:9/token';
  const polls = service.log.length;
  // Leaves time for polls to fail; each failure doubles the wait before the next.
  await new Promise(resolve => setTimeout(resolve, 250));
  Object.assign(process.env, service.env);
  service.confirm();
  expect((await signedIn).access_token).toMatch(/^access-/);
  expect(service.log.length).toBeGreaterThan(polls);
});

test('signing in can be cancelled, and a refused poll says why', async () => {
  const signedIn = signIn();
  signedIn.catch(() => {});
  await service.waitForLog('poll');
  // The abort reaches the pause between polls as well as a request under way, since both take the
  // signal.
  tarnOAuth2Events.emit('auth-cancel');
  await expect(signedIn).rejects.toMatchObject({ name: 'AbortError' });
  await expect(pollDeviceToken('x', 'y')).rejects.toMatchObject({
    status: 400,
    message: 'Device token poll failed: invalid_grant - (no description)',
  });
  expect(new TarnOAuthPollError().message).toBe(
    'Device token poll failed: Unknown error - (no description)',
  );
});
