/*
 * Checks which auth type a set of environment variables selects, if any.
 */
import { expect, test } from 'vitest';
import { getAuthTypeFromEnv } from './authType.ts';

const OPENAI = { OPENAI_API_KEY: 'k', TARN_MODEL: 'm', OPENAI_BASE_URL: 'http://localhost' };

// The first set fulfils the rules of both `tarn-oauth` and `openai`, and the earlier rule wins. An
// empty base URL counts as unset.
test.each([
  [{ ...OPENAI, TARN_OAUTH: '1' }, 'tarn-oauth'],
  [OPENAI, 'openai'],
  [{ ...OPENAI, OPENAI_BASE_URL: '' }, undefined],
  [{ VURURI_API_KEY: 'k', VURURI_MODEL: 'm' }, 'vururi'],
  [{ GOOGLE_CLOUD_PROJECT: 'p', GOOGLE_MODEL: 'm' }, 'vertex-ai'],
  [{ ANTHROPIC_API_KEY: 'k', ANTHROPIC_MODEL: 'm', ANTHROPIC_BASE_URL: 'u' }, 'anthropic'],
  [{}, undefined],
])('%o selects %s', (env, authType) => {
  expect(getAuthTypeFromEnv(env)).toBe(authType);
});
