/*
 * Splits the text after `/model` into a purpose and a model name, once scope flags are removed.
 */
import type { AuxModelPurpose, ModelPurpose } from './modelPurposes.ts';
import { parseScopeFlags } from './scopeFlags.ts';

/** Whether the arguments of `/model` only open its dialog. */
export function isPickerOnlyModelInvocation(args: string): boolean {
  return parsePurpose(parseScopeFlags(args).remaining).modelName === '';
}

export function parsePurpose(text: string): { purpose: ModelPurpose; modelName: string } {
  // `--fast abc` gives fast and `abc`. An unknown flag stays in the name: `--foo abc` is main with
  // `--foo abc`.
  const [, name = '', rest = ''] = /^\s*--(\S+)\s*(.*)$/s.exec(text) ?? [];
  const purpose = AUX_PURPOSES.find(each => each === name);
  return purpose
    ? { purpose, modelName: rest.trim() }
    : { purpose: 'main', modelName: text.trim() };
}

const AUX_PURPOSES: readonly AuxModelPurpose[] = ['fast', 'vision', 'voice', 'compaction', 'image'];
