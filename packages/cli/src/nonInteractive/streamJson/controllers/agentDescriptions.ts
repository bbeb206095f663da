/*
 * Turns the unchecked agent list of an initialize request into agent definitions. Each entry is
 * validated first and then copied member by member, so unknown members fall away, and one bad
 * entry fails the whole list.
 */
import type { SubagentConfig } from '@tarn-code/core/agents/definitions/subagentConfig';
import { validateOrThrow } from '@tarn-code/core/agents/definitions/subagentValidator';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';

type OwnAgent = Omit<SubagentConfig, 'level' | 'filePath'>;

/** The agents that a program brings for its session. Fails with what is wrong with one of them. */
export function readAgentDescriptions(value: unknown): OwnAgent[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new Error('"agents" must be a list');
  return value.map(readAgent);
}

function readAgent(value: unknown): OwnAgent {
  // A value that is no record is validated as an empty one, so it takes the same path as an
  // incomplete agent.
  const given = isRecord(value) ? value : {};
  validateOrThrow(given);
  // The model 'inherit' is left out of the result, just like a missing or blank one. An empty
  // tools list is dropped too, but an empty disallowedTools list is kept.
  const model = readText(given, 'model')?.trim();
  const tools = readNames(given, 'tools');
  const disallowedTools = readNames(given, 'disallowedTools');
  return {
    name: readText(given, 'name') ?? '',
    description: readText(given, 'description') ?? '',
    systemPrompt: readText(given, 'systemPrompt') ?? '',
    ...(model && model !== 'inherit' && { model }),
    ...(tools && tools.length > 0 && { tools }),
    ...(disallowedTools && { disallowedTools }),
  };
}

/** What can't be read must not open every tool. */
function readNames(value: Record<string, unknown>, key: string): string[] | undefined {
  const names = value[key];
  if (names === undefined) return undefined;
  if (Array.isArray(names) && names.every(name => typeof name === 'string')) return names;
  throw new Error(`"${key}" of an agent must be a list of names`);
}
