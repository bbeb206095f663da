/** "/one /two do it": several skills for the same request. */
import { toParts } from '@tarn-code/core/engine/content/parts';
import { isStackable, MAX_STACKED_SKILLS } from '../model/matchSlashCommand.ts';
import type {
  CommandContext,
  SlashCommand,
  SlashCommandResult,
  SubmitPromptResult,
} from '../model/slashCommand.ts';
import { recordAutoSkillCommandUsage } from './autoSkillUsage.ts';

/** Runs a skill with those that are named right behind it. The last one gets the user's words. */
export async function runSkillStack(
  first: SlashCommand,
  args: string,
  commands: readonly SlashCommand[],
  context: CommandContext,
): Promise<SlashCommandResult | undefined> {
  const { stack, words } = readStack(first, args, commands);
  const prompts: SubmitPromptResult[] = [];
  // A skill that gives anything but a prompt ends the run: its result is returned alone, and the
  // prompts gathered before it are dropped.
  for (const skill of stack) {
    const result = await skill.action?.(context, skill === stack.at(-1) ? words : '');
    if (result?.type !== 'submit_prompt') return result;
    prompts.push(result);
  }
  const { config } = context.services;
  // Reached only when every skill has given a prompt. Nobody waits for the recording.
  for (const skill of stack) void recordAutoSkillCommandUsage(config, skill);
  return joinPrompts(prompts);
}

function readStack(first: SlashCommand, args: string, commands: readonly SlashCommand[]) {
  const stack = [first];
  let words = args;
  // Names beyond the limit stay in `words` and reach the last skill as plain text.
  while (stack.length < MAX_STACKED_SKILLS) {
    const [token, name] = /^\/(\S+)\s*/.exec(words) ?? [];
    const next = commands.find(command => command.name === name && isStackable(command));
    if (!token || !next) break;
    // A repeated name is cut from the words but not run again: "/one /two /one do it" gives the
    // stack one, two and the words "do it". `runSkillStack` needs this, as it finds the last skill
    // by identity.
    if (!stack.includes(next)) stack.push(next);
    words = words.slice(token.length);
  }
  return { stack, words };
}

function joinPrompts(prompts: readonly SubmitPromptResult[]): SubmitPromptResult | undefined {
  const [only, ...others] = prompts;
  if (!only || others.length === 0) return only;
  // The first skill that asks for a model decides for the whole prompt.
  const model = prompts.find(({ modelOverride }) => modelOverride)?.modelOverride;
  return {
    type: 'submit_prompt',
    content: prompts.flatMap(({ content }) => toParts(content)),
    // One acceptance counts for all skills, since they leave as a single prompt.
    onAccepted: () => {
      for (const { onAccepted } of prompts) onAccepted?.();
    },
    ...(model && { modelOverride: model }),
  };
}
