/*
 * Tells other programs of the same user where the daemon listens, through a JSON file that exists
 * while it runs. Constructing the class starts publishing at once: a record is built from the
 * daemon's options, checked, and written under a lease on its folder. Only the holder of that
 * lease may later remove the file. A failed attempt is repeated after RETRY_MS, so a daemon that
 * finds the folder locked takes over once the lock is free. Closing may happen during any of these
 * steps, which is why a flag is checked after the wait.
 */
import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { readSecret } from '@tarn-code/core/secrets/brandSecret';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { FileLockError } from '@tarn-code/core/utils/files/fileLock';
import type { FolderLease } from '@tarn-code/core/utils/files/folderLease';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import {
  getLiveDiscoveryPath,
  LIVE_DISCOVERY_RELATIVE_PATH,
} from '../../utils/liveDiscoveryPath.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { formatHostForAuthority, isLoopbackBind } from '../gates/listenerIdentity.ts';
import { hostedService } from '../services/hostedService.ts';
import {
  assertSameDirectory,
  lockDiscoveryDirectory,
  prepareDiscoveryDirectory,
} from './discoveryDirectory.ts';

/** By it, other programs of the same user find the daemon that runs. */
export interface LiveDiscoveryRecord {
  url: string;
  token?: string;
  protocolVersion: number;
  pid: number;
  instanceNonce: string;
}

/**
 * Publishes the daemon for as long as it runs. The first one stays; the others look again, and one of them
 * takes its place when it has ended.
 */
export class LiveDiscovery {
  private readonly daemon: ServeDaemon;
  /**
   * Undefined until this process has written a record. Without it, close() leaves the file alone,
   * as it may be another daemon's.
   */
  private lease: FolderLease | undefined;
  private timer: NodeJS.Timeout | undefined;
  private isClosed = false;
  private hasWarned = false;

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
    void this.publish();
  }

  close(): void {
    // Set first, so that a publish() which still waits for the lock sees it, and cleans up by
    // itself.
    this.isClosed = true;
    clearTimeout(this.timer);
    // After the lease was lost, the file may already be that of another daemon.
    if (!this.lease || this.lease.compromised) return;
    // The file goes before the lease. The other way round, the next daemon could write its record
    // in between, and this would delete it.
    rmSync(getLiveDiscoveryPath(), { force: true });
    this.lease.release();
  }

  private async publish(): Promise<void> {
    const record = createRecord(this.daemon);
    // This ends the matter without a retry, since the address on which the daemon listens stays
    // unsuitable.
    if (!record) return;
    try {
      // When its folder was removed, the record is written anew.
      const onLost = () => void (this.isClosed || this.publish());
      const lease = await writeLiveDiscoveryFile(record, Storage.getGlobalTarnDir(), onLost);
      // close() may have run during the wait, when there was no lease yet that it could release.
      if (this.isClosed) {
        rmSync(getLiveDiscoveryPath(), { force: true });
        lease.release();
        return;
      }
      this.lease = lease;
    } catch (error) {
      // A held lock is the usual case of a second daemon and is passed over in silence. Other
      // failures are told once, not again with each retry.
      if (!(error instanceof FileLockError) && !this.hasWarned) {
        this.hasWarned = true;
        this.daemon.log.warn(`other programs can't find this daemon: ${getErrorMessage(error)}`);
      }
      // With unref() the timer alone doesn't keep the process alive.
      if (!this.isClosed) this.timer = setTimeout(() => this.publish(), RETRY_MS).unref();
    }
  }
}

export const liveDiscovery = hostedService(
  'discovery',
  (daemon: ServeDaemon) => new LiveDiscovery(daemon),
  discovery => discovery.close(),
);

/** Gives the lease by which the record belongs to this process. */
export async function writeLiveDiscoveryFile(
  record: LiveDiscoveryRecord,
  baseDir = Storage.getGlobalTarnDir(),
  onLost?: () => void,
): Promise<FolderLease> {
  assertSafeRecord(record);
  const folder = prepareDiscoveryDirectory(baseDir, dirname(LIVE_DISCOVERY_RELATIVE_PATH));
  const lease = await lockDiscoveryDirectory(folder, onLost);
  try {
    // The wait for the lock leaves time for another folder to be put in this place, so it is
    // compared again before the token is written there.
    assertSameDirectory(folder);
    const text = `${JSON.stringify(record)}\n`;
    atomicWriteFileSync(getLiveDiscoveryPath(baseDir), text, { mode: 0o600, forceMode: true });
    return lease;
  } catch (error) {
    // Otherwise the folder would stay locked, and the next attempt would fail on the lock of its
    // own process.
    lease.release();
    throw error;
  }
}

/** Nothing else is written, and whoever reads a record asks this before he trusts it. */
export function assertSafeRecord(record: unknown): asserts record is LiveDiscoveryRecord {
  const invalid = () => new Error('Live discovery record is invalid.');
  if (!isRecord(record)) throw invalid();
  const { url, token, protocolVersion, pid, instanceNonce } = record;
  const isText = typeof url === 'string' && typeof instanceNonce === 'string';
  if (!isText || (token !== undefined && typeof token !== 'string')) throw invalid();
  if (!URL.canParse(url)) throw new Error('Live discovery URL is invalid.');
  const { protocol, hostname, username, password } = new URL(url);
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  const isLoopback = host === 'localhost' || host === '::1' || /^127\.[\d.]+$/.test(host);
  if (!/^https?:$/.test(protocol) || !isLoopback || username || password) {
    throw new Error('Live discovery URL must be a loopback HTTP URL.');
  }
  const isPositive = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0;
  // A missing token is valid, an empty one is not.
  const hasGoodToken = token === undefined || (token.length > 0 && token.length <= MAX_TOKEN);
  if (
    !isPositive(protocolVersion) ||
    !isPositive(pid) ||
    !NONCE.test(instanceNonce) ||
    !hasGoodToken
  ) {
    throw invalid();
  }
}

/** Nothing for a daemon that can't be reached on a loopback address. */
function createRecord({
  options,
  token,
  instanceNonce,
  getPort,
}: ServeDaemon): LiveDiscoveryRecord | undefined {
  const { hostname, tlsCert } = options;
  const isEverywhere = ['0.0.0.0', '::', '[::]'].includes(hostname);
  if (!isEverywhere && !isLoopbackBind(hostname)) return undefined;
  const host = isEverywhere ? '127.0.0.1' : formatHostForAuthority(hostname);
  return {
    url: `${tlsCert === undefined ? 'http' : 'https'}://${host}:${getPort()}`,
    ...(token && { token: readSecret(token) }),
    protocolVersion: 1,
    pid: process.pid,
    instanceNonce,
  };
}

const RETRY_MS = 5_000;
const NONCE = /^[0-9a-f]{32}$/;
const MAX_TOKEN = 4_096;
