import { signIn } from './deviceFlow.ts';
import { TarnOAuth2Client } from './oauthClient.ts';
import { readStoredCredentials, SignInRequiredError } from './oauthCredentials.ts';

/** Without `mayAsk` only a sign-in that is stored counts; its token is looked at when it is needed. */
export async function ensureSignedIn(mayAsk: boolean): Promise<void> {
  if (!mayAsk) {
    if (!(await readStoredCredentials())) throw new SignInRequiredError();
    return;
  }
  const client = new TarnOAuth2Client();
  try {
    await client.sharedManager.getValidCredentials(client);
  } catch (error) {
    if (!(error instanceof SignInRequiredError)) throw error;
    await signIn();
  }
}
