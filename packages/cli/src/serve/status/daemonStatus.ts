/*
 * Gathers the state of the daemon and its workspaces into one plain object. The brief answer uses
 * what the daemon already holds; the full one also reads several sections of each workspace that
 * has a runtime, in parallel. Problems from both end up in one shared list, and the overall status
 * is derived from it at the end, so the sections must have been awaited by then.
 */
import { journalGrowth } from '@tarn-code/acp-bridge/events/journalGrowth';
import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { getUsableMemory } from '@tarn-code/core/runtime/heapLimit';
import { getCliVersion } from '../../utils/version.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { PROGRAM_UPDATED_MESSAGE, wasProgramUpdated } from '../http/programUpdate.ts';
import { agentPlaces } from '../runner/limits/agentPlaces.ts';
import { totalSessionAdmission } from '../runner/limits/totalSessionAdmission.ts';
import { localSkillsStatus } from '../services/skills/workspaceSkillsStatus.ts';
import { trustPolicyMonitor } from '../workspaces/trustPolicyMonitor.ts';
import type { WorkspaceRegistryEntry } from '../workspaces/workspaceRegistry.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { computeDaemonMemoryPressure, toDaemonStatusMemoryLimits } from './memoryPressure.ts';
import { processWatch } from './processWatch.ts';
import {
  collectSection,
  pushFullIssues,
  type StatusIssue,
  type StatusSection,
} from './statusSections.ts';

/** How the daemon is, in one answer. Starts no agent in order to find out. */
export async function readDaemonStatus(
  daemon: ServeDaemon,
  { isFull }: { isFull: boolean },
): Promise<object> {
  const { registry, log } = daemon;
  const { budget, heapPolicy } = agentPlaces(daemon);
  const { rss, heapUsed } = process.memoryUsage();
  // Admitted sessions that aren't live yet are reported as starting: 5 admitted and 3 live give 2.
  // The difference is held at zero, so a higher live count never shows as a negative number.
  const admission = totalSessionAdmission(daemon);
  const live = registry.listManaged().reduce((sum, { bridge }) => sum + bridge.sessionCount, 0);
  // The callbacks below add to this same array. One error in it makes the status `error`,
  // otherwise one entry makes it `warning`, and an empty list means `ok`.
  const issues = listDaemonIssues(daemon);
  // The workspaces keep the order of the registry, whereas their issues are added in the order in
  // which the sections finish.
  const workspaces = await Promise.all(
    registry.listEntries().map(async entry => {
      const trust = trustPolicyMonitor(daemon).describe(entry);
      const summary = { ...describeWorkspace(entry), trustPolicy: trust };
      // Without a current runtime there is no bridge to ask, so even a full answer has just the
      // summary for this workspace.
      if (!isFull || !entry.current) return summary;
      const sections = await readSections(entry.current.runtime);
      // Collected apart first, because `pushFullIssues` is given no workspace; the id is added on
      // copying.
      const found: StatusIssue[] = [];
      pushFullIssues(found, { workspace: sections });
      issues.push(...found.map(issue => ({ ...issue, workspaceId: entry.workspaceId })));
      return { ...summary, sections };
    }),
  );
  return {
    v: 1,
    status: issues.some(({ severity }) => severity === 'error')
      ? 'error'
      : issues.length > 0
        ? 'warning'
        : 'ok',
    process: {
      pid: process.pid,
      version: getCliVersion(),
      uptimeMs: Math.round(process.uptime() * 1_000),
      ...processWatch(daemon).read(),
    },
    startup: cloneStartup(daemon.startup),
    memory: {
      pressure: computeDaemonMemoryPressure({
        availableBytes: getUsableMemory().bytes,
        rssBytes: rss,
        heapUsedBytes: heapUsed,
      }),
      limits: toDaemonStatusMemoryLimits(budget, heapPolicy.snapshot(), journalGrowth.describe()),
    },
    sessions: {
      live,
      starting: Math.max(0, admission.total - live),
      limit: admission.limit ?? null,
    },
    log: log.getStatus?.() ?? null,
    issues,
    workspaces,
  };
}

