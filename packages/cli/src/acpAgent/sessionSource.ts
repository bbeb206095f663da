import {
  DAEMON_OWNED_STANDALONE_CREATION_KEY,
  SESSION_META_KEYS,
} from '@tarn-code/acp-bridge/protocol/metaKeys';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

/** For whom a session was begun: a chat, a schedule, another session. */
export interface SessionSource {
  sourceType: string;
  sourceId?: string;
  /** The session whose model has started it. */
  parentSessionId?: string;
  /** It belongs to no project, and the daemon looks after its folder. */
  daemonOwnedStandaloneCreation?: true;
}

export function getSessionSource({ _meta }: { _meta?: unknown }): SessionSource | undefined {
  return readSessionSource(readMember(_meta, SESSION_META_KEYS.source));
}

/** From a record in which the members may have any type. */
export function readSessionSource(given: unknown): SessionSource | undefined {
  const sourceType = readText(given, 'sourceType');
  if (sourceType === undefined) return undefined;
  const sourceId = readText(given, 'sourceId');
  const parentSessionId = readText(given, 'parentSessionId');
  return {
    sourceType,
    ...(sourceId !== undefined && { sourceId }),
    ...(parentSessionId !== undefined && { parentSessionId }),
    ...(readMember(given, DAEMON_OWNED_STANDALONE_CREATION_KEY) === true && {
      daemonOwnedStandaloneCreation: true,
    }),
  };
}
