import { escapeAnsiCtrlCodes, escapeControlChar } from './textSanitising.ts';

/**
 * For texts that somebody is asked to approve: what a terminal would obey or hide is written out, and
 * what would push the rest off the screen is counted. Line feeds and tabs stay.
 */
export function makeVisible(text: string): string {
  return writeOutHidden(text.replaceAll('\r\n', '\n'));
}

/**
 * For a shell, a carriage return in front of a line feed is a letter: `cd a` fails with it. And the
 * letters of other scripts that look like ours name another program or host: `https://gіthub.com`.
 */
export function makeCommandVisible(text: string): string {
  return writeOutHidden(text)
    .replace(/(?<=:\/\/)[^\s/?#'"]+/g, host => host.replace(LOOKALIKES, escapeControlChar))
    .replace(/\p{L}+/gu, word =>
      /\p{Script=Latin}/u.test(word) ? word.replace(OTHER_LETTERS, escapeControlChar) : word,
    );
}

function writeOutHidden(text: string): string {
  return escapeAnsiCtrlCodes(text)
    .replace(HIDDEN_RUN, (run, character: string) =>
      run.length > character.length * MAX_REPEATS
        ? `${escapeControlChar(character)}[×${run.length / character.length}]`
        : escapeControlChar(character).repeat(run.length / character.length),
    )
    .replace(BLANK_RUN, run => `[×${run.length} ␠]`)
    .replace(BLANK_LINES, run => `\n[×${run.split('\n').length - 2} ⏎]\n`);
}

/** The same in one row. */
export function makeVisibleLine(text: string): string {
  return writeOutHidden(text).replace(/[\n\t]/g, escapeControlChar);
}

/**
 * What a call does, in one row. A command of several lines is told from one with a written `\n`:
 * "cd web ⏎ printf 'a\n'".
 */
export function joinVisibleLines(text: string): string {
  return writeOutHidden(text)
    .trim()
    .replace(/(?<!\s)\s*\n\s*/g, ' ⏎ ')
    .replaceAll('\t', ' ');
}

/** Beside Latin letters they stand only to be taken for such. */
const OTHER_LETTERS = /[\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Armenian}]/gu;
/** A whole name can be made of these: `аррӏе`. */
const LOOKALIKES = /[асԁеһіјӏорԛѕԝхуοαν]/g;

const MAX_REPEATS = 4;

/**
 * Whatever takes no room or looks like a blank. Marks are seen on a letter, a few of them at least,
 * and a selector only gives a sign its colours.
 */
const HIDDEN =
  /(?!(?<=[\p{Extended_Pictographic}\d#*])\ufe0f)(?:[\x00-\x08\x0b-\x1f\x7f-\x9f\p{Default_Ignorable_Code_Point}\p{Cf}\p{Zl}\p{Zp}\u2800]|(?! )\p{Zs}|(?<![\p{L}\p{M}\p{N}])\p{M}|(?<=\p{M}{4})\p{M})/u;
const HIDDEN_RUN = new RegExp(`(${HIDDEN.source})\\1*`, 'gu');
/** Wider than any indentation. */
const BLANK_RUN = /(?:\t| {4}){16,}[ \t]*/g;
const BLANK_LINES = /\n(?:[ \t]*\n){8,}/g;
