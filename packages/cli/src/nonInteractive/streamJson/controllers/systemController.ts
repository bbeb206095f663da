/*
 * Carries out what the program asks of the session itself: its setup, interruption, model, effort,
 * commands and usage. handleRequestPayload picks a method by subtype, and that method works on the
 * shared config or on callbacks of the context. The object it returns becomes the success payload,
 * and a throw becomes an error response. Most of the work on the config runs inside orSay, which
 * makes sure that a failure has a message to send.
 */
import {
  normalizeReasoningEffort,
  REASONING_EFFORTS,
} from '@tarn-code/core/models/reasoning/reasoningEffort';
import { applyReasoningEffort } from '@tarn-code/core/models/reasoning/reasoningSelection';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { loadSlashCommandNames } from '../../sessionDescription.ts';
import { readAgentDescriptions } from './agentDescriptions.ts';
import { BaseController, type RequestPayload, throwIfAborted } from './baseController.ts';
import { normalizeMcpServerConfig } from './mcpServerDescription.ts';

/** What a program can ask of the session beside its prompts. */
export class SystemController extends BaseController {
  buildControlCapabilities(): Record<string, boolean> {
    const { config } = this.context;
    // Tests whether the config has the method at all: without setModel, can_set_model is false.
    // The entries given as plain values don't depend on the config.
    const can = (method: keyof typeof config) => typeof config[method] === 'function';
    return {
      can_handle_can_use_tool: true,
      can_handle_hook_callback: false,
      can_set_permission_mode: can('setApprovalMode'),
      can_set_model: can('setModel'),
      can_set_effort: can('setReasoningEffort'),
      can_get_context_usage: true,
      can_get_available_models: can('getAvailableModels'),
      can_get_usage_info: true,
      can_handle_mcp_message: true,
    };
  }

  protected async handleRequestPayload(
    payload: RequestPayload,
    signal: AbortSignal,
  ): Promise<object> {
    // Later cancellation needs no check for the answer's sake, since handleRequest stops waiting
    // by itself. The handler runs on, though, unless it looks at the signal.
    throwIfAborted(signal);
    const { subtype } = payload;
    switch (subtype) {
      case 'initialize':
        return this.initialize(payload);
      case 'interrupt':
        // Without a callback nothing is interrupted, but the request succeeds all the same.
        this.context.onInterrupt?.();
        return { subtype };
      case 'continue_last_turn':
        return this.continueLastTurn(subtype);
      case 'set_model':
        return this.setModel(payload['model']);
      case 'set_effort':
        return this.setEffort(payload['effort']);
      case 'supported_commands':
        return { subtype, commands: await loadSlashCommandNames(this.context.config) };
      case 'get_context_usage':
        // Only a real true asks for details; 'true' or 1 counts as false.
        return this.getContextUsage(payload['show_details'] === true, signal);
      case 'get_available_models':
        return this.getAvailableModels();
      case 'get_usage_info':
        return this.getUsageInfo(payload['range']);
      default:
        throw new Error(`Unknown control request subtype: ${subtype}`);
    }
  }

  /** Comes before the session starts, which then takes servers and agents with it. */
  private initialize(payload: RequestPayload): object {
    const { config, sdkMcpServers } = this.context;
    // Read ahead of all changes, so that a bad agent fails the request while the servers are still
    // as they were.
    const agents = readAgentDescriptions(payload['agents']);
    // Works on a copy that replaces the old map at the end. Later names win: a hosted server takes
    // the place of a described one with the same name.
    const servers = new Map(config.getRuntimeMcpServers());
    const described = isRecord(payload['mcp_servers']) ? payload['mcp_servers'] : {};
    for (const [name, description] of Object.entries(described)) {
      const server = normalizeMcpServerConfig(name, description);
      // An invalid description is left out, and initialize still succeeds.
      if (server) servers.set(name, server);
    }
    const hosted = payload['sdk_mcp_servers'];
    for (const name of Array.isArray(hosted) ? hosted : []) {
      if (typeof name !== 'string' || !name) continue;
      // SdkMcpController reports the status of the names in this set, so a hosted server has to be
      // entered both here and in the map.
      sdkMcpServers.add(name);
      servers.set(name, { type: 'sdk' });
    }
    config.runtimeMcpServers = servers;
    if (agents.length > 0) {
      // The manager is looked up inside the callback, at the time it runs and not during
      // initialize.
      config.afterStart(() => config.getSubagentManager()?.loadSessionSubagents(agents));
    }
    return { subtype: 'initialize', capabilities: this.buildControlCapabilities() };
  }

