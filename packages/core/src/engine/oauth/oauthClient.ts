/*
 * Gives a generator its access token and sends the refresh request when the shared manager wants
 * one. Control goes both ways: getAccessToken passes this client to the manager, which may call
 * refresh and hands loaded or renewed tokens back through setCredentials. Signing out removes the
 * stored file and then empties the manager's memory.
 */
import { rm } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import {
  getOAuthCredentialsPath,
  type OAuthCredentials,
  SignInRequiredError,
} from './oauthCredentials.ts';
import { postOAuthForm, readText, toCredentials } from './oauthService.ts';
import { SharedTokenManager } from './sharedTokenManager.ts';

/** Asks for an access token on behalf of one generator. All clients share the process's manager. */
export class TarnOAuth2Client {
  readonly sharedManager = SharedTokenManager.getInstance();
  private credentials: Partial<OAuthCredentials> = {};

  setCredentials(credentials: Partial<OAuthCredentials>): void {
    this.credentials = credentials;
  }

  getCredentials(): Partial<OAuthCredentials> {
    return this.credentials;
  }

  async getAccessToken(): Promise<{ token?: string }> {
    try {
      const { access_token: token } = await this.sharedManager.getValidCredentials(this);
      return { token };
    } catch (error) {
      // A missing sign-in ends here too, so callers have to look for an absent token instead of
      // catching an error.
      logger.warn('Failed to get access token from shared manager:', error);
      return {};
    }
  }

  /** Every refresh token can be spent once: the answer holds the next one. */
  async refresh(credentials: OAuthCredentials): Promise<OAuthCredentials> {
    const { ok, status, body } = await postOAuthForm('tokenUrl', {
      grant_type: 'refresh_token',
      refresh_token: credentials.refresh_token,
    });
    if (ok) return toCredentials(body, credentials);
    const code = readText(body['error']);
    // This error alone ends the sign-in: the manager then forgets the credentials. Any other, such
    // as a 503, leaves the file in place.
    if (code === 'invalid_grant') throw new SignInRequiredError();
    const message = `The sign-in could not be renewed${code ? `: ${code}` : ''}`;
    throw Object.assign(new Error(message), { status });
  }
}

export async function clearCachedCredentialFile(): Promise<void> {
  try {
    await rm(getOAuthCredentialsPath());
    logger.debug('Cached Tarn credentials cleared successfully.');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return;
    logger.warn('Warning: Failed to clear cached Tarn credentials:', error);
  }
}

/** Signs out. */
export async function clearTarnCredentials(): Promise<void> {
  // A failed removal is logged, not thrown, so the memory is emptied in either case.
  await clearCachedCredentialFile();
  SharedTokenManager.getInstance().clearCache();
}

const logger = createDebugLogger('OAUTH');
