import type { SubagentConfig } from '../agents/definitions/subagentConfig.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';

/** One extension as a session knows it. */
export interface ExtensionRecord {
  /** Stays the same however often the extension is updated. */
  id: string;
  name: string;
  version?: string;
  /** For a linked extension the folder in which it is being written. */
  path: string;
  isActive: boolean;
  contextFiles: readonly string[];
  config: ExtensionConfig;
  hooks?: Record<string, unknown>;
  skills?: ReadonlyArray<{ name: string; filePath: string }>;
  /** Names of its slash commands, once somebody wants to see them. */
  commands?: readonly string[];
  agents?: readonly SubagentConfig[];
  resolvedSettings?: ReadonlyArray<{ name: string; envVar: string; value: string }>;
  format?: 'agent-plugins-v1';
  installMetadata?: Partial<InstallMetadata>;
}

/** The manifest, with its texts in one language and its variables filled in. */
export interface ExtensionConfig {
  name: string;
  version?: string;
  description?: string;
  displayName?: string;
  mcpServers?: Record<string, MCPServerConfig>;
  contextFileName?: string | readonly string[];
  settings?: readonly ExtensionSetting[];
  commands?: string | readonly string[];
  /** The declarations, or the path of a file that holds them. */
  hooks?: unknown;
  lspServers?: unknown;
  skillStates?: Readonly<Record<string, boolean>>;
  /** The texts in all of their languages. */
  _rawLocalizable?: { displayName?: LocalizableText; description?: LocalizableText };
}

/** One text, or one for each language. */
export type LocalizableText = string | Readonly<Record<string, string>>;

/** A value that the user gives, and that the extension's own programs find in their environment. */
export interface ExtensionSetting {
  name: string;
  description: string;
  envVar: string;
  /** Kept in the keychain, and never shown. */
  sensitive: boolean;
}

export type InstallType =
  | 'git'
  | 'github-release'
  | 'npm'
  | 'archive-url'
  | 'local'
  /** The extension is used from the folder in which it is being written. */
  | 'link'
  /** An archive that was sent once: there is nothing that it could be updated from. */
  | 'snapshot';

/** Where an installed extension came from; lies in its folder. */
export interface InstallMetadata {
  source: string;
  type: InstallType;
  /** The branch, tag or commit that the user asked for. */
  ref?: string;
  /** The one that was taken of a marketplace. */
  pluginName?: string;
  /** What was fetched: a commit, the tag of a release or a version. */
  revision?: string;
  /** A marketplace has only told where the plug-in lies: that place, and what was fetched there. */
  externalContent?: Pick<InstallMetadata, 'source' | 'type' | 'revision'>;
  /** The format that the package was written for, when it is not our own. */
  originSource?: string;
  installId?: string;
}

export interface ExtensionIdentity {
  id: string;
  name: string;
}

/** What went wrong after a change had taken effect. */
export interface ExtensionWarning {
  code: 'extension_runtime_refresh_failed' | 'extension_reload_failed' | 'extension_cleanup_failed';
  error: string;
}
