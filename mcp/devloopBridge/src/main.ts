import { createDispatcher } from '@tarn-code/mcp-shared/mcpDispatcher';
import { startStdioServer } from '@tarn-code/mcp-shared/stdioServer';
import { AppEndpoint } from './appEndpoint.ts';
import { logEvent } from './bridgeLog.ts';
import { loadConfig } from './config.ts';
import { findRelayObstacle } from './relayAccess.ts';
import { RelayConnection } from './relayConnection.ts';
import { answerRequest, createOperations } from './relayRequests.ts';

const config = loadConfig();
const operations = createOperations({
  config,
  app: new AppEndpoint(config.appSecret),
  isRelayConnected: () => relay.relayConnected,
});
const relay = new RelayConnection(config, payload => answerRequest(operations, payload));
if (!findRelayObstacle(config)) relay.connect();

startStdioServer({
  handleRequest: createDispatcher('devloop-bridge', operations),
  events: {
    requestFailed: (method, error) => logEvent('request_unhandled_error', { method, error }),
    inputEnded: () => logEvent('stdin_closed'),
  },
});
