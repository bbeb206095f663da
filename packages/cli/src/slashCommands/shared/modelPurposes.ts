/*
 * Names the purposes a model can be chosen for, the settings key for each side purpose, and the
 * rule for which models are offered.
 */
import {
  type AvailableModel,
  isImageGenerationCapable,
} from '@tarn-code/core/models/modelRegistry';

export type ModelPurpose = 'main' | 'fast' | 'vision' | 'voice' | 'compaction' | 'image';
export type AuxModelPurpose = Exclude<ModelPurpose, 'main'>;

/** Where the choice for each side task is kept. */
export const AUX_MODEL_SETTINGS: Readonly<Record<AuxModelPurpose, string>> = {
  fast: 'fastModel',
  vision: 'visionModel',
  voice: 'voiceModel',
  compaction: 'compactionModel',
  image: 'imageGenerationModel',
};

/** Models may be meant for one purpose only. */
export function isOfferedFor(purpose: ModelPurpose, model: AvailableModel): boolean {
  const { fastOnly, voiceOnly, imageOnly, visionOnly } = model;
  switch (purpose) {
    // Needs a real capability, not just the absence of other marks.
    case 'image':
      return isImageGenerationCapable(model) && !fastOnly && !voiceOnly;
    // A visionOnly model passes here, while the main purpose refuses it.
    case 'vision':
      return !fastOnly && !voiceOnly && !imageOnly;
    case 'fast':
      return !voiceOnly && !imageOnly && !visionOnly;
    case 'voice':
      return !fastOnly && !imageOnly && !visionOnly;
    // The main model and compaction take only models without any such mark.
    case 'main':
    case 'compaction':
      return !fastOnly && !voiceOnly && !imageOnly && !visionOnly;
  }
}
