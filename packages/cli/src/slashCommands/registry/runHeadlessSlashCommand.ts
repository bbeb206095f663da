import type { Config } from '@tarn-code/core/config/config';
import type { TurnKind } from '@tarn-code/core/engine/client/turnOptions';
import { getToolResponseDisplayText } from '@tarn-code/core/engine/content/content';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import type { CallEvent } from '@tarn-code/core/engine/conversation/callRunner';
import type { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import type { ToolCallResponseInfo } from '@tarn-code/core/tools/base/toolTypes';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import type { CommandExecutionMode } from '../model/slashCommand.ts';
import { needsInterface, runSlashCommand, type SlashCommandHost } from './runSlashCommand.ts';

export type HeadlessCommandResult =
  /** The run ends with this text and asks no model. */
  { kind: 'answer'; text: string; isError: boolean } | HeadlessPrompt;

export interface HeadlessPrompt {
  kind: 'prompt';
  content: PartUnion;
  /** Anything but "prompt" was not typed just now. */
  turnKind?: TurnKind;
  modelOverride?: string;
  onAccepted?: () => void;
  /** Has to run when the turn has ended, also after an error. */
  onComplete?: () => unknown;
}

export interface HeadlessCommandOptions {
  settings: LoadedSettings;
  conversation: Conversation;
  /** "non_interactive" if not given. */
  mode?: Exclude<CommandExecutionMode, 'interactive'>;
  /** Told of the calls that a command makes. Whoever can be asked answers them there. */
  onCallEvent?: (event: CallEvent) => void;
  /** Told what the user should know before the command ends. Left out: standard error is. */
  onNotice?: (text: string) => void;
  /** See `SlashCommandHost`. */
  pipedText?: string;
  /** Called before a tool that is the command's whole work: its agents ask the model. */
  signIn?: (() => Promise<void>) | undefined;
}

/** Runs a text for which `isSlashCommand` is true. */
export async function runHeadlessSlashCommand(
  text: string,
  config: Config,
  signal: AbortSignal,
  options: HeadlessCommandOptions,
): Promise<HeadlessCommandResult> {
  const {
    settings,
    conversation,
    mode = 'non_interactive',
    onCallEvent,
    signIn,
    pipedText,
  } = options;
  const { onNotice = writeStderrLine } = options;
  const items: HistoryItemContent[] = [];
  const runTool: NonNullable<SlashCommandHost['runTool']> = async (name, args, toolSignal) =>
    (await conversation.runClientTool(name, args, toolSignal, onCallEvent)).response;
  const outcome = await runSlashCommand(
    text,
    {
      config,
      settings,
      mode,
      runTool,
      ...(pipedText && { pipedText }),
      addItem: item => items.push(item),
      setPendingItem: item => {
        if (item?.type === 'info') onNotice(sanitizeTerminalText(item.text));
      },
    },
    signal,
  );
  switch (outcome.kind) {
    case 'handled':
    case 'blocked':
      return answerWith(items);
    case 'quit':
      return answerWith([...items, ...outcome.messages]);
    case 'not_a_command':
      return { kind: 'prompt', content: text };
    case 'submit_prompt':
      // They are no part of the answer that the model will give.
      for (const text of readTexts(items)) onNotice(sanitizeTerminalText(text));
      return { ...outcome, kind: 'prompt' };
    case 'open_dialog':
      return { kind: 'answer', text: needsInterface(text.trim()), isError: true };
    case 'schedule_tool':
      await signIn?.();
      return describeResult(await runTool(outcome.toolName, outcome.toolArgs, signal));
  }
}

function answerWith(items: readonly HistoryItemContent[]): HeadlessCommandResult {
  const isError = items.some(({ type }) => type === 'error');
  // Names of servers, files and models come from anywhere, and the answer may go to a terminal.
  return { kind: 'answer', text: sanitizeTerminalText(readTexts(items).join('\n')), isError };
}

function readTexts(items: readonly HistoryItemContent[]): string[] {
  return items.flatMap(item => ('text' in item ? [item.text] : []));
}

function describeResult(response: ToolCallResponseInfo): HeadlessCommandResult {
  return { kind: 'answer', text: textOf(response), isError: response.error !== undefined };
}

function textOf({ error, resultDisplay, responseParts }: ToolCallResponseInfo): string {
  if (error) return error.message;
  if (typeof resultDisplay === 'string') return resultDisplay;
  return getToolResponseDisplayText(responseParts) ?? '';
}
