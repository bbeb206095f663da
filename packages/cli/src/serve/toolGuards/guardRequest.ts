import type { ToolInvocationGuard } from '@tarn-code/core/config/valueTypes';
import type { ToolGuardDecision } from '@tarn-code/core/permissions/toolGuardReasons';

export type { ToolGuardDecision };

/** A call of a session, with what only its host can say of it. */
export type ToolGuardRequest = Omit<Parameters<ToolInvocationGuard>[0], 'promptId'> & {
  /** The folder that the host has given the session. */
  effectiveCwd: string;
  /** The host's own prompt for which the call runs, if there is one. */
  promptId?: string | undefined;
};

export type DaemonToolGuard = (request: ToolGuardRequest) => Promise<ToolGuardDecision>;
