import type { SessionValues } from '../../config/values.ts';
import { defineEvent } from './defineEvent.ts';

export interface StartedSession
  extends Pick<
    SessionValues,
    | 'getSessionId'
    | 'getApprovalMode'
    | 'getCoreTools'
    | 'getDebugMode'
    | 'getUserHooks'
    | 'getExperimentalZedIntegration'
    | 'isInteractive'
    | 'getSandbox'
    | 'getTruncateToolOutputLines'
    | 'getTruncateToolOutputThreshold'
  > {
  getProjectHooks(): Record<string, unknown> | undefined;
  getMcpServers(): object;
  getModel(): string;
  getSkillManager(): { getCachedSkills(): readonly object[] | null | undefined } | undefined;
  getTelemetryEnabled(): boolean;
}

/** How a session is set up. What the user named is only counted: names can tell a lot. */
export const StartSessionEvent = defineEvent(
  'session_start',
  (config: StartedSession, subagentCount?: number) => ({
    session_id: config.getSessionId(),
    approval_mode: config.getApprovalMode(),
    /** The user chose which of the built-in tools there are. */
    core_tools_enabled: config.getCoreTools() !== undefined,
    debug_enabled: config.getDebugMode(),
    hooks: countHooks(config.getUserHooks()) + countHooks(config.getProjectHooks()),
    ide_enabled: config.getExperimentalZedIntegration(),
    interactive_shell_enabled: config.isInteractive(),
    mcp_servers: Object.keys(config.getMcpServers()).length,
    model: config.getModel(),
    sandbox_enabled: config.getSandbox() !== undefined,
    skills: config.getSkillManager()?.getCachedSkills()?.length ?? 0,
    subagents: subagentCount ?? 0,
    telemetry_enabled: config.getTelemetryEnabled(),
    truncate_tool_output_lines: config.getTruncateToolOutputLines(),
    truncate_tool_output_threshold: config.getTruncateToolOutputThreshold(),
  }),
);
export type StartSessionEvent = InstanceType<typeof StartSessionEvent>;

/** Each event has a list of groups, and each group a list of hooks. */
function countHooks(byEvent: Record<string, unknown> = {}): number {
  return Object.values(byEvent)
    .flat()
    .flatMap(group => (isHookGroup(group) ? group.hooks : [])).length;
}

function isHookGroup(value: unknown): value is { hooks: unknown[] } {
  return (
    typeof value === 'object' && value !== null && 'hooks' in value && Array.isArray(value.hooks)
  );
}
