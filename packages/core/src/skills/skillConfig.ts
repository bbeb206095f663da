import type { HookConfig, HookEventName } from '../hooks/hookTypes.ts';

/** Where skills come from. Of two with the same name the one that is further ahead here counts. */
export const SKILL_LEVELS = ['project', 'user', 'extension', 'bundled'] as const;
export type SkillLevel = (typeof SKILL_LEVELS)[number];

export const SKILL_FILE_NAME = 'SKILL.md';

/** Also for the names of their folders. None of them leads out of a folder. */
export const SKILL_NAME_PATTERN = /^(?!\.)[\p{L}\p{N}_:.-]{1,64}$/u;

export interface SkillConfig {
  name: string;
  description: string;
  /** The instructions. */
  body: string;
  filePath: string;
  level: SkillLevel;
  extensionName?: string;
  /** Names of tools, or permission rules, that are allowed once the skill is loaded. */
  allowedTools?: readonly string[];
  /** The highest comes first where the user chooses. */
  priority?: number;
  /** That of the session when absent. */
  model?: string;
  /** Offered to the model only after a tool has touched a file that fits. */
  paths?: readonly string[];
  hooks?: SkillHooks;
  whenToUse?: string;
  argumentHint?: string;
  /** Without these tools it would send the model to what is not there. */
  requires?: readonly string[];
  /** False: the model may load it, and the user has no command for it. */
  userInvocable: boolean;
  /** False: only the user may start it. */
  modelInvocable: boolean;
}

export type SkillHooks = { readonly [Event in HookEventName]?: readonly SkillHookMatcher[] };

/** As in the settings. */
export interface SkillHookMatcher {
  matcher?: string;
  sequential?: boolean;
  hooks: readonly HookConfig[];
}

export type SkillErrorCode = 'FILE_ERROR' | 'PARSE_ERROR';

export class SkillError extends Error {
  override name = 'SkillError';
  readonly code: SkillErrorCode;

  constructor(message: string, code: SkillErrorCode) {
    super(message);
    this.code = code;
  }
}
