/** A fork that is to go on needs what it took over from the conversation, beside its own transcript. */
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import {
  buildAvailableSkillsReminder,
  buildDeferredToolsReminder,
  buildMcpServerInstructionsReminder,
} from '../../engine/prompts/reminders.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { findAgentFolder } from '../records/agentFolder.ts';
import type { AgentFileHost } from '../records/agentMeta.ts';
import type { ForkStart } from '../runtime/launchAgent.ts';

/**
 * Keeps what `loadForkStart` needs later. A failed write is only logged, so the fork that is
 * starting now isn't held up; going on in a later run then fails, because there is no file to
 * read.
 */
export async function saveForkStart(
  config: AgentFileHost,
  agentId: string,
  { generationConfig, initialMessages, message, executionAllowedTools }: ForkStart,
): Promise<void> {
  // An abort signal belongs to the running process and means nothing in JSON.
  const { abortSignal: _, ...settings } = generationConfig;
  const file = getForkPath(config, agentId);
  try {
    await mkdir(path.dirname(file), { recursive: true });
    await atomicWriteJSON(file, {
      generationConfig: settings,
      initialMessages,
      message,
      executionAllowedTools,
    });
  } catch (error) {
    logger.warn(`The fork ${agentId} can't go on in a later run:`, error);
  }
}

/**
 * The same beginning as before, so that the provider knows it; and what has changed since. Gives the
 * fork's own history with the message that has made it a fork: its transcript has only the task.
 */
export async function loadForkStart(
  config: Config,
  agentId: string,
  message: string,
  recorded: readonly Content[],
): Promise<{ fork: ForkStart; history: readonly Content[] }> {
  // A missing file or broken JSON throws here, and a wrong shape just below. `resume` puts the
  // message on the agent's entry, and nothing is launched.
  const saved: unknown = JSON.parse(await readFile(getForkPath(config, agentId), 'utf8'));
  if (!isRecord(saved) || !isRecord(saved['generationConfig'])) {
    throw new Error(`What the fork ${agentId} knew can't be read any more.`);
  }
  // Only `generationConfig` has been checked so far. The other fields can still hold anything, so
  // each is tested with `Array.isArray` before use.
  const { generationConfig, initialMessages, message: opening, executionAllowedTools } = saved;
  // The file may have been written in a sandbox, and the address decides who gets the key.
  const { httpOptions: _, ...settings } = generationConfig;
  // The reminder goes into the new message and not into the settings or first messages, which have
  // to stay as they were for the provider to know the beginning.
  const reminder = await buildForkResumeCapabilityReminder(config);
  const fork: ForkStart = {
    generationConfig: settings,
    initialMessages: Array.isArray(initialMessages) ? initialMessages : [],
    message: [{ text: reminder }, { text: message }],
    ...(Array.isArray(executionAllowedTools) && { executionAllowedTools }),
  };
  // Without a saved opening the transcript is used as it stands.
  if (!Array.isArray(opening)) return { fork, history: recorded };
  const [task, ...later] = recorded;
  // The opening takes the place of the first part of the recorded task, and further parts are
  // kept: opening [A, B] and task [T, U] give [A, B, U]. With an empty transcript the history is
  // the opening alone.
  const parts = [...opening, ...(task?.parts ?? []).slice(1)];
  return { fork, history: [{ role: 'user', parts }, ...later] };
}

/**
 * Never fails: when a reminder can't be built, the fork still goes on with the notice alone.
 */
async function buildForkResumeCapabilityReminder(config: Config): Promise<string> {
  const parts = [NOTICE];
  try {
    const registry = config.getToolRegistry();
    await registry?.warmAll();
    const skills = await buildAvailableSkillsReminder(config);
    const reminders = [
      registry && buildMcpServerInstructionsReminder(registry),
      skills?.reminder,
      registry && buildDeferredToolsReminder(registry),
    ];
    // The parts are added only after all three have been built, so an error leaves no half list.
    // Those with nothing to tell are undefined and would otherwise leave gaps in the joined text.
    parts.push(...reminders.filter(reminder => reminder !== undefined));
  } catch (error) {
    const reason = getErrorMessage(error);
    logger.warn(
      `[BackgroundAgentResume] Failed to build current fork capability reminder: ${reason}`,
    );
  }
  return parts.join('\n\n');
}

/**
 * Saving and loading both get the path here, so they agree on the name.
 */
function getForkPath(config: AgentFileHost, agentId: string): string {
  const folder = findAgentFolder(config);
  return path.join(folder, `agent-${agentId}.fork.json`);
}

const NOTICE =
  'You were interrupted, and go on in a later run of the session. Tools, skills and servers may have changed since: what follows is what there is now.';

const logger = createDebugLogger('BACKGROUND_AGENTS');
