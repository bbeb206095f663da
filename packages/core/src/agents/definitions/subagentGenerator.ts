/*
 * Turns a user's wish into a draft of an agent with one side request to the model. The schema and
 * the instruction shape the answer, and `validate` checks it once more. Nothing is saved here: the
 * draft has neither level nor path.
 */
import { runSideQuery, type SideQueryConfig } from '../../engine/sideRequests/sideQuery.ts';
import type { SubagentConfig } from './subagentConfig.ts';

export type SubagentDraft = Pick<SubagentConfig, 'name' | 'description' | 'systemPrompt'>;

/** Has the model write a first version of an agent from what the user says about it. */
export async function subagentGenerator(
  description: string,
  config: SideQueryConfig,
  abortSignal: AbortSignal,
): Promise<SubagentDraft> {
  const wish = description.trim();
  // Fails before any request is made, also for a wish of spaces only.
  if (!wish) throw new Error('User description cannot be empty');
  return await runSideQuery<SubagentDraft>(config, {
    purpose: 'subagent-generator',
    abortSignal,
    schema: SCHEMA,
    systemInstruction: INSTRUCTION,
    contents: [{ role: 'user', parts: [{ text: `The agent the user wants:\n\n${wish}` }] }],
    config: { thinkingConfig: { includeThoughts: true } },
    // `null` means that the answer is good. An empty text satisfies the schema's `string`, so it
    // has to be caught here.
    validate: ({ name, description: what, systemPrompt }) =>
      name && what && systemPrompt ? null : 'Invalid response from LLM: missing required fields',
  });
}

/**
 * The pattern allows names of 2 to 49 characters: one letter or digit, then 1 to 48 more, hyphens
 * included.
 */
const SCHEMA = {
  type: 'object',
  properties: {
    name: { type: 'string', pattern: '^[a-z0-9][a-z0-9-]{1,48}$' },
    description: { type: 'string' },
    systemPrompt: { type: 'string' },
  },
  required: ['name', 'description', 'systemPrompt'],
};

const INSTRUCTION = `You write the definition of an agent that another model can start for a task.
- name: two to four words in lower case, joined by hyphens, that say what it does
- description: one or two sentences for that model: when to start the agent, and what it answers
- systemPrompt: the agent's instructions, in the second person. Say what it does and in which order, what it must not do, how it checks its work, and what its last answer holds. It sees nothing of the conversation and can't ask the user. Never write a dollar sign followed by a brace.`;
