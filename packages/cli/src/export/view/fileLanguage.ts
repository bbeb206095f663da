/** The name under which code blocks know the language of a file, or an empty text. */
export function getLanguageFromPath(path: string): string {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  return LANGUAGES.get(extension) ?? '';
}

const LANGUAGES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    typescript: 'ts tsx',
    javascript: 'js jsx mjs cjs',
    python: 'py',
    ruby: 'rb',
    go: 'go',
    rust: 'rs',
    java: 'java',
    cpp: 'c cpp h hpp',
    csharp: 'cs',
    html: 'html',
    css: 'css',
    json: 'json',
    markdown: 'md',
    bash: 'sh bash zsh',
    yaml: 'yaml yml',
    xml: 'xml',
    sql: 'sql',
  }).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension): [string, string] => [extension, language]),
  ),
);
