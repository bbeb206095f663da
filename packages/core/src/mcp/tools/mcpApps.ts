/** What a server says of the small user interfaces that belong to its tools. */
import { isRecord } from '../../utils/json/isRecord.ts';
import type { DiscoveredMCPTool } from './discoveredMcpTool.ts';

export const MCP_APPS_EXTENSION = 'io.modelcontextprotocol/ui';
export const MCP_APPS_MIME_TYPE = 'text/html;profile=mcp-app';

interface WithMeta {
  _meta?: Record<string, unknown> | undefined;
}

/** Only an address of this kind of resource counts. */
export function getMcpAppResourceUri({ _meta: meta }: WithMeta): string | undefined {
  const ui = readUi(meta);
  const uri = ui?.['resourceUri'] ?? meta?.['ui/resourceUri'];
  return typeof uri === 'string' && uri.startsWith('ui://') ? uri : undefined;
}

/** Some tools are only for the interface that belongs to them. */
export function isMcpToolVisibleToModel({ _meta: meta }: WithMeta): boolean {
  const visibility = readUi(meta)?.['visibility'] ?? undefined;
  return visibility === undefined || (Array.isArray(visibility) && visibility.includes('model'));
}

/** The listing of resources may describe the interface of a tool. */
export function applyListingAppResourceUi(
  tools: DiscoveredMCPTool[],
  resources: ReadonlyArray<WithMeta & { uri: string }>,
): DiscoveredMCPTool[] {
  const interfaces = new Map(
    resources.flatMap(({ uri, _meta }) => {
      const ui = readUi(_meta);
      return ui ? [[uri, ui] as const] : [];
    }),
  );
  if (interfaces.size === 0) return tools;
  return tools.map(tool => {
    const ui = tool.appResourceUri && interfaces.get(tool.appResourceUri);
    return ui ? tool.withAppResourceUi(ui) : tool;
  });
}

export interface McpAppResourceMetadata {
  csp?: Record<string, string[]>;
  permissions?: Record<string, object>;
}

/** What the interface may load and use. The tool's own words count before those of the listing. */
export function getMcpAppResourceMetadata(
  meta: Record<string, unknown> | undefined,
  listedUi: Record<string, unknown> | undefined,
): McpAppResourceMetadata {
  const ui = readUi(meta) ?? listedUi ?? {};
  const csp = isRecord(ui['csp']) ? ui['csp'] : {};
  const domains = CSP_MEMBERS.flatMap(name => {
    const values = Array.isArray(csp[name]) ? csp[name].filter(isText) : [];
    return values.length > 0 ? [[name, values] as const] : [];
  });
  const asked = isRecord(ui['permissions']) ? ui['permissions'] : {};
  const permissions = APP_PERMISSIONS.filter(name => isRecord(asked[name]));
  return {
    ...(domains.length > 0 ? { csp: Object.fromEntries(domains) } : {}),
    ...(permissions.length > 0
      ? { permissions: Object.fromEntries(permissions.map(name => [name, {}])) }
      : {}),
  };
}

function readUi(meta: Record<string, unknown> | undefined): Record<string, unknown> | undefined {
  const ui = meta?.['ui'];
  return isRecord(ui) ? ui : undefined;
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

const CSP_MEMBERS = [
  'connectDomains',
  'resourceDomains',
  'frameDomains',
  'baseUriDomains',
] as const;
const APP_PERMISSIONS = ['camera', 'microphone', 'geolocation', 'clipboardWrite'] as const;
