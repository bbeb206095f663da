/** The one way to reach a tool server, for sessions, the pool and the commands. */
import {
  SSEClientTransport,
  StreamableHTTPClientTransport,
  type Transport,
} from '@modelcontextprotocol/client';
import { validateAgentPluginStdioRuntimePaths } from '../extensions/install/containedPaths.ts';
import { scrubChildEnvironment } from '../runtime/envKeys.ts';
import { rememberKeysIn } from '../secrets/namedKeys.ts';
import { mcpTransportOf } from './mcpConfigKeys.ts';
import { createMcpFetch } from './mcpFetch.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import { createMcpAuthorization } from './oauth/mcpAuthorization.ts';
import { SdkTransport, type SendSdkMessage } from './sdkTransport.ts';
import { isFromProject } from './serverAdmission.ts';
import { StdioServerTransport } from './stdioTransport.ts';
import { WebSocketTransport } from './webSocketTransport.ts';

export async function createMcpTransport(
  name: string,
  given: MCPServerConfig,
  sendSdkMcpMessage?: SendSdkMessage,
): Promise<Transport> {
  const config = moveCredentials(moveCredentials(given, 'httpUrl'), 'url');
  // The project's own file stays as it is, or the agent could not change it.
  if (!isFromProject(given)) rememberKeysIn(config);
  switch (mcpTransportOf(config)) {
    case 'sdk':
      if (!sendSdkMcpMessage) throw new Error('No program hosts this server in this session.');
      return new SdkTransport(name, sendSdkMcpMessage);
    case 'http':
      return new StreamableHTTPClientTransport(new URL(config.httpUrl ?? ''), {
        ...getHttpOptions(name, config),
      });
    case 'sse':
      return new SSEClientTransport(new URL(config.url ?? ''), getHttpOptions(name, config));
    case 'websocket':
      return new WebSocketTransport({
        url: config.tcp ?? '',
        getHeaders: () => getSocketHeaders(name, config),
      });
    case 'stdio':
      if (config.agentPluginV1) await validateAgentPluginStdioRuntimePaths(config);
      return new StdioServerTransport({
        name,
        command: config.command ?? '',
        args: config.args ?? [],
        env: scrubChildEnvironment(process.env, {
          ...config.env,
          // These are for shells and hooks.
          ...Object.fromEntries(getMessagingKeys().map(key => [key, undefined])),
        }),
        ...(config.cwd ? { cwd: config.cwd } : {}),
      });
    case 'unknown':
      throw new Error('The server has neither "command", "httpUrl", "url" nor "tcp".');
  }
}

/** Requests to an address with a name and password in it are refused, so a header carries them. */
function moveCredentials(config: MCPServerConfig, key: 'httpUrl' | 'url'): MCPServerConfig {
  const address = config[key];
  if (!address || !URL.canParse(address)) return config;
  const url = new URL(address);
  if (!url.username && !url.password) return config;
  const written = `${url.username}:${url.password}`;
  // A percent sign may stand for itself.
  const credentials = decodeURIComponent(written.replace(/%(?![0-9a-f]{2})/gi, '%25'));
  url.username = '';
  url.password = '';
  const authorization = `Basic ${Buffer.from(credentials).toString('base64')}`;
  return { ...config, [key]: url.href, headers: { authorization, ...config.headers } };
}

function getMessagingKeys(): string[] {
  return Object.keys(process.env).filter(key =>
    key.toUpperCase().startsWith('TARN_CODE_MESSAGING_'),
  );
}

function getHttpOptions(name: string, config: MCPServerConfig) {
  return {
    fetch: createMcpFetch(name, config, createMcpAuthorization(name, config)),
    ...(config.headers ? { requestInit: { headers: config.headers } } : {}),
  };
}

async function getSocketHeaders(
  name: string,
  config: MCPServerConfig,
): Promise<Record<string, string>> {
  const token = config.authProviderType && (await createMcpAuthorization(name, config).getToken());
  return { ...(token ? { authorization: `Bearer ${token}` } : {}), ...config.headers };
}
