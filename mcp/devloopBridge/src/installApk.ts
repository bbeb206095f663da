import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { MEGABYTE, openRequest, readUpTo } from '@tarn-code/mcp-shared/httpRequest';
import { ToolFailure } from '@tarn-code/mcp-shared/tools';
import { type AppEndpoint, isSuccess } from './appEndpoint.ts';
import { logEvent } from './bridgeLog.ts';
import { type BridgeConfig, incomingFolder } from './config.ts';
import { findRelayObstacle, getFileAddress } from './relayAccess.ts';

const DOWNLOAD_TIMEOUT_MS = 300_000;
const MAX_BUILD_BYTES = 1024 * MEGABYTE;

/** Downloads a build from the relay and has the app install it. */
export async function installApk(
  config: BridgeConfig,
  app: AppEndpoint,
  args: { build_id?: unknown },
): Promise<object> {
  const obstacle = findRelayObstacle(config);
  if (obstacle) throw new ToolFailure(obstacle);
  const buildId = readBuildId(args.build_id);

  const path = join(incomingFolder, `${buildId}.apk`);
  await mkdir(incomingFolder, { recursive: true });
  await download(config, buildId, path);
  const { size } = await stat(path);
  logEvent('apk_downloaded', { build_id: buildId, size, path });
  return { accepted: true, build_id: buildId, size, ...(await app.install(path)) };
}

/** It becomes the name of a file, so it must not lead to another folder. */
function readBuildId(value: unknown): string {
  if (value === undefined || value === null || value === '') {
    throw new ToolFailure('build_id is required');
  }
  if (typeof value !== 'string' || /[/\\\0]/.test(value) || value === '.' || value === '..') {
    throw new ToolFailure(`build_id must be a plain file name: ${JSON.stringify(value)}`);
  }
  return value;
}

/** The final name appears only when the file is whole. */
async function download(config: BridgeConfig, buildId: string, path: string): Promise<void> {
  // Relay and agent may ask for the same build at once.
  const temporary = `${path}.${randomUUID()}.part`;
  const headers = { Authorization: `Bearer ${config.deviceToken}` };
  const options = { headers, timeoutMs: DOWNLOAD_TIMEOUT_MS };
  try {
    await openRequest(getFileAddress(config.relayWs, buildId), options, async answer => {
      const { statusCode: status = 0 } = answer;
      if (!isSuccess(status)) {
        // The reason stands at the beginning, and the relay may have more to say than anybody reads.
        const { value = '' } = await answer[Symbol.asyncIterator]().next();
        answer.destroy();
        const text = String(value).slice(0, 200);
        throw new ToolFailure(`apk download failed: HTTP ${status} ${text}`);
      }
      await pipeline(readUpTo(MAX_BUILD_BYTES, answer), createWriteStream(temporary));
    });
    await rename(temporary, path);
  } catch (error) {
    if (error instanceof ToolFailure) throw error;
    const message = error instanceof Error ? error.message : String(error);
    throw new ToolFailure(`apk download failed: ${message}`);
  } finally {
    await rm(temporary, { force: true });
  }
}
