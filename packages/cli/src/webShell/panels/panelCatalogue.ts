import type { FunctionComponent } from 'preact';
import type { DaemonClient } from '../../daemonClient/daemonClient.ts';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { t } from '../../i18n/translate.ts';
import type { IconName } from '../parts/Icon.tsx';

export interface PanelRow {
  /** As the address of the page has it. */
  name: string;
  title: () => string;
  icon: IconName;
  /** The daemon must be able to do one of these. Without any there is no button. */
  features: readonly string[];
  /** For what the features leave open. There is no button before the daemon has said yes. */
  isOffered?: (client: DaemonClient) => Promise<boolean>;
  /** It shows something of a session, so a new conversation has none. */
  needsSession?: boolean;
  /** Opened from where it helps, and without a button of its own. */
  isOnDemand?: boolean;
  /** Loaded when it is first opened. */
  load: () => Promise<FunctionComponent<PanelProps>>;
}

export interface PanelProps {
  view: SessionView | undefined;
}

export const PANELS: readonly PanelRow[] = [
  {
    name: 'changes',
    title: () => t('Changes'),
    icon: 'edit',
    features: ['workspace_git'],
    load: async () => (await import('./ChangesPanel.tsx')).ChangesPanel,
  },
  {
    name: 'results',
    title: () => t('Results and tasks'),
    icon: 'list',
    features: ['session_artifacts'],
    needsSession: true,
    load: async () => (await import('./ResultsPanel.tsx')).ResultsPanel,
  },
  {
    name: 'schedules',
    title: () => t('Scheduled work'),
    icon: 'clock',
    features: ['scheduled_tasks'],
    load: async () => (await import('./SchedulesPanel.tsx')).SchedulesPanel,
  },
  {
    name: 'channels',
    title: () => t('Channels'),
    icon: 'chat',
    features: ['channel_management'],
    load: async () => (await import('./ChannelsPanel.tsx')).ChannelsPanel,
  },
  {
    name: 'terminal',
    title: () => t('Terminal'),
    icon: 'tool',
    features: ['web_terminal'],
    load: async () => (await import('./TerminalPanel.tsx')).TerminalPanel,
  },
  {
    name: 'call',
    title: () => t('Talk with the agent'),
    icon: 'sound',
    features: ['live_voice'],
    isOffered: async client => (await client.liveSetup())['available'] === true,
    load: async () => (await import('./CallPanel.tsx')).CallPanel,
  },
  {
    name: 'phone',
    title: () => t('Phone'),
    icon: 'phone',
    features: ['local_control'],
    load: async () => (await import('./PhonePanel.tsx')).PhonePanel,
  },
  {
    name: 'settings',
    title: () => t('Settings'),
    icon: 'settings',
    features: ['workspace_settings'],
    load: async () => (await import('./SettingsPanel.tsx')).SettingsPanel,
  },
  {
    name: 'signIn',
    title: () => t('Sign in'),
    icon: 'key',
    features: ['auth_device_flow', 'auth_providers'],
    isOnDemand: true,
    load: async () => (await import('./SignInPanel.tsx')).SignInPanel,
  },
];
