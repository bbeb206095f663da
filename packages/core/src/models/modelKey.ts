/**
 * Turns a model id into the key under which tables of model properties look it up: without
 * provider prefix, serving tag, release date and quantisation.
 */
export function normalize(modelId: string | undefined): string {
  let key = (modelId ?? '').toLowerCase().trim();
  key = key.slice(key.lastIndexOf('/') + 1);
  key = key.slice(key.lastIndexOf('|') + 1);
  key = key.replace(SERVING_TAG, '');
  key = key.slice(key.lastIndexOf(':') + 1);
  key = key.replace(/\s+/g, '-');
  key = key.replace(CLAUDE_DOTTED_VERSION, '$1-$2');
  key = key.replaceAll('-preview', '');
  if (!KEPT_WHOLE.test(key)) key = dropReleaseSuffix(key);
  return key.replace(QUANTISATION, '');
}

const SERVING_TAG =
  /:(?:free|beta|extended|thinking|online|nitro|floor|latest|\d+(?:\.\d+)?(?:x\d+)?b(?:-[a-z0-9_.]+)*)$/;
const CLAUDE_DOTTED_VERSION = /^(claude-[a-z]+-\d+(?:-\d+)?)\.(\d+)(?:\.\d+)*/;
const KEPT_WHOLE = /^(?:tarn-plus-latest|tarn-flash-latest|tarn-vl-max-latest|kimi-k2-\d{4})$/;
const QUANTISATION = /-(?:\d?bit|int[48]|bf16|fp16|q[45]|quantized)$/;

function dropReleaseSuffix(key: string): string {
  const dash = key.lastIndexOf('-');
  if (dash === -1) return key;
  const suffix = key.slice(dash + 1);
  const isRelease = /^(?:\d{4,}|\d+x\d+b|v\d+(?:\.\d+)*|latest|exp)$/.test(suffix);
  // "glm-4.5" is a model, "gpt-4-1.5" a release of one: a version counts only behind two segments.
  const isVersion = /^\d+(?:\.\d+)+$/.test(suffix) && /-[^-]+$/.test(key.slice(0, dash));
  return isRelease || isVersion ? key.slice(0, dash) : key;
}
