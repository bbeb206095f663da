/*
 * Wraps a text as a message result, as information or as an error; nothing is thrown.
 */
import type { SlashCommandResult } from './slashCommand.ts';

export function inform(content: string): SlashCommandResult {
  return { type: 'message', messageType: 'info', content };
}

export function failWith(content: string): SlashCommandResult {
  return { type: 'message', messageType: 'error', content };
}
