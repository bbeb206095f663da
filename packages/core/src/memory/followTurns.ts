/** Keeps the memories in step with the conversation, and learns from it. */
import type { Config } from '../config/config.ts';
import type { RunningPrompt } from '../engine/conversation/conversation.ts';
import { addTurnStep } from '../engine/conversation/turnSteps.ts';
import { resolveInteractionMode } from '../engine/prompts/interactionMode.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import type { MemoryManager } from './memoryManager.ts';

export function followTurns(config: Config, manager: MemoryManager): void {
  /** In these the model has written something down by itself. */
  const remembered = new WeakSet<RunningPrompt>();
  addTurnStep(config, {
    name: 'memory',
    async afterCalls(calls, prompt) {
      if (!calls.some(({ request }) => WRITE_TOOLS.has(request.name))) return;
      const { takeOverWrites } = await import('./takeOverWrites.ts');
      if (await takeOverWrites(config, calls)) remembered.add(prompt);
    },
    afterPrompt({ reason }, prompt) {
      const { kind = 'prompt' } = prompt.request;
      if (reason !== 'finished' || kind !== 'prompt') return;
      const isReviewed = writesSkills(config);
      if (!isReviewed && !learnsFromTurns(config)) return;
      const request = {
        config,
        projectRoot: config.getProjectRoot(),
        sessionId: config.getSessionId(),
        history: [...(config.getLlmClient()?.getHistoryShallow() ?? [])],
      };
      if (isReviewed) manager.scheduleSkillReview(request);
      if (!learnsFromTurns(config)) return;
      const warn = (error: unknown) => logger.warn('Nothing is learned from this turn:', error);
      if (!remembered.has(prompt)) manager.scheduleExtract(request).catch(warn);
      const mayTidy = config.getManagedAutoDreamEnabled() && !isScript(config);
      if (mayTidy) manager.scheduleDream(request).catch(warn);
    },
  });
}

/** A script waits and pays for it only if the settings ask for that. */
function learnsFromTurns(config: Config): boolean {
  if (!config.isManagedMemoryAvailable()) return false;
  return !isScript(config) || config.isMemoryWantedInScripts();
}

/** Of a folder that the user does not trust nothing is learned that would count there later. */
export function writesSkills(config: Config): boolean {
  if (!config.getAutoSkillEnabled() || config.getBareMode() || config.isSafeMode()) return false;
  return !isScript(config) && config.isTrustedFolder() === true;
}

function isScript(config: Config): boolean {
  return resolveInteractionMode(config) === 'headless';
}

const WRITE_TOOLS: ReadonlySet<string> = new Set([ToolNames.EDIT, ToolNames.WRITE_FILE]);
const logger = createDebugLogger('MEMORY');
