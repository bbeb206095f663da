/*
 * Shows what the agent has recorded as results and which tasks run beside the conversation. Both
 * lists come from one load for the session of the given view and are handed the same refresh
 * interval. A running task can be cancelled, after which the lists are loaded again. A result can
 * be opened, copied or saved, depending on whether it has a url or a path, and each row keeps the
 * failure of its own saving.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useState } from 'preact/hooks';
import { sanitizeUrl } from '../../daemonClient/rendering/safeLinks.ts';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { CopyButton } from '../parts/CopyButton.tsx';
import { IconButton } from '../parts/IconButton.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';
import type { PanelProps } from './panelCatalogue.ts';
import { saveFile } from './saveFile.ts';

/** What the agent has made, and what runs beside the conversation. */
export function ResultsPanel({ view }: PanelProps) {
  return view ? <Lists view={view} /> : null;
}

function Lists({ view }: { view: SessionView }) {
  const { client } = useShell().link;
  // Depends on the view, because the session and client ids come from it: another view must lead
  // to another load. Both requests have to succeed, or neither list is renewed.
  const load = useCallback(async () => {
    const { sessionId, clientId } = view;
    const [results, tasks] = await Promise.all([
      client.sessionArtifacts(sessionId, clientId),
      client.sessionTasks(sessionId, clientId),
    ]);
    return { results: readRecords(results['artifacts']), tasks: readRecords(tasks['tasks']) };
  }, [client, view]);
  const { value, failure, reload } = useLoaded(load, REFRESH_MS);
  if (!value) {
    return failure === undefined ? null : <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  // Results keep the daemon's order, while tasks are drawn from last to first. The reversal makes
  // a copy; turning the loaded array itself would flip the order at every drawing.
  const { results, tasks } = value;
  // The kind goes along with the id in the request. On success the reload is called here; on
  // failure the button's catch calls it, so the row is renewed either way.
  const stop = async (task: Row) => {
    const { id, kind } = task;
    await client.sessionTaskMutation(view.sessionId, `${id}`, 'cancel', { kind }, view.clientId);
    reload();
  };
  return (
    <>
      <h3>{t('Results')}</h3>
      {results.length === 0 && <p class="soft">{t('The agent has not recorded any yet.')}</p>}
      <ul class="things">
        {results.map(result => (
          <Result key={readText(result, 'id')} result={result} view={view} />
        ))}
      </ul>
      <h3>{t('Tasks')}</h3>
      {tasks.length === 0 && <p class="soft">{t('Nothing runs beside the conversation.')}</p>}
      <ul class="things">
        {tasks.toReversed().map(task => (
          <li key={readText(task, 'id')}>
            <span class="title">{readText(task, 'label')}</span>
            <span class="soft">{readText(task, 'status')}</span>
            {STOPPABLE.has(readText(task, 'status') ?? '') && (
              <button type="button" class="quiet" onClick={() => void stop(task).catch(reload)}>
                {t('Stop')}
              </button>
            )}
          </li>
        ))}
      </ul>
    </>
  );
}

function Result({ result, view }: { result: Row; view: SessionView }) {
  const [failure, setFailure] = useState<unknown>();
  const url = readText(result, 'url');
  const path = readText(result, 'workspacePath');
  // The title falls back to the path, then to the url. A path that already serves as the title is
  // not repeated in small print below it.
  const title = readText(result, 'title') ?? path ?? url ?? '';
  // Only a result that has changed or gone missing gets a remark. Any other status, or none, finds
  // no entry and stays silent.
  const state = STATES[readText(result, 'status') ?? '']?.();
  // The answer "#" from sanitizeUrl is taken as a refusal of the address, and the title is then
  // drawn as plain text instead of a link.
  const isLink = url !== undefined && sanitizeUrl(url) !== '#';
  return (
    <li>
      <span class="title">
        {isLink ? (
          <a href={url} rel="noreferrer noopener" target="_blank">
            {title}
          </a>
        ) : (
          title
        )}
        {path && path !== title && <small>{path}</small>}
        {failure !== undefined && <small role="alert">{describeTrouble(failure).text}</small>}
      </span>
      {state && <span class="soft">{state}</span>}
      {path && <CopyButton text={path} />}
      {path && (
        <IconButton
          icon="down"
          label={t('Save {{name}}', { name: title })}
          onClick={() => {
            // Made at the click from the view's own client and folder, so the path is looked up in
            // the workspace of this conversation.
            const workspace = new WorkspaceDaemonClient(view.client, view.workspaceCwd);
            // Success clears an earlier failure and a rejection stores the new one. Both handlers
            // are given to one then, so no rejection of the saving is left unhandled.
            saveFile(workspace, path).then(() => setFailure(undefined), setFailure);
          }}
        />
      )}
    </li>
  );
}

const STATES: Readonly<Record<string, () => string>> = {
  changed: () => t('changed since'),
  missing: () => t('no longer there'),
};

/** What waits for work or for its time goes on as well. */
const STOPPABLE: ReadonlySet<string> = new Set(['initializing', 'running', 'idle', 'scheduled']);

/**
 * Members stay unknown on purpose: each has to be read through readText or turned into a string
 * before it is used.
 */
type Row = Readonly<Record<string, unknown>>;

/**
 * Anything but an array counts as an empty list, and entries that are no objects are dropped, so
 * the rows can be read without further tests.
 */
function readRecords(list: unknown): readonly Row[] {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

const REFRESH_MS = 3_000;
