export type SubagentLevel = 'project' | 'user' | 'extension' | 'builtin';

/** Describes an agent that the model can start. */
export interface SubagentConfig {
  /** The type by which the model names it. */
  name: string;
  description: string;
  systemPrompt: string;
  /** Names of tools; all that agents may have when absent. */
  tools?: readonly string[];
  disallowedTools?: readonly string[];
  /** Names of the skills whose texts the agent begins with. */
  skills?: readonly string[];
  /** That of the main conversation when absent. */
  model?: string;
  color?: string;
  approvalMode?: string;
  runConfig?: { max_time_minutes?: number; max_turns?: number };
  level: SubagentLevel;
  filePath: string;
}
