import { normalize } from './modelKey.ts';

/** Kinds of input beside text that a model takes. An absent flag means no. */
export interface InputModalities {
  image?: boolean;
  pdf?: boolean;
  audio?: boolean;
  video?: boolean;
}

/** What a model takes, worked out from its id. A fresh record each time; empty means text only. */
export function defaultModalities(modelId: string): InputModalities {
  const key = normalize(modelId);
  return { ...MODALITY_PATTERNS.find(([pattern]) => pattern.test(key))?.[1] };
}

const TEXT: InputModalities = {};
const IMAGE: InputModalities = { image: true };
const IMAGE_PDF: InputModalities = { image: true, pdf: true };
const IMAGE_VIDEO: InputModalities = { image: true, video: true };
const FULL: InputModalities = { image: true, pdf: true, audio: true, video: true };

/** Over normalised ids; the first match decides. */
const MODALITY_PATTERNS: ReadonlyArray<readonly [RegExp, InputModalities]> = [
  [/^vururi-/, FULL],

  [/^gpt-.*audio/, { audio: true }],
  [/^(chat)?gpt-(4o|4\.1|4-turbo|[5-9])/, IMAGE_PDF],
  [/^o[13]-mini/, TEXT],
  [/^o[134](-|$)/, IMAGE_PDF],
  [/^(gpt|codex)/, TEXT],

  [/^claude-(instant|2)/, TEXT],
  [/^claude-/, IMAGE_PDF],

  [/^tarn.*-omni/, { image: true, audio: true, video: true }],
  [/^tarn.*-vl/, IMAGE_VIDEO],
  [/^(tarn|coder-model)/, TEXT],

  [/^deepseek-(vl|ocr|flash)/, IMAGE],
  [/^deepseek/, TEXT],
  [/^glm-[\d.]+v/, IMAGE_VIDEO],
  [/^glm/, TEXT],
  [/^kimi-k(2\.[5-9]|[3-9])/, IMAGE_VIDEO],
  [/^kimi-vl|^moonshot.*vision/, IMAGE],
  [/^(kimi|moonshot)/, TEXT],
  [/^minimax-vl/, IMAGE],
  [/^minimax-m3/, IMAGE_VIDEO],
  [/^minimax/, TEXT],
  [/^mimo-.*omni/, { image: true, audio: true, video: true }],
  [/^mimo-vl/, IMAGE_VIDEO],
  [/^mimo/, TEXT],

  [/^voxtral/, { audio: true }],
  [/^pixtral|^ministral-3-|^mistral-(small|medium|large)/, IMAGE],
  [/^(open-)?(mistral|mixtral|codestral|devstral|magistral|ministral)/, TEXT],
  [/^llama-?4|^llama-?3\.2.*-vision/, IMAGE],
  [/^llama/, TEXT],
  [/^grok-4\.[3-9]/, IMAGE],

  // Families not listed here mostly say it in their names.
  [/^llava|-(vl|vision)(-|$)/, IMAGE],
];
