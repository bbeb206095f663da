/*
 * Builds the list of commands and skills for an ACP client, and has the session send its commands
 * again when the prompts of tool servers change. Changes are gathered behind a short timer. The
 * subscription and the timer are handed to the config as an owned resource, which ends both on
 * release.
 */
import type { AvailableCommand } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { SkillDetail, SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import {
  getAvailableCommands,
  reloadCommands,
} from '../../slashCommands/registry/commandService.ts';
import type { Session } from './acpSession.ts';

export interface CommandsSnapshot {
  availableCommands: AvailableCommand[];
  availableSkills?: string[];
  /** From where they come. */
  availableSkillDetails?: SkillDetail[];
}

/** Exactly the commands that run here. */
export async function buildAvailableCommandsSnapshot(config: Config): Promise<CommandsSnapshot> {
  // It is asked for when something has changed.
  await reloadCommands(config);
  // Only an explicit false excludes a command here; a missing userInvocable counts as allowed.
  const commands = (await getAvailableCommands(config, undefined, 'acp')).filter(
    ({ hidden, userInvocable }) => !hidden && userInvocable !== false,
  );
  // Decides about both skill fields: without a command of this kind, the details are left out as
  // well.
  const skills = commands.filter(({ kind }) => kind === 'skill').map(({ name }) => name);
  const availableSkillDetails = commands.flatMap(({ skillDetail }) => skillDetail ?? []);
  return {
    availableCommands: commands.map(toAvailableCommand),
    ...(skills.length > 0 && { availableSkills: skills, availableSkillDetails }),
  };
}

/** Prompts of tool servers are commands, and come and go with their servers. */
export function followServerPrompts(session: Session): void {
  const { config } = session;
  let soon: NodeJS.Timeout | undefined;
  const tell = () => {
    // Cleared before sending, so that a change which arrives during the update starts a timer of
    // its own.
    soon = undefined;
    session
      .run(() => session.sendAvailableCommandsUpdate())
      .catch(error => logger.debug('The commands could not be sent:', error));
  };
  const unsubscribe = config.getPromptRegistry()?.subscribe(() => {
    // Later changes don't move a timer that is already set: changes at 0, 40 and 90 ms give one
    // update, due at 100 ms. unref lets the process end without waiting for it.
    soon ??= setTimeout(tell, JOIN_MS).unref();
  });
  config.addOwnedResource({
    name: 'prompts of tool servers',
    release() {
      unsubscribe?.();
      // Needed besides unsubscribing, since a timer that is already set would still fire.
      clearTimeout(soon);
    },
  });
}

/** A server gives many at once. */
const JOIN_MS = 100;

function toAvailableCommand({
  name,
  description,
  argumentHint,
  subCommands = [],
}: SlashCommand): AvailableCommand {
  // Subcommands 'add' and 'list' give 'add | list'. With neither hint nor subcommands the text is
  // empty, and input is left out.
  const hint = argumentHint ?? subCommands.map(command => command.name).join(' | ');
  return { name, description, ...(hint && { input: { hint } }) };
}

const logger = createDebugLogger('ACP');
