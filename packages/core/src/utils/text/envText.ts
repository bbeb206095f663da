// Part of the small script that starts the program, so it imports nothing.

/** Reads the text of a `.env` file. A line without `=` is skipped; the last of equal names wins. */
export function parseEnvText(text: string): Record<string, string> {
  const lines = text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
  const variables: Record<string, string> = {};
  for (const [, name = '', single, double, back, plain = ''] of lines.matchAll(ASSIGNMENT)) {
    variables[name] =
      single ?? back ?? (double === undefined ? readPlain(plain) : readDouble(double));
  }
  return variables;
}

// Quoted values may span lines. What follows the closing quote, such as a comment, is ignored.
const ASSIGNMENT =
  /^[ \t]*(?:export[ \t]+)?([\w.-]+)[ \t]*=(?:[ \t]*'([^']*)'|[ \t]*"((?:\\[\s\S]|[^"\\])*)"|[ \t]*`([^`]*)`|(.*))/gm;

function readDouble(value: string): string {
  return value.replace(/\\(n|")/g, (_, character) => (character === 'n' ? '\n' : character));
}

/** As in a shell, only a blank before the `#` makes it a comment: passwords and colours hold some. */
function readPlain(value: string): string {
  return value.replace(/[ \t]#.*/, '').trim();
}
