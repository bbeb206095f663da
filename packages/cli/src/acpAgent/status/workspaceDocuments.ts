/*
 * Builds the documents that describe a workspace as a whole: its tools, its skills and its model
 * providers. Each builder reads the configuration afresh and puts its findings after the same
 * opening fields from describeWorkspace. Nothing is kept between calls.
 */
import { mapDomainErrorToErrorKind } from '@tarn-code/acp-bridge/errors/errorKinds';
import type { Config } from '@tarn-code/core/config/config';
import { sanitizeProviderBaseUrl } from '@tarn-code/core/models/providerUrl';
import { SkillManager } from '@tarn-code/core/skills/skillManager';
import { describeSkills } from '@tarn-code/core/skills/skillsStatus';
import { isDiscoveredMcpTool } from '@tarn-code/core/tools/base/discoveredTools';
import { buildCurrent } from '../../config/providerStatus.ts';
import { describeWorkspace } from './statusDocument.ts';

/**
 * Without a registry the document is still complete: it says that it is not initialized and has an
 * empty list of tools. Only tools discovered on an MCP server carry a server name.
 */
export function buildWorkspaceToolsStatus(config: Config): object {
  const registry = config.getToolRegistry();
  const tools = registry?.getAllTools() ?? [];
  return {
    ...describeWorkspace(config),
    initialized: registry !== undefined,
    acpChannelLive: true,
    errors: [],
    tools: tools.map(tool => ({
      name: tool.name,
      displayName: tool.displayName,
      description: tool.description,
      kind: tool.kind,
      enabled: !registry?.isToolDisabled(tool.name),
      ...(isDiscoveredMcpTool(tool) && { serverName: tool.serverName }),
    })),
  };
}

export async function buildWorkspaceSkillsStatus(config: Config): Promise<object> {
  // A screen for settings shows them before there is any session.
  const manager = config.getSkillManager() ?? new SkillManager(config);
  // The mapping function goes along so that errors are sorted into the kinds of the protocol.
  const status = await describeSkills(manager, config, mapDomainErrorToErrorKind);
  return { ...describeWorkspace(config), ...status };
}

/** Names and addresses, and never a key. */
export function buildWorkspaceProvidersStatus(config: Config): object {
  const models = config.getAllConfiguredModels();
  const providers = new Map<string, object[]>();
  for (const { id, label, authType, baseUrl } of models) {
    // Groups the models by how they authenticate, in the order in which each type first appears.
    // Models of types a, b, a give a with two models and then b with one; setting a known key
    // again does not move it.
    const known = providers.get(authType) ?? [];
    providers.set(authType, known);
    known.push({ id, name: label, ...(baseUrl && { baseUrl: sanitizeProviderBaseUrl(baseUrl) }) });
  }
  // The address in use comes from the content generator's configuration, and from the model
  // registry only if that has none.
  const current = buildCurrent(
    config.getAuthType(),
    config.getModel(),
    config.getContentGeneratorConfig()?.baseUrl ??
      config.getCurrentModelRegistryBaseUrl() ??
      undefined,
    config.fastModel,
    config.visionModel,
  );
  return {
    ...describeWorkspace(config),
    initialized: true,
    approvalMode: config.getApprovalMode(),
    providers: Array.from(providers, ([authType, list]) => ({ authType, models: list })),
    ...(current && { current }),
  };
}
