/*
 * Gathers reports on one session from the services that hold the figures: context usage, metrics,
 * subagents and hooks. Each handler gets its session through `ofSession`, reads the current values
 * and puts them beside the session id and the workspace description. Nothing is kept between
 * requests, so each answer shows the moment at which it was asked for.
 */
import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import {
  copySessionMetrics,
  createSessionMetrics,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { collectContextData } from '../../slashCommands/shared/contextData.ts';
import { type ExtHandlers, ofSession } from '../extMethods/extHandler.ts';
import { redactHookSecrets } from '../extMethods/hookSettings.ts';
import { describeWorkspace } from './statusDocument.ts';

const { sessionAgents, sessionContextUsage, sessionHooks, sessionStats } = SERVE_STATUS_EXT_METHODS;

/** What the commands `/context`, `/stats`, `/agents` and `/hooks` show, for clients with screens of their own. */
export const SESSION_REPORT_HANDLERS: ExtHandlers = {
  [sessionContextUsage]: ofSession(async ({ id, config }, { detail }) => ({
    sessionId: id,
    ...describeWorkspace(config),
    usage: await collectContextData(config, detail === true),
  })),
  [sessionStats]: ofSession(async ({ id, config, openedAt }) => {
    // A session with no metrics on record gets a new, empty set, so the client finds the same
    // shape in either case.
    const metrics = uiTelemetryService.getSessionMetrics(id) ?? createSessionMetrics();
    return {
      sessionId: id,
      ...describeWorkspace(config),
      durationMs: Date.now() - openedAt,
      metrics: copySessionMetrics(metrics),
    };
  }),
  [sessionAgents]: ofSession(async ({ id, config }) => {
    // Without a subagent manager the list is empty, and the request still succeeds.
    const agents = (await config.getSubagentManager()?.listSubagents({ force: true })) ?? [];
    return {
      sessionId: id,
      ...describeWorkspace(config),
      agents: agents.map(({ name, description, level, filePath, model, color, tools }) => ({
        name,
        description,
        level,
        ...(filePath !== undefined && { filePath }),
        ...(model !== undefined && { model }),
        ...(color !== undefined && { color }),
        ...(tools !== undefined && { tools }),
      })),
    };
  }),
  [sessionHooks]: ofSession(async ({ id, config }) => {
    // The `config` of an entry goes out as `hook`, and only after its secrets are redacted, so it
    // must not slip into the spread of the remaining fields. The redaction is given a shallow
    // copy, not the registry's own object; nested values are still shared.
    const entries = config.getHookSystem()?.getRegistry().getAllHooks() ?? [];
    return {
      sessionId: id,
      ...describeWorkspace(config),
      hooks: entries.map(({ eventName, config: hook, ...entry }) => ({
        event: eventName,
        ...entry,
        hook: redactHookSecrets({ ...hook }),
      })),
    };
  }),
};
