import {
  isEnvAssignmentToken,
  leaveOutTime,
  type SimpleCommand,
} from '../commands/commandSplitting.ts';
import { readWord, readWords, UNKNOWN_TEXT } from './lineWords.ts';

/** Notes what a loop or `read` puts into variables. `input` is what is known of the lines read. */
export function setVariables(
  variables: Map<string, string[]>,
  words: readonly string[],
  input: string,
): void {
  const [first = '', ...rest] = leaveOutTime(words).filter(word => !/^IFS=/.test(word));
  const add = (name: string, values: readonly string[]) => addValues(variables, name, values);
  if (first === 'for') {
    const [name = '', , ...values] = rest;
    add(name, values.length > 0 ? values : [UNKNOWN_TEXT]);
  }
  if (first === 'read') for (const name of ['REPLY', ...rest]) add(name, [input]);
}

/** The variables that a line sets, each with the ways in which it does. */
export function findSetNames(commands: readonly SimpleCommand[]): Map<string, string[]> {
  const found = new Map<string, string[]>();
  const add = (name: string, way: string) => found.set(name, [...(found.get(name) ?? []), way]);
  for (const command of commands) {
    const words = leaveOutTime(command.words);
    const start = words.findIndex(word => !isEnvAssignmentToken(word));
    const [first = '', ...rest] = start < 0 ? [] : words.slice(start).map(word => readWord(word));
    if (start < 0) for (const word of words) add(/^\w*/.exec(word)?.[0] ?? '', '=');
    if (first === 'for') add(rest[0] ?? '', first);
    if (first === 'read') for (const name of ['REPLY', ...rest]) add(name, first);
  }
  return found;
}

/** Notes the values that the line gives to variables with `name=value`. */
export function noteAssignments(assigned: Map<string, string[]>, words: readonly string[]): void {
  for (const word of words.filter(isEnvAssignmentToken)) {
    const [, name = '', sign, value = ''] = /^(\w+)(?!\w)([^=]*=)(.*)$/s.exec(word) ?? [];
    const values = sign === '=' ? readWords(value, assigned) : [UNKNOWN_TEXT];
    addValues(assigned, name, values);
  }
}

/** `a=$a$a`, again and again, would grow beyond all memory. */
function addValues(
  variables: Map<string, string[]>,
  name: string,
  values: readonly string[],
): void {
  const all = new Set([...(variables.get(name) ?? []), ...values]);
  const isKnown = all.size <= MAX_VALUES && values.every(value => value.length <= MAX_LENGTH);
  variables.set(name, isKnown ? [...all] : [UNKNOWN_TEXT]);
}

const MAX_VALUES = 100;
const MAX_LENGTH = 4_000;
