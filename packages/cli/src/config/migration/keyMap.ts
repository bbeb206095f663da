import { getSettingsSchema } from '../settingsSchema/settingsSchema.ts';

/** The first format had no sections. From each of its keys to the place that holds it now. */
export const V1_TO_V2_MIGRATION_MAP: Readonly<Record<string, string>> = {
  model: 'model.name',
  modelBaseUrl: 'model.baseUrl',
  memory: 'memory.enableManagedAutoMemory',
  telemetry: 'telemetry.enabled',
  language: 'general.language',
  outputLanguage: 'general.outputLanguage',
  preferredEditor: 'general.preferredEditor',
  vimMode: 'general.vimMode',
  theme: 'ui.theme',
  customThemes: 'ui.customThemes',
  statusLine: 'ui.statusLine',
  hideBanner: 'ui.hideBanner',
  hideTips: 'ui.hideTips',
  hideWindowTitle: 'ui.hideWindowTitle',
  approvalMode: 'tools.approvalMode',
  sandbox: 'tools.sandbox',
  allowedTools: 'tools.allowed',
  allowedMcpServers: 'mcp.allowed',
  excludedMcpServers: 'mcp.excluded',
  authType: 'security.auth.selectedType',
  folderTrust: 'security.folderTrust.enabled',
  contextFileNames: 'context.fileNames',
  includeDirectories: 'context.includeDirectories',
  bugCommand: 'advanced.bugCommand',
  dnsResolutionOrder: 'advanced.dnsResolutionOrder',
  excludedEnvVars: 'advanced.excludedEnvVars',
  coreTools: 'coreTools',
  excludeTools: 'excludeTools',
  mcpServers: 'mcpServers',
};

/** Once a plain value, now a section: holding an object, such a key is up to date. */
export const V2_CONTAINER_KEYS: ReadonlySet<string> = new Set(
  Object.keys(V1_TO_V2_MIGRATION_MAP).filter(
    key => getSettingsSchema()[key]?.properties !== undefined,
  ),
);

/** Flags that said what is off, and those that now say what is on. */
export const DISABLE_FLAGS: Readonly<Record<string, string>> = {
  'general.disableCoAuthor': 'general.gitCoAuthor',
  'tools.disableBuiltinRipgrep': 'tools.useBuiltinRipgrep',
  'tools.disableWebSearch': 'tools.webSearch.enabled',
  'context.disableGitIgnore': 'context.respectGitIgnore',
  'context.disableTarnIgnore': 'context.respectTarnIgnore',
  'memory.disableAutoMemory': 'memory.enableManagedAutoMemory',
  'security.disableFolderTrust': 'security.folderTrust.enabled',
};
