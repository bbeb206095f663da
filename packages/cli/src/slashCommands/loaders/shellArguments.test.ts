/*
 * Checks `insertArguments` by its effect where possible: bash runs the finished line, and its
 * output has to equal the typed text. Places where quoting can't work must throw, and the rules of
 * cmd and PowerShell are compared as text only, so just bash has to be installed.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { insertArguments } from './shellArguments.ts';

/**
 * Holds both kinds of quotes, two forms of command substitution, a separator, a comment sign and a
 * line break.
 */
const HOSTILE = `it's "$(echo pwned)" \`echo pwned\`; echo pwned #\necho pwned`;

test.each([
  ['printf %s {{args}}', HOSTILE],
  ['printf %s "{{args}}"', HOSTILE],
  ["printf %s '{{args}}'", HOSTILE],
  ['printf %s --text={{args}}.', `--text=${HOSTILE}.`],
  ['printf %s "a $(printf %s "<{{args}}>") z"', `a <${HOSTILE}> z`],
  ["printf %s $'a\\tb{{args}}'", `a\tb${HOSTILE}`],
])('in %s the arguments are one word of plain text', (command, printed) => {
  // `printf %s` repeats its format for each word, so arguments that fell apart would be printed
  // without their blanks.
  const line = insertArguments(command, '{{args}}', HOSTILE, 'bash');
  expect(execFileSync('bash', ['-c', line], { encoding: 'utf8' })).toBe(printed);
});

test.each([
  'cat <<END\n{{args}}\nEND',
  'ls # {{args}}',
  'echo $(( {{args}} ))',
  'echo `echo {{args}}`',
  'echo ${x:-{{args}}}',
])('in %j no quotes would help, so nothing runs', command => {
  expect(() => insertArguments(command, '{{args}}', HOSTILE, 'bash')).toThrow('has to stand where');
});

// Between cmd's quotes the text goes in bare, PowerShell doubles straight and typographic quotes,
// and empty arguments leave nothing, not even a pair of quotes.
test.each([
  ['cmd', 'type {{args}}', 'a & b', 'type "a & b"'],
  ['cmd', 'type "{{args}}"', 'a & b', 'type "a & b"'],
  ['powershell', 'cat {{args}}', "it's’; b", "cat 'it''s’’; b'"],
  ['bash', 'git log {{args}}', '', 'git log '],
] as const)('%s: %s', (shell, command, args, line) => {
  expect(insertArguments(command, '{{args}}', args, shell)).toBe(line);
});

// cmd replaces `%PATH%` even between quotes, and in PowerShell a placeholder between double quotes
// is refused whatever the text.
test.each([
  ['cmd', 'type {{args}}', '%PATH%'],
  ['powershell', 'cat "{{args}}"', 'a'],
] as const)('%s: %s with %s is refused', (shell, command, args) => {
  expect(() => insertArguments(command, '{{args}}', args, shell)).toThrow('was not run');
});
