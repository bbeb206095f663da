export const LSP_CONFIG_FILE = '.lsp.json';

/** What the rest of the program knows of a language server's answers. Positions count from zero. */
export interface LspPosition {
  line: number;
  /** In UTF-16 units, as JavaScript counts. */
  character: number;
}

export interface LspRange {
  start: LspPosition;
  end: LspPosition;
}

export interface LspLocation {
  uri: string;
  range: LspRange;
  serverName?: string;
}

export interface LspSymbol {
  name: string;
  kind?: string | undefined;
  containerName?: string | undefined;
  location: { uri: string; range: LspRange };
  serverName: string;
}

export interface LspHoverResult {
  /** Never blank. */
  contents: string;
  range?: LspRange;
  serverName: string;
}

export type LspSeverity = 'error' | 'warning' | 'information' | 'hint';

export interface LspDiagnostic {
  range: LspRange;
  message: string;
  severity?: LspSeverity | undefined;
  code?: string | number | undefined;
  source?: string | undefined;
  relatedInformation?: LspRelatedInformation[];
  /** What the server needs to offer a fix. */
  data?: unknown;
  serverName: string;
}

export interface LspRelatedInformation {
  location: { uri: string; range: LspRange };
  message: string;
}

export interface LspFileDiagnostics {
  uri: string;
  diagnostics: LspDiagnostic[];
  serverName: string;
}

export interface LspTextEdit {
  range: LspRange;
  newText: string;
}

export interface LspTextDocumentEdit {
  textDocument: { uri: string; version: number | null };
  /** Never empty. */
  edits: LspTextEdit[];
}

export interface LspWorkspaceEdit {
  changes?: Record<string, LspTextEdit[]>;
  documentChanges?: LspTextDocumentEdit[];
  /** Files that would be created, renamed or deleted. Nobody does that here. */
  leftOut?: number;
}

export interface LspCommand {
  title: string;
  command: string;
  arguments?: unknown[];
}

export interface LspCodeAction {
  title: string;
  kind?: string | undefined;
  isPreferred?: boolean;
  edit?: LspWorkspaceEdit;
  command?: LspCommand;
  serverName: string;
}

export interface LspCallHierarchyItem {
  name: string;
  kind?: string | undefined;
  /** The protocol's number for the kind. */
  rawKind?: number | undefined;
  detail?: string | undefined;
  uri: string;
  range: LspRange;
  selectionRange: LspRange;
  /** Goes back to the server as it came. */
  data?: unknown;
  serverName?: string | undefined;
}

export interface LspIncomingCall {
  from: LspCallHierarchyItem;
  fromRanges: LspRange[];
}

export interface LspOutgoingCall {
  to: LspCallHierarchyItem;
  fromRanges: LspRange[];
}

export const LspServerStatus = {
  NOT_STARTED: 'NOT_STARTED',
  IN_PROGRESS: 'IN_PROGRESS',
  READY: 'READY',
  FAILED: 'FAILED',
} as const;
export type LspServerStatus = (typeof LspServerStatus)[keyof typeof LspServerStatus];

export type LspTransport = 'stdio' | 'tcp' | 'socket';

/** At least one of port and path. */
export interface LspSocketOptions {
  host?: string;
  port?: number;
  path?: string;
}

export interface LspServerConfig {
  name: string;
  languages: string[];
  transport: LspTransport;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  initializationOptions?: unknown;
  settings?: unknown;
  /** Extensions stand without a dot and in lower case. */
  extensionToLanguage?: Record<string, string>;
  /** Absolute, inside the workspace. */
  workspaceFolder: string;
  rootUri?: string;
  /** In milliseconds, like the next one. */
  startupTimeout?: number;
  shutdownTimeout?: number;
  restartOnCrash?: boolean;
  maxRestarts?: number;
  trustRequired: boolean;
  socket?: LspSocketOptions;
}