  private async continueLastTurn(subtype: string): Promise<object> {
    const { onContinueLastTurn } = this.context;
    if (!onContinueLastTurn) {
      throw new Error(
        'continue_last_turn callback (onContinueLastTurn) was not registered on ControlContext — check session wiring',
      );
    }
    const { accepted, interruption } = await onContinueLastTurn();
    return { subtype, accepted, interruption };
  }

  private async setModel(model: unknown): Promise<object> {
    // The trim only serves to refuse blank names; the model is passed on as given.
    if (typeof model !== 'string' || !model.trim()) {
      throw new Error('Invalid model specified for set_model request');
    }
    await orSay('Failed to set model', () => this.context.config.setModel(model));
    return { subtype: 'set_model', model };
  }

  private async setEffort(given: unknown): Promise<object> {
    if (typeof given !== 'string' || !given.trim()) {
      throw new Error('Invalid effort specified for set_effort request');
    }
    const effort = normalizeReasoningEffort(given);
    if (!effort) {
      throw new Error(`Invalid effort value. Supported: ${REASONING_EFFORTS.join(', ')}`);
    }
    const { config } = this.context;
    const isSet = await orSay('Failed to set effort', () => applyReasoningEffort(config, effort));
    // Read after the change, because an override keeps the chosen effort from taking hold. With
    // one in force, applied is false even if isSet is true.
    const override = config.getReasoningEffortOverride() ?? null;
    return { subtype: 'set_effort', effort, applied: isSet && override === null, override };
  }

  private async getContextUsage(showDetails: boolean, signal: AbortSignal): Promise<object> {
    const { config } = this.context;
    // A program may ask right behind its first message, while the session is still made.
    await waitForAbortable(new Promise<void>(resolve => config.afterStart(resolve)), signal);
    // The type member is taken off so that it doesn't end up in the response beside subtype.
    const { type: _, ...usage } = await orSay('Failed to get context usage', async () => {
      // Loaded on demand and inside orSay, so that a failing import is reported like a failing
      // collection.
      const { collectContextData } = await import('../../../slashCommands/shared/contextData.ts');
      return collectContextData(config, showDetails);
    });
    // The collection isn't given the signal, so a cancellation during it is noticed only here.
    throwIfAborted(signal);
    return { subtype: 'get_context_usage', ...usage };
  }

  private async getAvailableModels(): Promise<object> {
    const available = await orSay('Failed to get available models', () =>
      this.context.config.getAvailableModels(),
    );
    // Models marked imageOnly are left out, and of the others only these four members reach the
    // program.
    const models = available
      .filter(({ imageOnly }) => !imageOnly)
      .map(({ id, label, capabilities, contextWindowSize }) => ({
        id,
        label,
        capabilities,
        contextWindowSize,
      }));
    return { subtype: 'get_available_models', models };
  }

  private async getUsageInfo(range: unknown): Promise<object> {
    const { loadUsageDashboard } = await import('@tarn-code/core/telemetry/usage/usageDashboard');
    // An empty or missing range is left out, which leaves the choice to loadUsageDashboard.
    const options = range ? { range: String(range) } : {};
    const dashboard = await orSay('Failed to get usage info', () => loadUsageDashboard(options));
    // The subtype comes last, so that a member of that name in the dashboard can't replace it.
    return { ...dashboard, subtype: 'get_usage_info' };
  }
}

/** The failure's own message, if it has one. */
async function orSay<Result>(message: string, run: () => Result | Promise<Result>) {
  try {
    // The await is needed: without it, a rejected promise would leave the function without passing
    // the catch block.
    return await run();
  } catch (error) {
    throw error instanceof Error && error.message ? error : new Error(message, { cause: error });
  }
}
