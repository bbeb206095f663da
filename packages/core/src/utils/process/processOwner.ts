/**
 * Whether the process that owns a file still runs. Containers and other machines may share the folder, but
 * not the process ids: a number that is free here may be at work there.
 */
import { createHash } from 'node:crypto';
import { hostname } from 'node:os';
import {
  isPidAlive,
  isZombie,
  readLocalBootId,
  readPidNamespaceId,
  readProcStartToken,
} from './processIdentity.ts';

export interface ProcessOwner {
  pid: number;
  /** From `getProcessPlace` or `getProcessPlaceKey`. Records of earlier versions have none. */
  place?: string | undefined;
  /** From `readProcStartToken`: the id may belong to a later process. */
  start?: string | null | undefined;
}

/** `elsewhere`: nothing can be said but by how long it has been silent. */
export function findOwner({ pid, place, start }: ProcessOwner): 'running' | 'gone' | 'elsewhere' {
  const own = getOwnPlace();
  if (place !== undefined && place !== own.text && place !== own.key) {
    const [host, boot, namespace] = place.split(' ');
    const isEarlierBoot = namespace !== undefined && host === own.host && boot !== own.boot;
    return isEarlierBoot ? 'gone' : 'elsewhere';
  }
  if (!isPidAlive(pid) || isZombie(pid)) return 'gone';
  const current = start ? readProcStartToken(pid) : null;
  return current === null || current === start ? 'running' : 'gone';
}

/** Where the ids of this process and its neighbours mean something. */
export function getProcessPlace(): string {
  return getOwnPlace().text;
}

/** The same for names of files. */
export function getProcessPlaceKey(): string {
  return getOwnPlace().key;
}

interface Place {
  host: string;
  boot: string;
  text: string;
  key: string;
}

let ownPlace: Place | undefined;

function getOwnPlace(): Place {
  if (ownPlace) return ownPlace;
  const host = hostname();
  const boot = readLocalBootId() ?? '';
  const text = `${host} ${boot} ${readPidNamespaceId() ?? ''}`;
  const key = createHash('sha256').update(text).digest('hex').slice(0, 8);
  ownPlace = { host, boot, text, key };
  return ownPlace;
}
