/** How the model is to phrase its answers. */
export interface OutputStyle {
  /** Unique without regard to case. */
  name: string;
  source: OutputStyleSource;
  description: string;
  /** Whether the rules for programming work stay in the instructions beside the style. */
  keepCodingInstructions: boolean;
  prompt: string;
}

export type OutputStyleSource = 'built-in' | 'user' | 'project';
