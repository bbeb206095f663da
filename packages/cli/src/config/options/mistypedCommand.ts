import { getEditDistance } from '@tarn-code/core/utils/text/editDistance';
import { SUBCOMMANDS } from './subcommands.ts';

/**
 * What was probably meant by `tarn updat`. A single word is hardly ever a question to the model, so only words
 * that come close to a command are held back.
 */
export function findMeantCommand(word: string): string | undefined {
  const wanted = word.toLowerCase();
  const exact = MEANT.get(wanted);
  if (exact) return exact;
  for (const [name, meant] of MEANT) {
    if (name.length >= MIN_LENGTH && getEditDistance(wanted, name) === 1) return meant;
  }
  return undefined;
}

/** In shorter ones, a single letter makes another word. */
const MIN_LENGTH = 5;

const TO_RESUME = 'tarn --resume';
const TO_UPDATE = 'tarn, which offers each update when it starts';
const TO_SIGN_IN = 'tarn, and there /auth';
const TO_CONFIGURE = 'tarn, and there /config';

const MEANT: ReadonlyMap<string, string> = new Map([
  ...SUBCOMMANDS.map(({ name }) => [name, `tarn ${name}`] as const),
  ['hook', 'tarn hooks'],
  ['resume', TO_RESUME],
  ['continue', TO_RESUME],
  ['update', TO_UPDATE],
  ['upgrade', TO_UPDATE],
  ['login', TO_SIGN_IN],
  ['logout', TO_SIGN_IN],
  ['auth', TO_SIGN_IN],
  ['config', TO_CONFIGURE],
  ['settings', TO_CONFIGURE],
  ['doctor', 'tarn /doctor'],
  ['help', 'tarn --help'],
  ['version', 'tarn --version'],
]);