/** When what has become ready. */
export interface DaemonStartup {
  /**
   * The one time that is always there; the others are absent until they have been recorded.
   */
  processStartedAt: number;
  listenerReadyAt?: number;
  processToListenMs?: number;
  runTarnServeToListenMs?: number;
}

/** Shares nothing with the record of the daemon, which may still change. */
export function cloneStartup(startup: DaemonStartup): DaemonStartup {
  // A shallow copy is enough as long as the fields are plain numbers. A nested object added here
  // would be shared.
  return { ...startup };
}

/**
 * Finds what is wrong without asking a bridge, so these issues are in the brief answer too.
 */
function listDaemonIssues(daemon: ServeDaemon): Array<StatusIssue & { workspaceId?: string }> {
  const issues: Array<StatusIssue & { workspaceId?: string }> = [];
  const monitor = trustPolicyMonitor(daemon);
  const { policyError } = monitor;
  // Concerns the daemon as a whole, hence no `workspaceId`, unlike the failures of single
  // workspaces below.
  if (policyError) {
    const { code, path, message } = policyError;
    issues.push({ code, severity: 'error', section: 'trust', message: `${path}: ${message}` });
  }
  for (const entry of daemon.registry.listEntries()) {
    const { workspaceId, applyError } = entry;
    if (!applyError) continue;
    issues.push({
      code: 'runtime_rebuild_failed',
      severity: 'error',
      section: 'workspace',
      message: applyError.message,
      workspaceId,
    });
  }
  // Merely a warning: by itself it turns the status from `ok` to `warning`, not to `error`.
  if (wasProgramUpdated()) {
    issues.push({
      code: 'program_updated',
      severity: 'warning',
      section: 'process',
      message: PROGRAM_UPDATED_MESSAGE,
    });
  }
  return issues;
}

function describeWorkspace({ workspaceId, workspaceCwd, state, current }: WorkspaceRegistryEntry) {
  // Missing while the workspace has no current runtime. It then shows as untrusted, without an
  // agent and with 0 sessions, while `state` still tells how it stands.
  const runtime = current?.runtime;
  return {
    workspaceId,
    workspaceCwd,
    state,
    trusted: runtime?.trusted ?? false,
    agentLive: runtime?.bridge.agentPid !== undefined,
    sessions: runtime?.bridge.sessionCount ?? 0,
  };
}

/**
 * Reads the sections side by side and returns them by name. The keys of `readers` become the
 * section names of the answer, so renaming one changes what clients see.
 */
async function readSections(runtime: WorkspaceRuntime): Promise<Record<string, StatusSection>> {
  const { bridge, workspaceCwd } = runtime;
  // The callback supplies an answer made here, which says that nothing is initialized and no
  // channel is live.
  const ask = (method: string) =>
    bridge.requestWorkspaceStatus(method, () => ({
      workspaceCwd,
      initialized: false,
      acpChannelLive: false,
    }));
  const readers: Record<string, () => Promise<unknown>> = {
    preflight: () => ask(SERVE_STATUS_EXT_METHODS.workspacePreflight),
    mcp: () => bridge.getWorkspaceMcpStatus(),
    // Without an agent process the skills are looked up locally, so they can be listed before a
    // session has started one.
    skills: () =>
      bridge.agentPid === undefined
        ? localSkillsStatus(runtime)(workspaceCwd)
        : ask(SERVE_STATUS_EXT_METHODS.workspaceSkills),
    tools: () => bridge.getWorkspaceToolsStatus(),
    providers: () => ask(SERVE_STATUS_EXT_METHODS.workspaceProviders),
  };
  // `collectSection` turns a failure or a timeout into a section of its own. That matters here, as
  // one rejection in `Promise.all` would lose the whole status.
  const sections = await Promise.all(
    Object.entries(readers).map(
      async ([name, read]) => [name, await collectSection(name, read)] as const,
    ),
  );
  return Object.fromEntries(sections);
}
