import type { SessionValues } from '../../config/values.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type { SystemInstruction } from '../contentGenerator/contentGenerator.ts';
import { resolveEffectiveOutputStyle } from '../outputStyles/builtInStyles.ts';
import type { OutputStyle } from '../outputStyles/outputStyle.ts';
import { isSystemMdActive } from './environmentPaths.ts';
import { type InteractionModeSource, resolveInteractionMode } from './interactionMode.ts';

/** The texts that together instruct the model; each may be missing. */
export interface SystemPromptLayers {
  base?: string;
  contextFiles?: string;
  appendPrompt?: string;
  gitStatus?: string;
  autoMemory?: string;
}

/**
 * Joins the layers, the steadiest first: providers keep the unchanged beginning of a request, and
 * only what follows the first difference is paid for again.
 */
export function assembleSystemPrompt(layers: SystemPromptLayers): string {
  const { base, contextFiles, appendPrompt, gitStatus, autoMemory } = layers;
  return [base, contextFiles, appendPrompt, gitStatus, autoMemory]
    .filter(layer => layer?.trim())
    .join('\n\n---\n\n');
}

/** An instruction of any shape as text, with the given layers behind it. */
export function getCustomSystemPrompt(
  instruction: SystemInstruction | undefined,
  contextFiles?: string,
  appendPrompt?: string,
): string {
  return assembleSystemPrompt({ base: flatten(instruction), contextFiles, appendPrompt });
}

/** Adds a text to an instruction and keeps its shape. */
export function appendSystemInstruction(
  instruction: SystemInstruction | undefined,
  text: string | undefined,
): SystemInstruction | undefined {
  if (!text || instruction === undefined) return text ? text : instruction;
  if (typeof instruction === 'string') return `${instruction}\n\n${text}`;
  if (Array.isArray(instruction)) return [...instruction, { text }];
  if (!isContent(instruction)) return [instruction, { text }];
  return { ...instruction, parts: [...(instruction.parts ?? []), { text }] };
}

export type OutputStyleHost = InteractionModeSource &
  Pick<SessionValues, 'getSystemPrompt' | 'getOutputStyle'> & {
    isTrustedFolder(): boolean | undefined;
  };

/**
 * The style of the main conversation. Base prompt and reminders both come through here, so none
 * speaks of a style that the other doesn't know.
 */
export function resolveMainSessionOutputStyle(config: OutputStyleHost): OutputStyle | undefined {
  if (config.getSystemPrompt() || isSystemMdActive()) return undefined;
  const style = config.getOutputStyle();
  if (style?.source === 'project' && config.isTrustedFolder() === false) return undefined;
  return resolveEffectiveOutputStyle(style, resolveInteractionMode(config));
}

/** Goes with each typed prompt: over a long conversation a style wears off. */
export function getOutputStyleTurnReminder(config: OutputStyleHost): string | undefined {
  const style = resolveMainSessionOutputStyle(config);
  return (
    style &&
    `The output style "${style.name}" is active. Follow its rules from your instructions in this answer too.`
  );
}

function flatten(instruction: SystemInstruction | undefined): string {
  if (typeof instruction === 'string') return instruction;
  if (Array.isArray(instruction)) return instruction.map(textOf).join('');
  if (!instruction) return '';
  if (isContent(instruction)) return (instruction.parts ?? []).map(textOf).join('');
  return textOf(instruction);
}

function isContent(instruction: Part | Content): instruction is Content {
  return 'role' in instruction || 'parts' in instruction;
}

function textOf(item: string | Part): string {
  return typeof item === 'string' ? item : (item.text ?? '');
}
