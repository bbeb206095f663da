import type { AuthMethod, InitializeResponse } from '@agentclientprotocol/sdk';
import { AuthType } from '@tarn-code/core/models/authType';
import { getCliVersion } from '../utils/version.ts';

/** What every client is told first. Needs nothing of the agent, so it can be told before there is one. */
export function describeAgent(): InitializeResponse {
  return {
    protocolVersion: PROTOCOL_VERSION,
    agentInfo: { name: 'tarn', title: 'Tarn Code', version: getCliVersion() },
    authMethods: [...AUTH_METHODS],
    agentCapabilities: {
      promptCapabilities: { image: true, embeddedContext: true },
      mcpCapabilities: { http: true, sse: true },
      loadSession: true,
      sessionCapabilities: { list: {}, resume: {}, close: {} },
    },
  };
}

// The library with the same value takes longer to load than all else that is needed here.
const PROTOCOL_VERSION: typeof import('@agentclientprotocol/sdk').PROTOCOL_VERSION = 1;

export const AUTH_METHODS: readonly AuthMethod[] = [
  {
    id: AuthType.TARN_OAUTH,
    name: 'Sign in with your account',
    description: 'Opens a page in the browser',
  },
  {
    id: AuthType.OPENAI,
    name: 'Use an OpenAI API key',
    description: 'Needs the variable OPENAI_API_KEY, or a key in the settings',
  },
  {
    id: AuthType.ANTHROPIC,
    name: 'Use an Anthropic API key',
    description: 'Needs the variable ANTHROPIC_API_KEY, or a key in the settings',
  },
];
