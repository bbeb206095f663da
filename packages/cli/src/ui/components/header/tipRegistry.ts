import { t } from '../../../i18n/translate.ts';

export interface TipContext {
  lastPromptTokenCount: number;
  contextWindowSize: number;
  sessionPromptCount: number;
  /** Of all sessions so far. */
  sessionCount: number;
  platform: string;
}

export interface Tip {
  id: string;
  /** The moment it is meant for. */
  trigger: 'startup';
  isRelevant: (context: TipContext) => boolean;
  /** How many prompts it rests within one session. */
  cooldownPrompts: number;
  /** The highest comes first. */
  priority: number;
  /** In the language that counts when it is called. */
  getText: () => string;
}

type TipRow = Pick<Tip, 'id' | 'getText'> & Partial<Tip>;

const isNewUser = ({ sessionCount }: TipContext) => sessionCount <= 10;

/** Only what works may stand here. */
const TIPS: readonly TipRow[] = [
  {
    id: 'mention-files',
    priority: 30,
    isRelevant: isNewUser,
    getText: () => t('Write @ and a file name to show the model a file.'),
  },
  {
    id: 'approval-modes',
    priority: 20,
    isRelevant: isNewUser,
    getText: () => t('Shift+Tab changes what may be done without asking you.'),
  },
  {
    id: 'shell-commands',
    priority: 10,
    getText: () => t('Begin with ! to run a shell command yourself.'),
  },
  {
    id: 'queue',
    getText: () =>
      t('You can go on typing while the model works: it gets your prompt at its next step.'),
  },
  {
    id: 'external-editor',
    getText: () => t('Ctrl+X opens the prompt in your editor.'),
  },
  {
    id: 'resume',
    getText: () => t('tarn --resume lists earlier sessions to go on with.'),
  },
  {
    id: 'type-into-shell',
    getText: () => t('Ctrl+F lets you answer a running command that asks for something.'),
  },
  {
    id: 'background-shell',
    getText: () => t('Ctrl+B lets a running command go on in the background.'),
  },
];

export function getTips(): Tip[] {
  return TIPS.map(row => ({
    trigger: 'startup',
    isRelevant: () => true,
    cooldownPrompts: 0,
    priority: 0,
    ...row,
  }));
}
