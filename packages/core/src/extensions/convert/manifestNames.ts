/** By these files a package says what it is. The first one that is there counts. */
export const MANIFEST_NAMES: readonly string[] = [
  'tarn-extension.json',
  '.agent-plugin/plugin.json',
  '.claude-plugin/plugin.json',
  '.vellic-plugin/plugin.json',
  'vururi-extension.json',
];
