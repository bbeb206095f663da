import type { InteractionMode } from '../prompts/interactionMode.ts';
import type { OutputStyle } from './outputStyle.ts';

/** The name that stands for no style at all. */
export const DEFAULT_OUTPUT_STYLE_NAME = 'default';

export const BUILT_IN_OUTPUT_STYLES: readonly OutputStyle[] = [
  {
    name: DEFAULT_OUTPUT_STYLE_NAME,
    source: 'built-in',
    description: 'Short answers for software work',
    keepCodingInstructions: true,
    prompt: '',
  },
  {
    name: 'Terse',
    source: 'built-in',
    description: 'Only the result, in as few words as possible',
    keepCodingInstructions: true,
    prompt: `Answer in as few words as possible. One line is best.
- Give only the answer or the result. Leave out introductions, explanations, summaries and offers.
- Explain only when the user asks for it.
- Say nothing between tool calls, except before a command that deletes or overwrites something.
- After a change, name the changed files and the outcome of the checks. Always name what failed or is not done.
- Name places in code as path:line.`,
  },
];

export function getBuiltInOutputStyle(name: string): OutputStyle | undefined {
  return BUILT_IN_OUTPUT_STYLES.find(style => isSameStyleName(style.name, name));
}

/**
 * The style that the instructions carry. It counts in every mode: what reads the output of a run
 * without a person has asked for the style, too.
 */
export function resolveEffectiveOutputStyle(
  style: OutputStyle | undefined,
  _mode: InteractionMode,
): OutputStyle | undefined {
  return style && !isSameStyleName(style.name, DEFAULT_OUTPUT_STYLE_NAME) ? style : undefined;
}

export function isSameStyleName(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}
