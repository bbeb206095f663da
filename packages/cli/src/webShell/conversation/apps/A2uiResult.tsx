/*
 * Has a tool's commands drawn into an empty element that Preact puts nothing into, and carries the
 * user's actions back through the workspace client. The `fallback` text of an answer is shown
 * below the drawing, while its `commands` return to `drawSurfaces`, which applies them.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { SessionView } from '../../../daemonClient/session/sessionView.ts';
import { WorkspaceDaemonClient } from '../../../daemonClient/workspaceDaemonClient.ts';
import { describeTrouble } from '../../parts/troubles.ts';

/** What a tool has drawn with commands. What the user does in it goes back to the tool's server. */
export function A2uiResult({ commands, view }: { commands: unknown; view: SessionView }) {
  const place = useRef<HTMLDivElement>(null);
  const [answer, setAnswer] = useState('');
  const [failure, setFailure] = useState<unknown>();
  useEffect(() => {
    let end: (() => void) | undefined;
    let isGone = false;
    const act = async (action: object) => {
      setFailure(undefined);
      try {
        const workspace = new WorkspaceDaemonClient(view.client, view.workspaceCwd);
        const result = await workspace.a2uiAction(action);
        setAnswer(readText(result, 'fallback') ?? '');
        return readMember(result, 'commands');
      } catch (error) {
        setFailure(error);
        // The failure is already shown, so nothing is thrown into the drawing code; it takes
        // undefined as no change.
        return undefined;
      }
    };
    const draw = async () => {
      const { drawSurfaces } = await import('./a2uiSurfaces.ts');
      // The import can finish after the cleanup has run. Drawing then would leave surfaces that
      // nobody disposes of, because `end` was still unset when the cleanup called it.
      if (place.current && !isGone) end = drawSurfaces(place.current, commands, act);
    };
    draw().catch(setFailure);
    return () => {
      isGone = true;
      end?.();
    };
  }, [commands, view]);
  return (
    <div class="surfaces">
      <div ref={place} />
      {answer && <p class="soft">{answer}</p>}
      {failure !== undefined && (
        <p class="notice bad" role="alert">
          {describeTrouble(failure).text}
        </p>
      )}
    </div>
  );
}
