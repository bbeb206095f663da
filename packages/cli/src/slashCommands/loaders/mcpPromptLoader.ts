/*
 * Turns the prompts in the session's registry into slash commands, leaving out servers that the
 * permission rules deny. The list is built once per `loadCommands` call, but the server is asked
 * for a prompt's content only when its command runs. Then the typed text is split into declared
 * arguments, the server's messages are flattened into parts, and words that no argument took are
 * put behind them.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import type { McpPrompt } from '@tarn-code/core/mcp/mcpClient';
import { mcpBlockToParts } from '@tarn-code/core/mcp/tools/mcpContent';
import { judgeServerUse } from '@tarn-code/core/permissions/serverRules';
import { toCommandName } from '@tarn-code/core/skills/commandName';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { SlashCommand } from '../model/slashCommand.ts';
import type { CommandLoader } from '../registry/builtinCommands.ts';
import {
  describePromptArguments,
  readPromptArguments,
  suggestPromptArguments,
} from './promptArguments.ts';

/** Makes a command of each prompt that the session's tool servers offer. */
export class McpPromptLoader implements CommandLoader {
  private readonly config: Config | undefined;

  constructor(config: Config | undefined) {
    this.config = config;
  }

  async loadCommands(): Promise<SlashCommand[]> {
    const { config } = this;
    const rules = config?.getPermissionManager();
    // Without a config or a registry the list is empty rather than an error.
    const prompts = config?.getPromptRegistry()?.getAllPrompts() ?? [];
    return prompts
      .filter(({ serverName }) => judgeServerUse(rules, serverName) !== 'deny')
      .map(createCommand);
  }
}

function createCommand(prompt: McpPrompt): SlashCommand {
  const { serverName, arguments: declared = [] } = prompt;
  // Names come from the server, so the hint is cleaned like the description. Without declared
  // arguments it is empty, and the key is left out below.
  const argumentHint = sanitizeLine(describePromptArguments(declared));
  const description = prompt.description || prompt.title || prompt.name;
  return {
    name: toCommandName(prompt.name),
    description: sanitizeLine(description),
    kind: 'mcp-prompt',
    source: serverName,
    modelInvocable: true,
    ...(argumentHint && { argumentHint }),
    ...(declared.length > 0 && {
      completion: async (_context, partial) => suggestPromptArguments(partial, declared),
    }),
    async action(_context, text) {
      // Throws when a required argument is missing, so the server is not called with incomplete
      // values.
      const { values, rest } = readPromptArguments(text, declared);
      const content = toPromptParts(await prompt.invoke(values));
      // Tested before `rest` is added; otherwise leftover words alone would be submitted as if the
      // server had answered.
      if (content.length === 0) return failWith(t('The server gave an empty prompt.'));
      if (rest) content.push({ text: `\n\n${rest}` });
      return { type: 'submit_prompt', content };
    },
  };
}

/** The messages become one. Where they are a dialogue, each says whose words it holds. */
function toPromptParts({ messages }: Awaited<ReturnType<McpPrompt['invoke']>>): Part[] {
  // One message from another role is enough for every message with content to get a label.
  const isDialogue = messages.some(({ role }) => role !== 'user');
  return messages.flatMap(({ role, content }, index) => {
    // For a user message followed by an assistant message the intros are "[user]\n" and
    // "\n\n[assistant]\n". A message that yields no parts gets no intro either.
    const intro = (index > 0 ? '\n\n' : '') + (isDialogue ? `[${role}]\n` : '');
    const parts = mcpBlockToParts({ ...content });
    return intro && parts.length > 0 ? [{ text: intro }, ...parts] : parts;
  });
}
