/*
 * Works out who can answer the model in a session, and holds the prompt texts that go with each
 * answer. The session's getters give one of three modes, and that mode is the key into a constant
 * table of texts. Nothing is stored between the two steps, so a mode is only as current as the
 * call that resolved it.
 */
import type { SessionValues } from '../../config/values.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';

/** Who can answer the model while it works. */
export type InteractionMode = 'interactive' | 'headless' | 'acp';

export interface InteractionModePrompt {
  /** What the model is, for the sentence that introduces it. */
  role: string;
  /** When and how it may ask. */
  questions: string;
}

export type InteractionModeSource = Pick<
  SessionValues,
  'isInteractive' | 'getExperimentalZedIntegration' | 'getInputFormat'
>;

export function resolveInteractionMode(config: InteractionModeSource): InteractionMode {
  // This test comes first, so such a session is 'acp' even when it is also interactive or reads a
  // JSON stream.
  if (config.getExperimentalZedIntegration()) return 'acp';
  // The program at the other end of a JSON stream can answer.
  return config.isInteractive() || config.getInputFormat() === 'stream-json'
    ? 'interactive'
    : 'headless';
}

export function getInteractionModePrompt(mode: InteractionMode): InteractionModePrompt {
  // The type rules out other modes, but a value cast from a plain string would find no entry; it
  // gets the interactive texts.
  return PROMPTS[mode] ?? PROMPTS.interactive;
}

/**
 * Has to stand above PROMPTS: the templates there read it while the module loads, and a const
 * cannot be read before its declaration has run.
 */
const QUESTION_TOOL = `'${ToolNames.ASK_USER_QUESTION}'`;

const PROMPTS: Readonly<Record<InteractionMode, InteractionModePrompt>> = {
  interactive: {
    role: 'an interactive CLI agent',
    questions: `Ask only when you need a decision or a fact that you cannot find yourself and a wrong guess would cost real work. Use the tool ${QUESTION_TOOL} for that. In all other cases choose the sensible option, go on, and name your assumption in the final answer.`,
  },
  headless: {
    role: 'a non-interactive CLI agent',
    questions: `This is a single run and nobody can reply. Never ask the user a question, even when the user asks you to. Do not call the tool ${QUESTION_TOOL} and do not write a question in text. Make reasonable assumptions where that is safe, and complete the task. When required information is missing, report what blocks you as the final result.`,
  },
  acp: {
    role: 'a CLI agent operating through an ACP host',
    questions: `When clarification is necessary, use the tool ${QUESTION_TOOL}. The ACP host passes the question to the user and the answer back to you. In all other cases choose the sensible option, go on, and name your assumption in the final answer.`,
  },
};
