import type { SendSdkMcpMessage } from '@tarn-code/core/config/lifecycle';
import { BaseController, readPayload } from './baseController.ts';

/** Tool servers that live in the driving program: it carries the messages to them. */
export class SdkMcpController extends BaseController {
  /** For the tool client of the session. Gives the server's answer. */
  createSendSdkMcpMessage(): SendSdkMcpMessage {
    return async (server, message) => {
      const response = await this.requests.sendRequest({
        timeoutMs: MCP_MESSAGE_TIMEOUT_MS,
        write: requestId =>
          this.context.streamJson.emitControlRequest(requestId, {
            subtype: 'mcp_message',
            server_name: server,
            message,
          }),
      });
      return readPayload(response)['message'];
    };
  }

  override cleanup(): void {
    this.context.sdkMcpServers.clear();
  }

  protected async handleRequestPayload(): Promise<object> {
    const manager = this.context.config.getToolRegistry()?.getMcpClientManager();
    return {
      subtype: 'mcp_server_status',
      mcp_servers: [...this.context.sdkMcpServers].map(name => ({
        name,
        status: manager?.getServerStatus(name) ?? 'disconnected',
      })),
    };
  }
}

/** The tool client has shorter limits of its own; this one only keeps the books clean. */
const MCP_MESSAGE_TIMEOUT_MS = 10 * 60_000;
