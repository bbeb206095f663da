export interface GitSetting {
  /** In lower case, with section and subsection: `diff.pdf.textconv`. */
  name: string;
  value: string;
}

/** Reads the text as git does. Nothing when git would refuse it. */
export function parseGitConfig(text: string): GitSetting[] | undefined {
  // Git reads a name or a value only up to there.
  if (text.includes('\0')) return undefined;
  const source = text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');
  const settings: GitSetting[] = [];
  let position = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = position;
    const match = pattern.exec(source);
    position += match?.[0].length ?? 0;
    return match ?? undefined;
  };

  let section = '';
  for (take(GAP); position < source.length; take(GAP)) {
    const header = take(HEADER);
    if (header) {
      section = [header[1], header[2]].filter(part => part !== undefined).join('.');
      continue;
    }
    const key = take(KEY);
    if (!key) return undefined;
    const value = key[2] ? take(VALUE)?.[0] : '';
    if (value === undefined) return undefined;
    settings.push({ name: `${section}.${key[1]}`.toLowerCase(), value: readValue(value) });
  }
  return settings;
}

const GAP = /(?:[ \t\r\n]|[#;][^\n]*)*/y;
const HEADER = /\[([a-z\d.-]*)(?:[ \t\r]+"((?:[^"\\\n]|\\[^\n])*)")?\]/iy;
/** Without an equals sign nothing else may follow. */
const KEY = /([a-z][a-z\d-]*)[ \t]*(?:(=)|(?=\n|$))/iy;
/** Goes on in the next line behind a backslash. A comment needs no blank in front of it. */
const VALUE = /(?:"(?:[^"\\\n]|\\.)*"|\\.|[^"\\\n#;])*(?=[#;\n]|$)/sy;

function readValue(written: string): string {
  return written
    .replace(/\\(.)/gs, (pair, escaped: string) => (escaped === '\n' ? '' : pair))
    .replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, '')
    .replace(/\\(.)|"/g, (_, escaped?: string) => (escaped ? (ESCAPES[escaped] ?? escaped) : ''));
}

const ESCAPES: Readonly<Record<string, string>> = { b: '\b', n: '\n', t: '\t' };
