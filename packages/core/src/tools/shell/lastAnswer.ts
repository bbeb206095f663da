import type { Config } from '../../config/config.ts';

/** Whether the session is over once the model has nothing left to say, as with `tarn -p`. */
export function endsWithAnswer(
  config: Pick<Config, 'isInteractive' | 'getExperimentalZedIntegration' | 'getInputFormat'>,
): boolean {
  return !(
    config.isInteractive() ||
    config.getExperimentalZedIntegration() ||
    config.getInputFormat() === 'stream-json'
  );
}

/** Whether nothing but a prompt begins a turn: another program leads the session. */
export function rests(config: Pick<Config, 'isInteractive' | 'getInputFormat'>): boolean {
  return !config.isInteractive() && config.getInputFormat() === 'stream-json';
}
