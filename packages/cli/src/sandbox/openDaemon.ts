import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isPidAlive } from '@tarn-code/core/utils/process/processIdentity';
import { getLiveDiscoveryPath } from '../utils/liveDiscoveryPath.ts';

/**
 * A daemon without a token works for every program that reaches it. One in a sandbox with the network of this
 * machine would get out by it, since the sessions of the daemon run outside.
 */
export function assertNoOpenDaemon(): void {
  const record = parseJson(readTextIfPresent(getLiveDiscoveryPath()) ?? '');
  const url = readText(record, 'url');
  const isOpen = readText(record, 'token') === undefined;
  if (url === undefined || !isOpen || !isPidAlive(Number(readMember(record, 'pid')))) return;
  throw new FatalConfigError(
    `Programs in the sandbox could work outside of it by the daemon at ${url}, which asks for no token. End it, or start it with TARN_SERVER_TOKEN.`,
  );
}
