import { getErrorMessage } from '../../utils/errors/errors.ts';
import { createGoogleAuth } from '../../utils/network/googleAuth.ts';

/** Tokens of the machine's own cloud account, for those who use no key. */
export function createApplicationTokenSource(): () => Promise<string> {
  let auth: ReturnType<typeof createGoogleAuth> | undefined;
  return async () => {
    auth ??= createGoogleAuth(SCOPE);
    try {
      // Renews it when needed.
      const token = await (await auth).getAccessToken();
      if (token) return token;
    } catch (error) {
      // The library sends the user to a page for programmers.
      if (!getErrorMessage(error).startsWith('Could not load the default credentials')) throw error;
    }
    throw new Error(NO_TOKEN);
  };
}

const NO_TOKEN =
  'No application default credentials were found. Run "gcloud auth application-default login", or set GOOGLE_API_KEY.';
const SCOPE = 'https://www.googleapis.com/auth/cloud-platform';
