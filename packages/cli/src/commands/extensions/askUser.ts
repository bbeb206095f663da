/** The questions of an installation, for somebody at a terminal. */
import type { InstallRequest } from '@tarn-code/core/extensions/install/installExtension';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { describeConsent } from '../../slashCommands/shared/extensionConsent.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { ask, askForConsent, isAtTerminal } from '../askAtTerminal.ts';

export interface AskOptions {
  /** The user has agreed in advance. */
  hasConsent: boolean;
}

type Questions = Pick<InstallRequest, 'requestConsent' | 'requestSetting' | 'choosePlugin'>;

/**
 * Answers an installation's questions according to whether somebody is at the terminal. Without
 * one nothing waits for a key: consent comes from the options, settings are put off, and no plugin
 * can be picked.
 */
export function createQuestions({ hasConsent }: AskOptions): Questions {
  return {
    async requestConsent(request) {
      const text = describeConsent(request);
      // Consent given in advance skips the question, but the text is still printed below, so the
      // output shows what was agreed to.
      if (!hasConsent && isAtTerminal()) {
        return askForConsent({ text, question: 'Continue?', isYesDefault: true });
      }
      writeStdoutLine(text);
      if (!hasConsent) {
        writeStderrLine('Nobody is there to agree. With --consent you agree in advance.');
      }
      // Without a terminal and without --consent this is false, which is a refusal.
      return hasConsent;
    },
    async requestSetting({ name, description, sensitive }, extension) {
      if (!isAtTerminal()) {
        writeStderrLine(`Set "${name}" later: tarn extensions settings set ${extension} "${name}"`);
        return '';
      }
      if (description) writeStdoutLine(makeVisibleLine(description));
      // Ctrl-C or the end of the input gives undefined, which differs from the empty text of
      // Return alone.
      return ask(`${makeVisibleLine(name)}: `, sensitive);
    },
    ...(isAtTerminal() && {
      // Exists only at a terminal, since spreading false adds nothing. Code that gets these
      // questions must expect it to be absent.
      async choosePlugin(marketplace) {
        const { pickPlugin } = await import('../../ui/dialogs/extensions/pickPlugin.tsx');
        const name = await pickPlugin(marketplace);
        // Leaving the dialog becomes an error, so no caller goes on without a name.
        if (name === undefined) throw new Error('Plugin selection cancelled.');
        return name;
      },
    }),
  };
}
