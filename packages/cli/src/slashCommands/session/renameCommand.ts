/*
 * Gives the session a title, either the one typed or one proposed by a model when no name is
 * given. `parseArgs` splits the input, contradictions are refused before anything is requested,
 * and both ways end in `save`, which records where the title came from.
 */
import { proposeSessionTitle } from '@tarn-code/core/engine/sideRequests/sessionTitle';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';

export const rename: CommandAction = async ({ services: { config }, abortSignal }, args) => {
  const { auto, positional, unknownFlag } = parseArgs(args);
  if (unknownFlag) return failWith(t('Unknown option: {{flag}}', { flag: unknownFlag }));
  // "fix --auto login" ends here, since it yields both the flag and the name "fix login".
  if (auto && positional) return failWith(t('Give a name, or let one be found, but not both.'));
  const recorder = config?.getChatRecordingService();
  if (!config || !recorder) return failWith(t('This session is not saved, so it has no name.'));
  if (positional) return save(positional, 'manual');
  await ensureSignedIn(config);
  const proposal = await proposeSessionTitle(config, abortSignal ?? new AbortController().signal);
  return proposal.ok
    ? save(proposal.title, 'auto')
    : failWith(titleFailureMessage(proposal.reason));

  // As a hoisted declaration it doesn't profit from the check of `recorder` above, hence the `?.`;
  // a missing recorder would count as not saved.
  async function save(title: string, source: 'manual' | 'auto') {
    return (await recorder?.persistCustomTitle(title, source))
      ? inform(t('This session is now called: {{title}}', { title }))
      : failWith(t('The name could not be saved.'));
  }
};

export function parseArgs(raw: string): {
  auto: boolean;
  positional: string;
  unknownFlag?: string;
} {
  const words = raw.split(/\s+/).filter(Boolean);
  // Words behind the first `--` are never flags, so "-- --auto" names the session "--auto". That
  // first `--` is itself dropped from the name.
  const end = words.indexOf('--');
  // Only two dashes make a flag; "-x" stays part of the name.
  const isFlag = (word: string, index: number) =>
    word.startsWith('--') && (end < 0 || index < end) && index !== end;
  const flags = words.filter(isFlag);
  const unknownFlag = flags.find(flag => flag.toLowerCase() !== '--auto');
  // Joining with one space evens out the white space: " My  new\n name " becomes "My new name".
  // `unknownFlag` is present only when there is one, and is the first of them.
  return {
    auto: flags.some(flag => flag.toLowerCase() === '--auto'),
    positional: words.filter((word, index) => index !== end && !isFlag(word, index)).join(' '),
    ...(unknownFlag && { unknownFlag }),
  };
}

/**
 * The reason is an open string, so one without a case here still gets a general message.
 */
export function titleFailureMessage(reason: string): string {
  switch (reason) {
    case 'no_fast_model':
      return t(
        'Auto-generating a title requires a fast model. Configure one with `/model --fast <model>`, or pass a name: `/rename <name>`.',
      );
    case 'empty_history':
      return t('No conversation to title yet — send at least one message first.');
    case 'empty_result':
      return t(
        'The fast model returned no usable title. Try `/rename <name>` to set one yourself.',
      );
    case 'aborted':
      return t('Title generation was cancelled.');
    case 'model_error':
      return t(
        'The fast model could not generate a title (rate limit, auth, network error, or unexpected response format). Check debug log or try again.',
      );
    case 'no_client':
      return t('Session is still initializing — try again in a moment.');
    default:
      return t('Could not generate a title.');
  }
}
