/** What the session and the process of a script tell each other, as JSON text. */

export type ToSandbox =
  | { type: 'start'; script: string; api: ScriptSettings; callLimitMs: number }
  | ({ type: 'answer' } & AgentAnswer)
  | { type: 'ping' };

export interface ScriptSettings {
  args: unknown;
  budgetTotal: number | null;
  maxAgents: number;
  fileName: string;
}

export type FromSandbox =
  | ({ type: 'agent' } & AgentCall)
  | { type: 'phase'; title: string }
  | { type: 'log'; line: string }
  | { type: 'logs'; lines: string[] }
  | { type: 'pong' }
  | { type: 'done'; result?: unknown }
  | { type: 'failed'; error: string };

/** One `agent()` of a script. */
export interface AgentCall {
  id: string;
  prompt: string;
  options: Record<string, unknown>;
  /** The calls before it in the same flow. */
  dependsOn: string[];
}

export interface AgentAnswer {
  id: string;
  value?: unknown;
  /** There when the call has failed. */
  error?: string;
  /** Output tokens of the run so far. */
  spent: number;
}

/** How the process ends itself when the script does not let go of it. */
export const STUCK_EXIT_CODE = 75;
