/** The records among the plain values of a session. */

export type OutputFormat = 'text' | 'json' | 'stream-json';
export type InputFormat = 'text' | 'stream-json';

export interface AutoModeSettings {
  hints?: { allow?: string[]; softDeny?: string[]; deny?: string[]; hardDeny?: string[] };
  environment?: string[];
  classifier?: {
    timeouts?: { stage1Ms?: number; stage2Ms?: number };
    thinking?: { stage2Enabled?: boolean };
  };
}

/** How often the classifier of the mode `auto` has said no, or nothing. */
export interface AutoModeDenialState {
  consecutiveBlock: number;
  consecutiveUnavailable: number;
  totalBlock: number;
  totalUnavailable: number;
  /** Of the action that was refused last: who asks for it again gets the user's answer. */
  pendingManualRetryFingerprint?: string;
}

/** As the user wrote it: a reader checks the type of each member. */
export interface AgentsSettings {
  crossSessionMessaging?: boolean;
  builtin?: { exploreModel?: string };
  modelGrades?: Record<string, string>;
  allowedGrades?: string[];
  maxParallelAgentsByModel?: Record<string, number>;
  arena?: { worktreeBaseDir?: string; preserveArtifacts?: boolean };
}

export interface TelemetrySettings {
  enabled?: boolean;
  otlpEndpoint?: string;
  otlpProtocol?: 'grpc' | 'http';
  otlpTracesEndpoint?: string;
  otlpLogsEndpoint?: string;
  otlpMetricsEndpoint?: string;
  outfile?: string;
  logPrompts?: boolean;
  includeSensitiveSpanAttributes?: boolean;
  sensitiveSpanAttributeMaxLength?: number;
  userId?: string;
  resourceAttributes?: Record<string, string>;
  usageEndpoint?: string;
  usageStatistics?: boolean;
}

export interface WebSearchSettings {
  enabled?: boolean;
  model?: string;
  webExtractor?: boolean;
  baseUrl?: string;
  /** The variable that holds the key, never the key itself. Known providers have one of their own. */
  apiKeyEnv?: string;
}

export interface SandboxConfig {
  /** The container program. */
  command: string;
  image: string;
}

export interface BugCommandSettings {
  urlTemplate?: string;
}

export interface ArtifactHostSettings {
  uploadCommand: string;
  urlTemplate: string;
  keyPrefix?: string;
}

export interface ArtifactKelvoSettings {
  bucket: string;
  endpoint: string;
  keyPrefix?: string;
}

/** What is put back beside a summary, and how many images are too many. */
export interface CompactionSettings {
  maxRecentFilesToRetain?: number;
  maxRecentImagesToRetain?: number;
  enableScreenshotTrigger?: boolean;
  screenshotTriggerThreshold?: number;
  imagePayloadThreshold?: number;
}

export interface ShellExecutionConfig {
  terminalWidth?: number;
  terminalHeight?: number;
  showColor?: boolean;
  pager?: string;
  maxBufferedOutputBytes?: number;
}

export type PermissionRuleType = 'allow' | 'ask' | 'deny';

/** Writes the rule of an "always" answer into the user's or the project's settings. */
export type PersistPermissionRule = (
  scope: 'project' | 'user',
  type: PermissionRuleType,
  rule: string,
) => Promise<void>;

/** Asked by a host that judges each tool call itself. */
export type ToolInvocationGuard = (call: {
  callId: string;
  toolName: string;
  args: Record<string, unknown>;
  signal: AbortSignal;
  invocationContext?: object;
  promptId?: string;
  workingDirectory?: string;
}) => Promise<{ allowed: boolean; reason?: string }>;

/** A slash command that the model may call: a prompt of a tool server, which gets the arguments. */
export interface ModelCommand {
  serverName: string;
  /** Gives the text of the prompt, or nothing. */
  run(args: string): Promise<string | { error: string } | undefined>;
}

export type ModelCommandFinder = (name: string) => Promise<ModelCommand | undefined>;

/** Below a daemon, which looks after the tasks that outlive a session. */
export type ScheduledTaskCreator = (task: {
  cron: string;
  prompt: string;
  recurring: boolean;
  name?: string;
}) => Promise<{ id: string }>;

/** Starts another full session beside this one; there is one only below the daemon. */
export interface SubSessionSpawner {
  spawn(request: SubSessionRequest): Promise<{ sessionId: string; stopReason?: string }>;
}

export interface SubSessionRequest {
  prompt: string;
  name: string;
  /** For the end of its first turn. */
  wait: boolean;
  cwd: string;
  /** It never gets more rights. */
  approvalMode: string;
  toolUseId?: string;
}
