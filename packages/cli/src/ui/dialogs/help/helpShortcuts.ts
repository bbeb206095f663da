import { t } from '../../../i18n/translate.ts';

export interface HelpShortcut {
  key: string;
  description: string;
}

/** The keys worth knowing, as the help of both interfaces lists them. */
export function getHelpShortcuts(platform: NodeJS.Platform = process.platform): HelpShortcut[] {
  const isWindows = platform === 'win32';
  return [
    { key: '@', description: t('Add files or folders as context') },
    { key: '!', description: t('Run shell commands') },
    { key: '/', description: t('Open command menu') },
    { key: 'Tab', description: t('Accept ghost text or completion') },
    { key: 'Esc Esc', description: t('Clear input or cancel operation') },
    { key: 'Ctrl+L', description: t('Clear the screen') },
    { key: 'Ctrl+Q', description: t('Queue message for the next turn') },
    { key: isWindows ? 'Ctrl+Enter' : 'Ctrl+J', description: t('Insert a newline') },
    { key: isWindows ? 'Tab' : 'Shift+Tab', description: t('Cycle approval modes') },
    { key: 'Alt+←/→', description: t('Jump through words') },
    { key: '↑/↓', description: t('Cycle prompt history') },
  ];
}
