/**
 * Servers write values into their texts: `Type '"sk-live-7"' is not assignable to type 'number'`. Such a value may
 * stand in any file of the project, also in one that a rule closes.
 */

/**
 * Gives what takes such values out of a text. `readClosed` reads those files, when there is something to look for;
 * what stands in `own`, the file of the question, is known already.
 */
export function createValueFilter(
  readClosed: () => readonly string[],
  own = '',
): (text: string) => string {
  const known = toPlainText(own);
  const verdicts = new Map<string, boolean>();
  let sources: readonly string[] | undefined;
  const isHidden = (value: string, isQuoted: boolean): boolean => {
    const key = `${isQuoted} ${value}`;
    const verdict = verdicts.get(key) ?? stands(toPlainText(value), isQuoted);
    verdicts.set(key, verdict);
    return verdict;
  };
  const stands = (plain: string, isQuoted: boolean): boolean => {
    if (known.includes(plain)) return false;
    const forms = isQuoted ? getQuotedForms(plain) : [plain];
    sources ??= readClosed().map(toPlainText);
    return sources.some(source => forms.some(form => source.includes(form)));
  };
  return text => {
    let result = '';
    let end = 0;
    for (const { index, groups: { quoted, number = '' } = {} } of text.matchAll(VALUES)) {
      const isQuoted = quoted !== undefined;
      const value = quoted ?? number;
      const start = isQuoted ? index + 1 : index;
      if (start < end || !isHidden(value, isQuoted)) continue;
      result += `${text.slice(end, start)}…`;
      end = start + value.length;
    }
    return result + text.slice(end);
  };
}

/** At each quote anew, as one value may stand inside of another. Neither `a.ts:1024:7` nor `[ts 2322]` is a value. */
const VALUES =
  /(?=(?<quote>["'`])(?<quoted>(?:(?!\k<quote>)[^\\\n]|\\.){4,2000})(?:\k<quote>|$))|(?<![\w.:])(?=(?<number>\d[\d.]{2,}\d)n?(?![\w.:\]]))/gm;

/** How a value stands in a file. A long one is cut by the server: `"MIIEvAIBADAN..."`. */
function getQuotedForms(value: string): string[] {
  if (TYPE_NAMES.test(value)) return [];
  const start = value.replace(/(?:\.{3}|…)$/, '');
  return ['"', "'", '`'].map(quote => quote + start + (start === value ? quote : ''));
}

/** They stand in quotes in many files: `typeof value === 'string'`. */
const TYPE_NAMES =
  /^(?:bigint|bool|boolean|function|never|null|number|object|string|symbol|undefined|unknown|void)$/;

/** The same whether lines are real ones or written as `\n`, quotes with or without a backslash, and for `1_000`. */
function toPlainText(text: string): string {
  return text
    .replace(/\r?\n/g, 'n')
    .replaceAll('\\', '')
    .replace(/(?<=\d)_(?=\d)/g, '');
}
