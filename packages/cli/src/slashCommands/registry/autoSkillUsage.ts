/*
 * Notes the use of a project skill when its command is run, and turns a failure into a log line.
 */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { SlashCommand } from '../model/slashCommand.ts';

/** Keeps a skill that the agent has written itself from counting as forgotten. Never fails. */
export async function recordAutoSkillCommandUsage(
  config: Config | undefined,
  { skillDetail }: SlashCommand,
): Promise<void> {
  // Skills of other levels, and commands without a skill, end here before the curator is loaded.
  if (!config || skillDetail?.level !== 'project' || !skillDetail.filePath) return;
  try {
    // Inside the try, so that a failed import is only logged, too.
    const { recordAutoSkillUsage } = await import(
      '@tarn-code/core/skills/curator/autoSkillCurator'
    );
    await recordAutoSkillUsage(config.getProjectRoot(), skillDetail);
  } catch (error) {
    logger.warn(`Failed to record auto-skill command usage: ${getErrorMessage(error)}`);
  }
}

const logger = createDebugLogger('COMMANDS');
