import { skipOptionValues } from '../config/options/topLevelOptions.ts';

export type ProgramFormat = 'json' | 'stream-json';

/**
 * In which format a program wants the answer to the one prompt that it gives. Read from the bare arguments,
 * before the parser is loaded.
 */
export function findProgramFormat(argv: readonly string[]): ProgramFormat | undefined {
  let format: string | undefined;
  for (let index = 0; index < argv.length; index++) {
    const token = argv[index] ?? '';
    if (token === '--') break;
    // These answer many prompts, or none yet.
    if (/^--(?:acp|input-format)(?:=|$)/.test(token)) return undefined;
    const [, joined] = /^(?:--output-format=|-o=?)(.+)$/s.exec(token) ?? [];
    if (joined !== undefined) format = joined;
    if (token === '-o' || token === '--output-format') format = argv[index + 1];
    index = skipOptionValues(argv, index);
  }
  return format === 'json' || format === 'stream-json' ? format : undefined;
}
