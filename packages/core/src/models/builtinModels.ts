import type { AuthType } from './authType.ts';
import type { ModelConfig } from './modelRegistry.ts';

/** Served to every user who signs in with the maker's account. */
export const BUILTIN_SIGN_IN_MODELS: readonly ModelConfig[] = [
  {
    id: 'coder-model',
    name: 'Tarn Coder',
    description: 'The coding model that comes with signing in',
  },
];
export const DEFAULT_SIGN_IN_MODEL = 'coder-model';

/** What a user gets who has a key and names no model. Only the provider's own endpoint serves it. */
export const DEFAULT_MODELS: Readonly<Partial<Record<AuthType, string>>> = {
  openai: 'gpt-5.4',
  anthropic: 'claude-sonnet-5-6',
};
