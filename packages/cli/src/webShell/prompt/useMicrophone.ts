import { useCallback, useEffect, useRef } from 'preact/hooks';
import { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { useShell } from '../app/shell.ts';
import type { OpenConversation } from '../conversation/openConversation.ts';
import { useLoaded } from '../parts/useLoaded.ts';
import { useWatched } from '../parts/useWatched.ts';
import type { Microphone, MicrophoneEvents } from './microphone.ts';

/** Nothing where the browser gives no microphone, or where the project has no model that listens. */
export function useMicrophone(
  conversation: OpenConversation,
  events: MicrophoneEvents,
): { microphone: Microphone; start: () => void } | undefined {
  const { link, workspaces } = useShell();
  const client = useWatched(link, () => (link.state === 'open' ? link.client : undefined));
  // A project without trust has no microphone. The user speaks through another one, then.
  const cwd = useWatched(workspaces, () => {
    const trusted = workspaces.all.filter(({ isTrusted }) => isTrusted);
    return (trusted.find(each => each.cwd === conversation.workspaceCwd) ?? trusted[0])?.cwd;
  });
  const latest = useRef(events);
  latest.current = events;
  const { value: microphone } = useLoaded(
    useCallback(async () => {
      if (!client || !cwd || !link.has('workspace_voice') || !hasMicrophone()) return undefined;
      const status = await new WorkspaceDaemonClient(client, cwd).workspaceVoice();
      if (status['enabled'] !== true || !status['voiceModel']) return undefined;
      const { Microphone } = await import('./microphone.ts');
      return new Microphone({
        onText: text => latest.current.onText(text),
        onTrouble: error => latest.current.onTrouble(error),
      });
    }, [link, client, cwd]),
  );
  useEffect(() => () => microphone?.abort(), [microphone]);
  if (!client || !cwd || !microphone) return undefined;
  return { microphone, start: () => microphone.start(client, cwd) };
}

/** Browsers give one only to pages from this machine and to those by `https`. */
function hasMicrophone(): boolean {
  return typeof navigator.mediaDevices?.getUserMedia === 'function';
}
