import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

/** Read once at start. What is missing is an empty text. */
export interface BridgeConfig {
  relayWs: string;
  deviceId: string;
  deviceToken: string;
  appSecret: string;
}

/** The host app's own folder. The runtime with its `PREFIX` lies in it. */
const filesFolder = process.env['DEVLOOP_FILES_DIR'] || dirname(process.env['PREFIX'] || homedir());

export const incomingFolder = join(filesFolder, 'devloop', 'incoming');

export function loadConfig(): BridgeConfig {
  const {
    DEVLOOP_RELAY_WS: relayWs,
    DEVLOOP_DEVICE_ID: deviceId,
    DEVLOOP_DEVICE_TOKEN: deviceToken,
    DEVLOOP_APP_SECRET: appSecret,
  } = process.env;
  const file = relayWs && deviceId && deviceToken ? {} : readBridgeFile();
  return {
    relayWs: relayWs || file.relay_ws || '',
    deviceId: deviceId || file.device_id || '',
    deviceToken: deviceToken || file.device_token || '',
    appSecret: appSecret || readText('app-secret').trim(),
  };
}

interface BridgeFile {
  relay_ws?: string;
  device_id?: string;
  device_token?: string;
}

function readBridgeFile(): BridgeFile {
  try {
    const values: Record<string, unknown> = Object(JSON.parse(readText('bridge.json')));
    const texts = Object.entries(values).filter(([, value]) => typeof value === 'string');
    return Object.fromEntries(texts);
  } catch {
    // Without it the relay side doesn't start, and `devloop_status` says so.
    return {};
  }
}

/** Empty when the app has not written the file yet. */
function readText(name: string): string {
  try {
    return readFileSync(join(filesFolder, 'devloop', name), 'utf8');
  } catch {
    return '';
  }
}
