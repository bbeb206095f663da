/** Which protocol serves a model, and how the user signs in to it. */
export const AuthType = {
  TARN_OAUTH: 'tarn-oauth',
  OPENAI: 'openai',
  ANTHROPIC: 'anthropic',
  VURURI: 'vururi',
  VERTEX_AI: 'vertex-ai',
} as const;
export type AuthType = (typeof AuthType)[keyof typeof AuthType];

/** In the order in which pickers list them. */
export const AUTH_TYPES: readonly AuthType[] = Object.values(AuthType);

export function isAuthType(value: unknown): value is AuthType {
  return AUTH_TYPES.some(authType => authType === value);
}

export type Environment = Readonly<Record<string, string | undefined>>;

/** The auth type that the environment asks for. An empty variable counts as unset. */
export function getAuthTypeFromEnv(env: Environment = process.env): AuthType | undefined {
  const isSet = (name: string) => Boolean(env[name]);
  return ENV_RULES.find(rule => rule.variables.every(names => names.some(isSet)))?.authType;
}

/** The first rule that holds decides; of each inner list one variable must be set. */
const ENV_RULES: ReadonlyArray<{ authType: AuthType; variables: string[][] }> = [
  { authType: AuthType.TARN_OAUTH, variables: [['TARN_OAUTH']] },
  {
    authType: AuthType.OPENAI,
    variables: [['OPENAI_API_KEY'], ['OPENAI_MODEL', 'TARN_MODEL'], ['OPENAI_BASE_URL']],
  },
  { authType: AuthType.VURURI, variables: [['VURURI_API_KEY'], ['VURURI_MODEL']] },
  {
    authType: AuthType.VERTEX_AI,
    variables: [['GOOGLE_API_KEY', 'GOOGLE_CLOUD_PROJECT'], ['GOOGLE_MODEL']],
  },
  {
    authType: AuthType.ANTHROPIC,
    variables: [['ANTHROPIC_API_KEY'], ['ANTHROPIC_MODEL'], ['ANTHROPIC_BASE_URL']],
  },
];
