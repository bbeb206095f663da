/** After much work, an agent looks whether something of it is worth a skill. */
import { rm } from 'node:fs/promises';
import { runForkedAgent } from '../../agents/fork/runForkedAgent.ts';
import type { Config } from '../../config/config.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type { GenerateContentConfig } from '../../engine/contentGenerator/contentGenerator.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { createSkillScopedConfig } from '../scope/skillScopedConfig.ts';
import { buildAgentHistory } from './agentHistory.ts';
import {
  acceptPendingSkill,
  createWorkingCopy,
  listArchivedSkillDirNames,
  listExistingSkillDirNames,
  type PendingSkill,
  stageReviewedSkills,
} from './pendingSkills.ts';
import { buildSkillReviewTask } from './skillReviewPrompt.ts';

export interface SkillReviewParams {
  config: Config;
  projectRoot: string;
  /**
   * Goes to the agent through buildAgentHistory, in front of the task.
   */
  history: readonly Content[];
  /** Those under which the history came about. */
  instruction: Pick<GenerateContentConfig, 'systemInstruction' | 'tools'>;
}

export interface SkillReviewResult {
  /**
   * Manifest paths at their final place, also for skills that are still pending and not there yet.
   */
  touchedSkillFiles: string[];
  /** They wait for the user's yes. */
  pendingSkills: PendingSkill[];
  /**
   * Missing when the review brought no skill.
   */
  systemMessage?: string;
}

/**
 * The agent works on a copy of the skills. What it has touched there is staged, and then either
 * accepted at once or handed back for the user to decide.
 */
export async function runSkillReviewByAgent(
  { config, projectRoot, history, instruction }: SkillReviewParams,
  signal: AbortSignal,
): Promise<SkillReviewResult> {
  // Outside of the `try`, because there is no folder to remove until this has succeeded.
  const workingCopy = await createWorkingCopy(projectRoot);
  try {
    // The names of existing and archived skills come from the project, while the only folder that
    // the agent is told to write in is the copy.
    const run = await runForkedAgent({
      name: SKILL_REVIEW_AGENT_NAME,
      config: createSkillScopedConfig(config, workingCopy),
      taskPrompt: buildSkillReviewTask({
        skillsFolder: workingCopy,
        existing: await listExistingSkillDirNames(projectRoot),
        archived: await listArchivedSkillDirNames(projectRoot),
        tools: TOOLS,
      }),
      systemPrompt: instruction,
      tools: TOOLS,
      abortSignal: signal,
      extraHistory: buildAgentHistory(history, 'Background skill review started.'),
      maxTurns: config.getMemoryAgentMaxTurns() ?? DEFAULT_AUTO_SKILL_MAX_TURNS,
      maxTimeMinutes:
        config.getMemoryAgentTimeoutMinutes() ?? DEFAULT_AUTO_SKILL_TIMEOUT_MS / 60_000,
    });
    // Thrown before the staging, so the half-done work of a failed run goes away with the copy.
    if (run.status !== 'completed') {
      throw new Error(run.terminateReason ?? 'Skill review agent did not complete successfully');
    }
    // Has to be finished before the `finally` below removes the folder that it reads from.
    const skills = await stageReviewedSkills(workingCopy, run.filesTouched, projectRoot);
    const isAsked = config.getAutoSkillConfirm();
    // One after the other; the first failure ends the review with an error.
    if (!isAsked) for (const skill of skills) await acceptPendingSkill(skill, projectRoot);
    const { length } = skills;
    return {
      touchedSkillFiles: skills.map(({ finalManifestPath }) => finalManifestPath),
      pendingSkills: isAsked ? skills : [],
      ...(length > 0 && { systemMessage: `Skill review updated ${length} file(s).` }),
    };
  } finally {
    await rm(workingCopy, { recursive: true, force: true });
  }
}

const SKILL_REVIEW_AGENT_NAME = 'managed-skill-reviewer';
/**
 * The order matters: buildSkillReviewTask names the last one as the tool for correcting a skill,
 * so EDIT must stay at the end.
 */
const TOOLS = [ToolNames.READ_FILE, ToolNames.WRITE_FILE, ToolNames.EDIT];
const DEFAULT_AUTO_SKILL_MAX_TURNS = 10;
/**
 * Divided by 60,000 where it is used, which gives 5 minutes. A configured 0 is kept, as `??`
 * replaces only null and undefined.
 */
const DEFAULT_AUTO_SKILL_TIMEOUT_MS = 5 * 60_000;
