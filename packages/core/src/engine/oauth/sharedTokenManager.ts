/**
 * Keeps the tokens of the sign-in for this process. All processes of the user share one file, and a
 * refresh token can be spent only once, so they refresh in turn and look into the file first.
 */
import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { registerCleanup, registerSyncCleanup } from '../../runtime/exitCleanup.ts';
import { getErrorMessage, isNodeError } from '../../utils/errors/errors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { removeOwnLockSync, withFileLock } from '../../utils/files/fileLock.ts';
import type { TarnOAuth2Client } from './oauthClient.ts';
import {
  getOAuthCredentialsPath,
  isTokenValid,
  type OAuthCredentials,
  readStoredCredentials,
  SignInRequiredError,
  validateCredentials,
} from './oauthCredentials.ts';

export class TokenManagerError extends Error {
  override name = 'TokenManagerError';
  readonly code = 'FILE_ACCESS_ERROR';
}

export interface TokenManagerInfo {
  hasCredentials: boolean;
  credentialsExpired: boolean;
  isRefreshing: boolean;
  /** Milliseconds since the last look at the file. */
  cacheAge: number;
}

export class SharedTokenManager {
  private static instance: SharedTokenManager | undefined;

  private credentials: OAuthCredentials | undefined;
  private fileModTime = 0;
  private lastCheck = 0;
  private checkPromise: Promise<void> | undefined;
  private refreshPromise: Promise<OAuthCredentials> | undefined;
  /** The credentials in memory stood in the file. When it is gone, another process has signed out. */
  private wasInFile = false;
  private unregisterCleanup: (() => void) | undefined;

  static getInstance(): SharedTokenManager {
    SharedTokenManager.instance ??= new SharedTokenManager();
    return SharedTokenManager.instance;
  }

  /**
   * Never asks the user. `refusedToken` is one that the service doesn't accept any more, whatever
   * its date says.
   */
  async getValidCredentials(
    client: TarnOAuth2Client,
    refusedToken?: string,
  ): Promise<OAuthCredentials> {
    const isUsable = (it: OAuthCredentials | undefined): it is OAuthCredentials =>
      it !== undefined && isTokenValid(it) && it.access_token !== refusedToken;
    if (!isUsable(this.credentials)) await this.checkAndReloadIfNeeded(client);
    if (isUsable(this.credentials)) return this.credentials;
    this.refreshPromise ??= this.refresh(client, isUsable).finally(() => {
      this.refreshPromise = undefined;
    });
    return this.refreshPromise;
  }

  async checkAndReloadIfNeeded(client?: TarnOAuth2Client): Promise<void> {
    if (this.checkPromise) return this.checkPromise;
    const now = Date.now();
    if (this.refreshPromise || now - this.lastCheck < CHECK_INTERVAL_MS) return;
    this.checkPromise = this.performFileCheck(now, client).finally(() => {
      this.checkPromise = undefined;
    });
    return this.checkPromise;
  }

  /** For the time of a refresh, when every look counts. */
  async forceFileCheck(client?: TarnOAuth2Client): Promise<void> {
    try {
      const { mtimeMs } = await stat(getOAuthCredentialsPath());
      if (mtimeMs <= this.fileModTime) return;
      await this.reloadCredentialsFromFile(client);
      this.fileModTime = mtimeMs;
      this.lastCheck = Date.now();
    } catch (error) {
      this.fileModTime = 0;
      if (!isRefusedAccess(error)) return;
      this.credentials = undefined;
      throw new TokenManagerError(
        `Failed to access credentials file during refresh: ${getErrorMessage(error)}`,
        { cause: error },
      );
    }
  }

  async reloadCredentialsFromFile(client?: TarnOAuth2Client): Promise<void> {
    try {
      const value: unknown = JSON.parse(await readFile(getOAuthCredentialsPath(), 'utf8'));
      const credentials = readCredentials(value);
      if (credentials) client?.setCredentials(credentials);
      this.credentials = credentials;
      this.wasInFile = credentials !== undefined;
    } catch {
      // What can't be read holds no credentials.
      this.credentials = undefined;
    }
  }

  async saveCredentialsToFile(credentials: OAuthCredentials): Promise<void> {
    const path = getOAuthCredentialsPath();
    try {
      const made = mkdir(dirname(path), { recursive: true, mode: 0o700 });
      await this.withTimeout(made, SAVE_LIMIT_MS, 'File operation');
    } catch (error) {
      const message = `Failed to create credentials directory: ${getErrorMessage(error)}`;
      throw new TokenManagerError(message, { cause: error });
    }
    try {
      const options = { mode: 0o600, forceMode: true, noFollow: true, flush: true };
      await atomicWriteFile(path, JSON.stringify(credentials, null, 2), options);
      const { mtimeMs } = await this.withTimeout(stat(path), SAVE_LIMIT_MS, 'File operation');
      this.fileModTime = mtimeMs;
    } catch (error) {
      const message = `Failed to write credentials file: ${getErrorMessage(error)}`;
      throw new TokenManagerError(message, { cause: error });
    }
    this.credentials = credentials;
    this.wasInFile = true;
  }

  /** Takes over a new sign-in, in place of whatever there was. */
  async signedIn(credentials: OAuthCredentials): Promise<void> {
    await mkdir(dirname(getOAuthCredentialsPath()), { recursive: true, mode: 0o700 });
    await this.withRefreshLock(() => this.saveCredentialsToFile(credentials));
  }

