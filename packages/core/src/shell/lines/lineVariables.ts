import { isEnvAssignmentToken } from '../commands/commandSplitting.ts';
import { readWords, UNKNOWN_TEXT } from './lineWords.ts';

/** Notes what a loop or `read` puts into variables. `input` is what is known of the lines read. */
export function setVariables(
  variables: Map<string, string[]>,
  words: readonly string[],
  input: string,
): void {
  const [first = '', ...rest] = words.filter(word => !/^IFS=/.test(word));
  const add = (name: string, values: readonly string[]) => addValues(variables, name, values);
  if (first === 'for') {
    const [name = '', , ...values] = rest;
    add(name, values.length > 0 ? values : [UNKNOWN_TEXT]);
  }
  if (first === 'read') for (const name of rest) add(name, [input]);
}

/** Notes the values that the line gives to variables with `name=value`. */
export function noteAssignments(assigned: Map<string, string[]>, words: readonly string[]): void {
  for (const word of words.filter(isEnvAssignmentToken)) {
    const [, name = '', sign, value = ''] = /^(\w+)(.*?=)(.*)$/s.exec(word) ?? [];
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
