/** The layers of a modelled system, how reviewers are asked to walk through them, and how they say so. */
export interface Layer {
  id: string;
  /** What a reviewer looks at. */
  meaning: string;
}

export const SHELL_MODEL_LAYERS: readonly Layer[] = [
  { id: 'tokens', meaning: 'words, operators, comments and line continuations' },
  { id: 'quoting', meaning: 'single and double quotes, escapes, here-documents' },
  { id: 'expansion', meaning: 'variables, command substitution, globs, word splitting' },
  { id: 'redirection', meaning: 'files and descriptors, pipes, process substitution' },
  { id: 'control', meaning: 'lists, conditions, loops, functions, subshells, background jobs' },
  { id: 'builtins', meaning: 'eval, exec, source, cd, trap and others that change what follows' },
  { id: 'environment', meaning: 'PATH, IFS, options of the shell, exported functions' },
  { id: 'process', meaning: 'signals, exit status, time-outs, children that stay' },
];

export const SHELL_MODEL_DOMAIN = 'shell-model';
export const EXAMPLE_CLAUSE = 'followed `$(…)` inside double quotes through readWord';

/** Stands in the briefs of those who audit. The pattern below reads the lines for which it asks. */
export function describeLayerAudit(): string {
  return `## Layers

The change touches a model of the shell. Walk through these layers, each against the changed code:

${SHELL_MODEL_LAYERS.map(({ id, meaning }) => `- ${id}: ${meaning}`).join('\n')}

For each layer that you have really walked through, write a line of its own as plain text, and say what you have followed where:

Layer walked: quoting — ${EXAMPLE_CLAUSE}`;
}

// Matches `Layer walked: quoting — what was checked`, also in a list that the renderer has taken apart.
export const LAYER_RECEIPT_LINE = /^\s*layer\s+walked\s*[:：]\s*([A-Za-z][\w-]*)(?![\w-])/i;
/** Two receipts on one line are none: one sentence can't say what was checked in both. */
export const TRAILING_STITCH = /layer\s+walked\s*[:：]/i;
