import type { GoogleAuth } from 'google-auth-library';
import { networkFetch } from './dispatchers.ts';

/** By itself the library would know the proxies of the environment only. */
export const GOOGLE_TRANSPORT = { transporterOptions: { fetchImplementation: networkFetch } };

/** For accounts of the machine or the user. The library renews the tokens itself. */
export async function createGoogleAuth(scopes: string | string[]): Promise<GoogleAuth> {
  const library = await import('google-auth-library');
  return new library.GoogleAuth({ scopes, clientOptions: GOOGLE_TRANSPORT });
}
