import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { getCliVersion } from '../../utils/version.ts';
import type { ServeHandle } from '../runner/serveHandle.ts';
import type { ServeOptions } from '../runner/serveOptions.ts';
import type { ConnectableLog } from './daemonLog.ts';
import { openDaemonLogFile } from './daemonLogFile.ts';

/** From now on the daemon's log has a file. */
export async function startDaemonLogFile(
  log: ConnectableLog,
  { token, toolGuard: _toolGuard, ...options }: ServeOptions,
  { url, workspaceCwd }: ServeHandle,
): Promise<void> {
  const warn = (message: string) => writeStderrLineSafe(`tarn serve: ${message}`);
  const file = await openDaemonLogFile({ warn });
  const given = Object.fromEntries(
    Object.entries(options).filter(([, value]) => value !== undefined && String(value) !== ''),
  );
  log.info('daemon started', {
    url,
    workspaceCwd,
    version: getCliVersion(),
    node: process.version,
    guarded: token !== undefined,
    ...given,
  });
  log.connect(file);
}
