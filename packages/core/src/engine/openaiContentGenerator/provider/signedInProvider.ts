import type { RuntimeFetch } from '../../../utils/network/dispatchers.ts';
import { TarnOAuth2Client } from '../../oauth/oauthClient.ts';
import { LumeriOpenAICompatibleProvider } from './lumeriProvider.ts';

/** The maker's cloud for users who have signed in: a token that is renewed stands in for the key. */
export class SignedInLumeriProvider extends LumeriOpenAICompatibleProvider {
  private readonly oauthClient = new TarnOAuth2Client();

  protected override getApiKey(): () => Promise<string> {
    return () => this.getToken();
  }

  /** A token may end before its time. Then one more request is made with a new one. */
  protected override wrapFetch(fetch: RuntimeFetch): RuntimeFetch {
    const send = super.wrapFetch(fetch);
    return async (destination, init) => {
      const response = await send(destination, init);
      if (response.status !== 401) return response;
      const headers = new Headers(init?.headers);
      const refused = headers.get('authorization')?.replace(/^Bearer /i, '');
      await response.body?.cancel();
      headers.set('authorization', `Bearer ${await this.getToken(refused)}`);
      return send(destination, { ...init, headers });
    };
  }

  private async getToken(refused?: string): Promise<string> {
    const { sharedManager } = this.oauthClient;
    return (await sharedManager.getValidCredentials(this.oauthClient, refused)).access_token;
  }
}
