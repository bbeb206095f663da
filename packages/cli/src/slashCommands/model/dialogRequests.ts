import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';

/**
 * Every dialog that can be asked for, with what it has to know beside the session. The catalogue of
 * the interface has its screen.
 */
export interface DialogParameters {
  help: undefined;
  /** What the conversation shows only in part. */
  details: undefined;
  auth: undefined;
  'approval-mode': undefined;
  memory: undefined;
  diff: undefined;
  'worktree-exit': undefined;
  background_tasks: undefined;
  agents: { isNew: boolean };
  mcp: undefined;
  /** Servers of the project about which the user has not decided, as its files describe them. */
  projectServers: { servers: Readonly<Record<string, MCPServerConfig>> };
  /** Opens by itself when there is a newer version. */
  update: { current: string; latest: string };
}

export type DialogName = keyof DialogParameters;

export type DialogRequest = {
  [Name in DialogName]: DialogParameters[Name] extends undefined
    ? { dialog: Name; parameters?: undefined }
    : { dialog: Name; parameters: DialogParameters[Name] };
}[DialogName];
