/**
 * Makes the prompt of a command file: with the files that it names, the output of its commands and
 * what the user has typed. Only the template is searched for triggers, never what was put into it.
 */

import { getToolResponseDisplayText } from '@tarn-code/core/engine/content/content';
import type { Part, PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { appendToLastTextPart, toParts } from '@tarn-code/core/engine/content/parts';
import { readNamedFiles } from '@tarn-code/core/engine/mentions/handleAtCommand';
import { getShellConfiguration } from '@tarn-code/core/shell/execution/shellConfiguration';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { t } from '../../i18n/translate.ts';
import type { CommandContext } from '../model/slashCommand.ts';
import { extractInjections } from './injections.ts';
import { insertArguments } from './shellArguments.ts';

const FILE_TRIGGER = '@{';
const SHELL_TRIGGER = '!{';
const ARGS_PLACEHOLDER = '{{args}}';

/** Fails with what the user has to know. Then nothing may be sent. */
export async function expandPrompt(
  template: string,
  args: string,
  commandName: string,
  context: CommandContext,
): Promise<PartUnion> {
  const pieces = readTemplate(template, commandName).map(piece => fillIn(piece, args));
  const outputs = new Map<TemplatePiece, string>();
  for (const piece of pieces) {
    if (piece.kind === 'command') outputs.set(piece, await runCommand(piece.text, context));
  }
  const files = pieces.filter(({ kind }) => kind === 'file');
  const contents = await readFiles(files, template, context);
  const parts = joinTexts(
    pieces.flatMap(piece => contents.get(piece) ?? [{ text: outputs.get(piece) ?? piece.text }]),
  );
  const isComplete = !args || template.includes(ARGS_PLACEHOLDER);
  const all = isComplete ? parts : toParts(appendToLastTextPart(parts, args));
  const [only] = all;
  return all.length === 1 && only?.text !== undefined ? only.text : all;
}

interface TemplatePiece {
  kind: 'text' | 'file' | 'command';
  /** The path of a file, the line of a command. */
  text: string;
}

function readTemplate(template: string, commandName: string): TemplatePiece[] {
  const found = [
    ...extractInjections(template, SHELL_TRIGGER, commandName).map(
      each => ({ ...each, kind: 'command' }) as const,
    ),
    ...extractInjections(template, FILE_TRIGGER, commandName).map(
      each => ({ ...each, kind: 'file' }) as const,
    ),
  ].sort((one, other) => one.startIndex - other.startIndex);
  const pieces: TemplatePiece[] = [];
  let position = 0;
  for (const { kind, content, startIndex, endIndex } of found) {
    // What stands inside of another one belongs to that.
    if (startIndex < position) continue;
    pieces.push({ kind: 'text', text: template.slice(position, startIndex) });
    pieces.push({ kind, text: content });
    position = endIndex;
  }
  return [...pieces, { kind: 'text', text: template.slice(position) }];
}

function fillIn({ kind, text }: TemplatePiece, args: string): TemplatePiece {
  if (kind === 'command') {
    const { shell } = getShellConfiguration();
    return { kind, text: insertArguments(text, ARGS_PLACEHOLDER, args, shell) };
  }
  const filled = text.replaceAll(ARGS_PLACEHOLDER, () => args);
  // An empty path would mean the whole folder.
  if (kind === 'file' && !filled) throw new Error(t('This command needs the name of a file.'));
  return { kind, text: filled };
}

/** Under the same rules and questions as a command of the model. */
async function runCommand(
  command: string,
  { runTool, executionMode }: CommandContext,
): Promise<string> {
  const response = await runTool?.(ToolNames.SHELL, { command });
  const problem = response ? response.error?.message : t('No commands can be run here.');
  if (problem === undefined) return getToolResponseDisplayText(response?.responseParts) ?? '';
  const said = t('Nothing was sent, because this command did not succeed: {{command}}', {
    command,
  });
  // On a screen the call itself shows the reason.
  throw new Error(response && executionMode === 'interactive' ? said : `${said}\n${problem}`);
}

async function readFiles(
  files: readonly TemplatePiece[],
  query: string,
  { services: { config }, abortSignal = new AbortController().signal, ui }: CommandContext,
): Promise<ReadonlyMap<TemplatePiece, Part[]>> {
  if (files.length === 0) return new Map();
  if (!config) throw new Error(t('The session is still starting.'));
  const paths = files.map(({ text }) => text);
  const read = await readNamedFiles(paths, { config, query, signal: abortSignal });
  if (read.toolDisplays.length > 0) {
    ui.addItem({ type: 'tool_group', tools: read.toolDisplays }, Date.now());
  }
  for (const text of read.notices) ui.addItem({ type: 'info', text }, Date.now());
  return new Map(
    // Else the text behind a file would look like its last line.
    files.map((file, index) => [file, [...(read.contents[index] ?? []), { text: '\n' }]]),
  );
}

function joinTexts(parts: readonly Part[]): Part[] {
  const joined: Part[] = [];
  for (const part of parts) {
    const last = joined.at(-1);
    if (part.text === undefined || last?.text === undefined) joined.push({ ...part });
    else last.text += part.text;
  }
  return joined.filter(({ text }) => text !== '');
}
