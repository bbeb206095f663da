/** Keeps the live sessions in step with what a client changes for all of them. */
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { refreshMemoryInstruction } from '@tarn-code/core/memory/store/memoryRefresh';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { reloadPluginsRuntime } from '../../slashCommands/shared/extensionReload.ts';
import type { Session } from '../session/acpSession.ts';

type Sessions = ReadonlyMap<string, Session>;

/** So that rules count at once, and not only when the sessions notice the file. */
export function syncLivePermissionManagers(
  sessions: Iterable<Pick<Session, 'config'>>,
  type: PermissionRuleType,
  before: readonly string[],
  after: readonly string[],
): void {
  for (const { config } of sessions) {
    const manager = config.getPermissionManager();
    try {
      for (const rule of before) {
        if (!after.includes(rule)) manager?.removePersistentRule(rule, type);
      }
      for (const rule of after) {
        if (!before.includes(rule)) manager?.addPersistentRule(rule, type);
      }
    } catch (error) {
      logger.warn(`Failed to sync permission rules to a live session: ${getErrorMessage(error)}`);
    }
  }
}

/** Those for which a project's file counts. What one project allows is nothing for another. */
export function findSessionsWithSettings(
  sessions: Sessions,
  { workspace }: Pick<LoadedSettings, 'workspace'>,
): Session[] {
  return [...sessions.values()].filter(
    ({ settings }) => settings.workspace.path === workspace.path,
  );
}

/** After something was remembered or forgotten. A session that can't follow logs it itself. */
export async function refreshLiveSessionMemoryInstructions(
  sessions: Sessions,
  logContext: string,
): Promise<void> {
  await Promise.all(
    [...sessions.values()].map(session =>
      session.run(() =>
        refreshMemoryInstruction(session.config, {
          logContext: `${logContext} session ${session.id}`,
        }),
      ),
    ),
  );
}

/** Reads the skills anew in every session. Gives how many could not follow. */
export async function refreshLiveSkills(
  sessions: Sessions,
  { withExtensions = false } = {},
): Promise<number> {
  const outcomes = await Promise.all(
    [...sessions.values()].map(session =>
      session.run(() => refreshSkills(session, withExtensions)),
    ),
  );
  return outcomes.filter(failures => failures > 0).length;
}

/** With their commands, tools and connections, after a client has changed which extensions there are. */
export async function refreshLiveExtensions(
  sessions: Sessions,
): Promise<{ refreshed: number; failed: number }> {
  const outcomes = await Promise.allSettled(
    [...sessions.values()].map(session =>
      session.run(() =>
        reloadPluginsRuntime({
          config: session.config,
          reloadCommands: () => session.sendAvailableCommandsUpdate(),
        }),
      ),
    ),
  );
  const failures = outcomes.flatMap(it => (it.status === 'rejected' ? [it.reason] : []));
  for (const failure of failures) {
    logger.warn(`A session keeps its extensions: ${getErrorMessage(failure)}`);
  }
  return { refreshed: outcomes.length - failures.length, failed: failures.length };
}

/** One step that fails does not keep the next from being tried. */
/** The session would notice the file by itself, but only after its next prompt may have begun. */
function followSkillSwitches({ config }: Session): void {
  const { merged } = loadSettings(config.getTargetDir(), {
    skipLoadEnvironment: true,
    workspaceTrusted: config.isTrustedFolder() === true,
  });
  config.disabledSkillNames = merged.skills?.disabled ?? [];
}

async function refreshSkills(session: Session, withExtensions: boolean): Promise<number> {
  followSkillSwitches(session);
  const { config } = session;
  const skills = config.getSkillManager();
  // The client is told below, whatever has become of them.
  skills?.suppressNextSlashReload();
  const steps = [
    () => (withExtensions ? config.getExtensionManager()?.refreshCache() : undefined),
    () => skills?.refreshCache({ throwOnError: true }),
    () => session.sendAvailableCommandsUpdate(),
  ];
  let failures = 0;
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures++;
      logger.warn(`A session could not refresh its skills: ${getErrorMessage(error)}`);
    }
  }
  return failures;
}

const logger = createDebugLogger('ACP');
