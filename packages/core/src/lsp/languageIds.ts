/*
 * Decides by extension which files a server covers and which language identifier a document gets.
 * A configured `extensionToLanguage` goes before the built-in table, which supplies the extensions
 * for languages configured by name. `trimExtension` brings both file names and configured keys
 * into one form, so they can be compared directly.
 */
import path from 'node:path';
import type { LspServerConfig } from './lspTypes.ts';

type Languages = Pick<LspServerConfig, 'languages' | 'extensionToLanguage'>;

/** The extensions of the files that a server is for: without a dot, in lower case. */
export function getServerExtensions({ languages, extensionToLanguage }: Languages): string[] {
  const given = Object.keys(extensionToLanguage ?? {}).map(trimExtension);
  const own = given.filter(Boolean);
  // Configured extensions replace those of the languages and are not added to them. A key that is
  // empty after trimming doesn't count.
  if (own.length > 0) return [...new Set(own)];
  // A language that the table lacks serves as its own extension: `Nix` gives `nix`. The set
  // removes doubles, such as `tsx` from both `typescript` and `typescriptreact`.
  return [...new Set(languages.flatMap(it => LANGUAGE_ID_TO_EXTENSIONS[it] ?? [it.toLowerCase()]))];
}

export function coversFile(config: Languages, file: string): boolean {
  return getServerExtensions(config).includes(getExtension(file));
}

/** What the protocol calls the language of a file. */
export function resolveLanguageId(
  { languages, extensionToLanguage }: Languages,
  file: string,
): string | undefined {
  const extension = getExtension(file);
  // A configured map is final: an extension missing from it gives undefined and no guess from
  // `languages`. Keys are found with or without their dot.
  if (extension && extensionToLanguage) {
    return extensionToLanguage[extension] ?? extensionToLanguage[`.${extension}`];
  }
  const ofExtension = languages.filter(it => LANGUAGE_ID_TO_EXTENSIONS[it]?.includes(extension));
  // For `a.tsx` and `typescript` the dialect wins and gives `typescriptreact`. For `a.h` with `c`
  // and `cpp`, whichever is configured first is taken.
  if (ofExtension.length > 0) return DIALECTS[extension] ?? ofExtension[0];
  return languages[0] ?? (extension || undefined);
}

/**
 * Only the last part counts, so `a.d.ts` gives `ts`. A name without an extension gives an empty
 * string.
 */
export function getExtension(file: string): string {
  return trimExtension(path.extname(file));
}

function trimExtension(extension: string): string {
  return extension.replace(/^\./, '').toLowerCase();
}

/** People configure one language where the protocol knows several. */
const DIALECTS: Readonly<Record<string, string>> = {
  tsx: 'typescriptreact',
  jsx: 'javascriptreact',
};

export const LANGUAGE_ID_TO_EXTENSIONS: Readonly<Record<string, readonly string[]>> = {
  typescript: ['ts', 'tsx', 'mts', 'cts'],
  typescriptreact: ['tsx'],
  javascript: ['js', 'jsx', 'mjs', 'cjs'],
  javascriptreact: ['jsx'],
  python: ['py', 'pyi'],
  go: ['go'],
  rust: ['rs'],
  java: ['java'],
  kotlin: ['kt', 'kts'],
  scala: ['scala', 'sc'],
  c: ['c', 'h'],
  cpp: ['cpp', 'cc', 'cxx', 'hpp', 'hh', 'hxx', 'h'],
  'objective-c': ['m'],
  'objective-cpp': ['mm'],
  csharp: ['cs'],
  fsharp: ['fs', 'fsi', 'fsx'],
  ruby: ['rb'],
  php: ['php'],
  perl: ['pl', 'pm'],
  swift: ['swift'],
  dart: ['dart'],
  elixir: ['ex', 'exs'],
  erlang: ['erl', 'hrl'],
  haskell: ['hs'],
  ocaml: ['ml', 'mli'],
  clojure: ['clj', 'cljs', 'cljc'],
  lua: ['lua'],
  r: ['r'],
  julia: ['jl'],
  zig: ['zig'],
  shellscript: ['sh', 'bash', 'zsh'],
  powershell: ['ps1', 'psm1'],
  html: ['html', 'htm'],
  css: ['css'],
  scss: ['scss'],
  less: ['less'],
  json: ['json'],
  jsonc: ['jsonc'],
  yaml: ['yaml', 'yml'],
  toml: ['toml'],
  xml: ['xml'],
  markdown: ['md'],
  sql: ['sql'],
  vue: ['vue'],
  svelte: ['svelte'],
  terraform: ['tf', 'tfvars'],
  dockerfile: ['dockerfile'],
};
