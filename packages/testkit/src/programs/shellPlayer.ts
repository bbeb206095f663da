/**
 * A fake program as a shell script. Most calls want no more than a text, and for that the start of
 * Node.js takes twenty times as long as that of a shell. All other calls go on to `fakeProgram.mjs`.
 */
import { join } from 'node:path';
import type { FakeBehaviour } from './createFakePrograms.ts';

export const BASH = '/bin/bash';

/** `player` is the command that plays this program in Node.js. */
export function writeShellPlayer(
  folder: string,
  name: string,
  { answers = [], help, ...usual }: FakeBehaviour,
  player: string,
): string {
  const toAnswer = (behaviour: FakeBehaviour) => writeAnswer(folder, name, behaviour);
  return [
    `#!${BASH}`,
    `play() { exec ${player} "$@"; }`,
    `record=${quote(join(folder, 'calls.jsonl'))}`,
    `name=${quote(name)}`,
    SCRIPT,
    ...(help === undefined ? [] : [`[[ $1 == --help ]] && play "$@"`]),
    ...answers.map(({ pattern, ...behaviour }) =>
      PLAIN_PATTERN.test(pattern)
        ? `pattern=${quote(pattern)}\n[[ $line =~ $pattern ]] && ${toAnswer(behaviour)}`
        : PLAY,
    ),
    toAnswer(usual),
    '',
  ].join('\n');
}

const PLAY = 'play "$@"';

/** Means the same to the shell as to JavaScript. */
const PLAIN_PATTERN = /^(?:[\w\s/:=.,^$|-]|\.\*)*$/;

/** An older shell knows no milliseconds, and a long line in the record could be cut by another call. */
const SCRIPT = `
line="$*"
shown=\${line//$'\\n'/}
[[ -z $EPOCHREALTIME || \${#line} -gt 3000 || $shown == *[[:cntrl:]]* ]] && play "$@"
cd -P .
words=
for word; do
  word=\${word//\\\\/\\\\\\\\}
  word=\${word//\\"/\\\\\\"}
  words+=",\\"\${word//$'\\n'/\\\\n}\\""
done
answer() {
  now=\${EPOCHREALTIME//[!0-9]/}
  now=\${now::13}
  printf '{"name":"%s","pid":%s,"arguments":[%s],"cwd":"%s","startedAt":%s,"endedAt":%s}\\n' \\
    "$name" $$ "\${words:1}" "$PWD" "$now" "$now" >> "$record"
  printf %s "$2" >&2
  printf %s "$3"
  exit "$1"
}`;

function writeAnswer(
  folder: string,
  name: string,
  { stdout = '', stderr = '', exitCode = 0, prints, ...more }: FakeBehaviour,
): string {
  if (Object.keys(more).length > 0) return PLAY;
  const text = prints?.asList ? `${stdout}[]` : stdout;
  const answer = `answer ${exitCode} ${quote(stderr)} ${quote(text)}`;
  if (!prints) return answer;
  const kept = quote(join(folder, `${name}.${prints.kept}.kept`));
  return `{ [[ -e ${kept} ]] && ${PLAY}; ${answer}; }`;
}

function quote(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