  async withTimeout<T>(
    operation: Promise<T>,
    timeoutMs: number,
    operationName = 'Operation',
  ): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      const message = `${operationName} timed out after ${timeoutMs}ms`;
      timer = setTimeout(() => reject(new Error(message)), timeoutMs);
    });
    try {
      return await Promise.race([operation, late]);
    } finally {
      clearTimeout(timer);
    }
  }

  /** A process that ends in the middle of a refresh would let the others wait for its lock. */
  registerCleanupHandlers(): void {
    this.unregisterCleanup ??= registerSyncCleanup(removeOwnLock);
  }

  cleanup(): void {
    if (!this.unregisterCleanup) return;
    removeOwnLock();
    this.unregisterCleanup();
    this.unregisterCleanup = undefined;
  }

  /** Holds no secret and may be logged. */
  getDebugInfo(): TokenManagerInfo {
    const { credentials } = this;
    return {
      hasCredentials: credentials !== undefined,
      credentialsExpired: credentials !== undefined && !isTokenValid(credentials),
      isRefreshing: this.refreshPromise !== undefined,
      cacheAge: Date.now() - this.lastCheck,
    };
  }

  clearCache(): void {
    this.credentials = undefined;
    this.fileModTime = 0;
    this.lastCheck = 0;
    this.wasInFile = false;
  }

  private async performFileCheck(checkTime: number, client?: TarnOAuth2Client): Promise<void> {
    // First, so that a failing check is not repeated at once either.
    this.lastCheck = checkTime;
    try {
      const status = stat(getOAuthCredentialsPath());
      const { mtimeMs } = await this.withTimeout(status, CHECK_LIMIT_MS, 'File operation');
      if (mtimeMs <= this.fileModTime) return;
      await this.reloadCredentialsFromFile(client);
      this.fileModTime = mtimeMs;
    } catch (error) {
      this.fileModTime = 0;
      if (!isRefusedAccess(error)) return;
      this.credentials = undefined;
      throw new TokenManagerError(`Failed to access credentials file: ${getErrorMessage(error)}`, {
        cause: error,
      });
    }
  }

  private async refresh(
    client: TarnOAuth2Client,
    isUsable: (credentials: OAuthCredentials | undefined) => credentials is OAuthCredentials,
  ): Promise<OAuthCredentials> {
    // Without this look, a file that came a moment ago would be missed.
    await this.forceFileCheck(client);
    if (!this.credentials) throw new SignInRequiredError();
    return this.withRefreshLock(async () => {
      await this.forceFileCheck(client);
      if (this.wasInFile && !(await readStoredCredentials())) this.clearCache();
      const { credentials } = this;
      if (!credentials) throw new SignInRequiredError();
      if (isUsable(credentials)) return credentials;
      logger.debug('Refreshing the access token', this.getDebugInfo());
      try {
        return await this.renew(credentials, client);
      } catch (error) {
        if (error instanceof SignInRequiredError) await this.forget(credentials);
        throw error;
      }
    });
  }

  /**
   * The token is spent as soon as it is sent. A process that ended before the answer is stored would
   * sign the user out everywhere, so its end waits for that.
   */
  private async renew(
    spent: OAuthCredentials,
    client: TarnOAuth2Client,
  ): Promise<OAuthCredentials> {
    const renewal = client.refresh(spent).then(fresh => this.replace(spent, fresh, client));
    const isOver = registerCleanup(() => renewal);
    try {
      return await renewal;
    } finally {
      isOver();
    }
  }

  /** Signing out, or in again, doesn't wait for the answer of the service. It counts more. */
  private async replace(
    spent: OAuthCredentials,
    fresh: OAuthCredentials,
    client: TarnOAuth2Client,
  ): Promise<OAuthCredentials> {
    const stored = await readStoredCredentials();
    if (this.wasInFile && stored?.refresh_token !== spent.refresh_token) {
      this.clearCache();
      await this.forceFileCheck(client);
      if (!this.credentials) throw new SignInRequiredError();
      return this.credentials;
    }
    await this.saveCredentialsToFile(fresh);
    client.setCredentials(fresh);
    return fresh;
  }

  private async forget(refused: OAuthCredentials): Promise<void> {
    const stored = await readStoredCredentials();
    if (stored?.refresh_token === refused.refresh_token) {
      await rm(getOAuthCredentialsPath(), { force: true });
    }
    this.clearCache();
  }

  private withRefreshLock<T>(run: () => Promise<T>): Promise<T> {
    this.registerCleanupHandlers();
    return withFileLock(getOAuthCredentialsPath(), run, LOCK_LIMITS);
  }
}

const CHECK_INTERVAL_MS = 5_000;
const CHECK_LIMIT_MS = 3_000;
const SAVE_LIMIT_MS = 5_000;
const LOCK_LIMITS = { waitMs: 10_000, staleMs: 30_000 };
const logger = createDebugLogger('OAUTH');

function removeOwnLock(): void {
  removeOwnLockSync(getOAuthCredentialsPath());
}

function readCredentials(value: unknown): OAuthCredentials | undefined {
  try {
    return validateCredentials(value);
  } catch (error) {
    logger.warn(`Failed to validate credentials file: ${getErrorMessage(error)}`);
    return undefined;
  }
}

/** A missing file is no failure, and a slow disk is asked again later. */
function isRefusedAccess(error: unknown): boolean {
  return isNodeError(error) && error.code !== 'ENOENT';
}
