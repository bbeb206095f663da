import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';

export type SubagentLevel = 'project' | 'user' | 'builtin' | 'extension' | 'session';
/** Those that the user can change. */
export type WritableLevel = 'project' | 'user';

export interface RunConfig {
  max_time_minutes?: number;
  max_turns?: number;
}

/** Describes an agent that the model can start. */
export interface SubagentConfig {
  /** The type by which the model names it. */
  name: string;
  description: string;
  /** May hold `${key}` placeholders. */
  systemPrompt: string;
  /** Names of tools; all that agents may have when absent. */
  tools?: readonly string[];
  disallowedTools?: readonly string[];
  /** Names of the skills whose texts the agent begins with. */
  skills?: readonly string[];
  /** A model, or a grade of the settings. That of the main conversation when absent. */
  model?: string;
  color?: string;
  approvalMode?: string;
  runConfig?: RunConfig;
  /** Started for the time of a run. */
  mcpServers?: Readonly<Record<string, MCPServerConfig>>;
  /** By the event; they run for this agent only. */
  hooks?: Readonly<Record<string, readonly unknown[]>>;
  level: SubagentLevel;
  /** `<builtin:NAME>` or `<session:NAME>` where there is no file. */
  filePath: string;
  isBuiltin?: true;
}
