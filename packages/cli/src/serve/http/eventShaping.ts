import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';

/** What a restored session brings along, where it does. */
export interface ReplayArrays {
  compactedReplay?: DaemonEventEnvelope[];
  liveJournal?: DaemonEventEnvelope[];
}

/** The event as clients of a workspace may see it. The bus keeps it as it was. */
export function shapeForClient(
  event: DaemonEventEnvelope,
  isWorkspaceTrusted: boolean,
): DaemonEventEnvelope {
  return omitSkillDetailsForSdkSurface(
    isWorkspaceTrusted ? event : redactWorkflowsFromAvailableCommandsEvent(event),
  );
}

export function shapeReplayForClient<Replay extends ReplayArrays>(
  replay: Replay,
  isWorkspaceTrusted: boolean,
): Replay {
  return omitSkillDetailsFromReplayArrays(
    isWorkspaceTrusted ? replay : redactWorkflowsFromReplayArrays(replay),
  );
}

/** Workflows of a project that isn't trusted can't be started, so they are not offered. */
export function redactWorkflowsFromAvailableCommandsEvent(
  event: DaemonEventEnvelope,
): DaemonEventEnvelope {
  return changeCommandsUpdate(event, update => {
    const commands = update['availableCommands'];
    if (!Array.isArray(commands)) return update;
    const rest = commands.filter(command => readText(command, 'name') !== 'workflows');
    return rest.length === commands.length ? update : { ...update, availableCommands: rest };
  });
}

/** From where a skill comes is a path of the user's machine. */
export function omitSkillDetailsForSdkSurface(event: DaemonEventEnvelope): DaemonEventEnvelope {
  return changeCommandsUpdate(event, update => {
    const { _meta: meta, ...rest } = update;
    if (!isRecord(meta) || !Object.hasOwn(meta, 'availableSkillDetails')) return update;
    const { availableSkillDetails: _details, ..._meta } = meta;
    return Object.keys(_meta).length > 0 ? { ...update, _meta } : rest;
  });
}

export function redactWorkflowsFromReplayArrays<Replay extends ReplayArrays>(
  replay: Replay,
): Replay {
  return mapReplayArrays(replay, redactWorkflowsFromAvailableCommandsEvent);
}

export function omitSkillDetailsFromReplayArrays<Replay extends ReplayArrays>(
  replay: Replay,
): Replay {
  return mapReplayArrays(replay, omitSkillDetailsForSdkSurface);
}

function mapReplayArrays<Replay extends ReplayArrays>(
  replay: Replay,
  change: (event: DaemonEventEnvelope) => DaemonEventEnvelope,
): Replay {
  const { compactedReplay, liveJournal } = replay;
  if (!compactedReplay && !liveJournal) return replay;
  return {
    ...replay,
    ...(compactedReplay && { compactedReplay: compactedReplay.map(change) }),
    ...(liveJournal && { liveJournal: liveJournal.map(change) }),
  };
}

type Update = Record<string, unknown>;

/** The update lies in the data of the event, or is the data. */
function changeCommandsUpdate(
  event: DaemonEventEnvelope,
  change: (update: Update) => Update,
): DaemonEventEnvelope {
  const { type, data } = event;
  if (type !== SESSION_EVENTS.update || !isRecord(data)) return event;
  const isWrapped = isRecord(data['update']);
  const update = isRecord(data['update']) ? data['update'] : data;
  if (update['sessionUpdate'] !== 'available_commands_update') return event;
  const changed = change(update);
  if (changed === update) return event;
  return { ...event, data: isWrapped ? { ...data, update: changed } : changed };
}
