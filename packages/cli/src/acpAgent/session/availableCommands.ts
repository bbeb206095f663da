import type { AvailableCommand } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import type { SkillDetail, SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import {
  getAvailableCommands,
  getCommandService,
} from '../../slashCommands/registry/commandService.ts';

export interface CommandsSnapshot {
  availableCommands: AvailableCommand[];
  availableSkills?: string[];
  /** From where they come. */
  availableSkillDetails?: SkillDetail[];
}

/** Exactly the commands that run here. */
export async function buildAvailableCommandsSnapshot(config: Config): Promise<CommandsSnapshot> {
  // It is asked for when something has changed.
  await (await getCommandService(config)).reload();
  const commands = (await getAvailableCommands(config, undefined, 'acp')).filter(
    ({ hidden, userInvocable }) => !hidden && userInvocable !== false,
  );
  const skills = commands.filter(({ kind }) => kind === 'skill').map(({ name }) => name);
  const availableSkillDetails = commands.flatMap(({ skillDetail }) => skillDetail ?? []);
  return {
    availableCommands: commands.map(toAvailableCommand),
    ...(skills.length > 0 && { availableSkills: skills, availableSkillDetails }),
  };
}

function toAvailableCommand({
  name,
  description,
  argumentHint,
  subCommands = [],
}: SlashCommand): AvailableCommand {
  const hint = argumentHint ?? subCommands.map(command => command.name).join(' | ');
  return { name, description, ...(hint && { input: { hint } }) };
}
