/** Whether the agent has what it needs, before a daemon relies on it. */
import { mapDomainErrorToErrorKind } from '@tarn-code/acp-bridge/errors/errorKinds';
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { describeFailedServers } from '../../config/mcpServers/waitingServers.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { buildWorkspaceMcpStatus } from './mcpStatus.ts';

/**
 * `disabled` stands for something that isn't set up, `error` for something that is set up or
 * required but can't be used. `errorKind` lets a client tell errors apart without reading the
 * text.
 */
type Cell = {
  status: 'ok' | 'disabled' | 'error' | 'not_started';
  detail?: object;
  hint?: string;
  error?: string;
  errorKind?: string;
};

type Check = (config: Config, agent: TarnAgent) => Cell | Promise<Cell>;

/**
 * Each key becomes the `kind` of its cell. The `errorKind` beside a check is used only when the
 * check throws; a check that returns an error has to name the kind itself.
 */
const CHECKS: Readonly<Record<string, { check: Check; errorKind?: string }>> = {
  auth: {
    errorKind: 'auth_env_error',
    check(config) {
      const authType = config.getAuthType();
      if (!authType) return { status: 'disabled', detail: { authType: null } };
      // Before a content generator is configured, the generation settings of the models config
      // tell whether there is a key.
      const generator =
        config.getContentGeneratorConfig() ?? config.getModelsConfig().getGenerationConfig();
      // Accounts have a token of their own, which is no key.
      const hasKey = Boolean(generator?.apiKey) || authType === 'tarn-oauth';
      // Only whether there is a key goes into the answer, not the key itself.
      const detail = { authType, hasKey };
      if (hasKey) return { status: 'ok', detail };
      const error = `There is no key for ${authType}.`;
      return { status: 'error', errorKind: 'auth_env_error', error, detail };
    },
  },
  mcp_discovery: {
    async check(config, agent) {
      // The workspace scope brings in discovery errors and the sessions' items, but this check
      // reads only the discovery state and the servers' connection states.
      const { discoveryState, servers } = await buildWorkspaceMcpStatus(agent, config, 'workspace');
      // Before discovery, servers without a connection are no sign of failure, so this leaves
      // before any are counted.
      if (discoveryState === 'not_started') return { status: 'not_started' };
      const failed = config.getFailedMcpServerNames();
      const connected = servers.filter(({ mcpStatus }) => mcpStatus === 'connected').length;
      const detail = { discoveryState, connected, failed };
      const error = describeFailedServers(config);
      // Servers that are merely not connected yet don't make an error; the text about failed
      // servers decides. `connected` may thus be lower than the number of servers in an `ok` cell.
      return error ? { status: 'error', error, detail } : { status: 'ok', detail };
    },
  },
  skills: {
    async check(config) {
      const manager = config.getSkillManager();
      // An empty list of skills is still `ok`, with a count of 0. Only a missing manager counts as
      // disabled.
      if (manager) return { status: 'ok', detail: { count: (await manager.listSkills()).length } };
      return {
        status: 'disabled',
        hint: 'No SkillManager attached to Config; verify settings if you expected skills to load.',
        detail: { configured: false },
      };
    },
  },
  providers: {
    errorKind: 'auth_env_error',
    check(config) {
      // Models for images only can't hold a conversation, so a config with nothing else counts as
      // having none.
      const models = config.getAllConfiguredModels().filter(({ imageOnly }) => !imageOnly);
      const authType = config.getAuthType() ?? null;
      if (models.length > 0) {
        // Three models of which two share an auth type give a count of 3 and two providers.
        const providers = [...new Set(models.map(model => String(model.authType)))];
        return { status: 'ok', detail: { count: models.length, providers } };
      }
      const detail = { count: 0, authType };
      // Without models, the auth type decides: none chosen means not set up, one chosen means that
      // its models are lacking.
      if (!authType) return { status: 'disabled', detail };
      const error = `No model configured for authType ${authType}.`;
      return { status: 'error', errorKind: 'auth_env_error', error, detail };
    },
  },
  tool_registry: {
    errorKind: 'protocol_error',
    check(config) {
      const registry = config.getToolRegistry();
      if (registry) return { status: 'ok', detail: { count: registry.getAllToolNames().length } };
      const error = 'Tool registry is not initialized.';
      return { status: 'error', errorKind: 'protocol_error', error };
    },
  },
  egress: {
    check: () => ({ status: 'not_started', hint: 'egress probing not yet implemented' }),
  },
};

/** A check that fails is an answer too. */
export async function buildAcpPreflightCells(agent: TarnAgent, config: Config): Promise<object> {
  const cells: object[] = [];
  for (const [kind, { check, errorKind }] of Object.entries(CHECKS)) {
    // Starting from a resolved promise turns a throw from a synchronous check into a rejection
    // too, so one failing check can't keep the others from answering. The checks run one after
    // another, and the cells keep the order of `CHECKS`.
    const cell = await Promise.resolve()
      .then(() => check(config, agent))
      .catch((error): Cell => {
        // The kind derived from the error itself is more exact and goes first. Where neither is
        // known, as may happen for `skills`, the field is left out.
        const known = mapDomainErrorToErrorKind(error) ?? errorKind;
        return {
          status: 'error',
          error: getErrorMessage(error),
          ...(known && { errorKind: known }),
        };
      });
    cells.push({ kind, locality: 'acp', ...cell });
  }
  return { cells };
}
