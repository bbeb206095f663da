/*
 * Shows the channels of the project with their state, a button to start or stop each, and the
 * people who wait to be let in. Loading takes two steps, the names first and then one request per
 * name, and readChannel flattens each answer into what the list draws. A timer loads again while
 * the page is visible, and so does each action once it has ended. Trouble with an action is kept
 * apart from a failed load, so it appears above the list and does not replace it.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { Fragment } from 'preact';
import { useCallback, useEffect, useState } from 'preact/hooks';
import type { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { t } from '../../i18n/translate.ts';
import { useProject } from '../app/useProject.ts';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';

/**
 * The name is more than a label: it is the key of the row and the argument of the requests that
 * start, stop or let in. The state stays as the daemon words it and is translated only when drawn.
 */
interface ShownChannel {
  name: string;
  state: string;
  problem: string | undefined;
  /** Who wants to be let in. */
  waiting: Array<{ code: string; who: string }>;
}

/** The chats in which people talk to the agent: how they are, and who waits to be let in. */
export function ChannelsPanel() {
  const project = useProject();
  return project ? <Channels client={project.workspace} /> : null;
}

function Channels({ client }: { client: WorkspaceDaemonClient }) {
  // The details are asked for together, yet Promise.all keeps the order of the names, so rows do
  // not jump with the speed of the answers. One failed detail fails the whole load.
  const load = useCallback(async () => {
    const names = readRecords(readMember(await client.workspaceChannels(), 'channels'));
    return Promise.all(
      names.map(async channel => readChannel(await client.workspaceChannel(`${channel['name']}`))),
    );
  }, [client]);
  const { value, failure, reload } = useLoaded(load);
  const [trouble, setTrouble] = useState<unknown>();
  // A tick on a hidden page does nothing, but the timer runs on, so a page that is shown again is
  // renewed within five seconds. The cleanup is needed because a new reload would otherwise leave
  // the old timer running beside the new one.
  useEffect(() => {
    const timer = setInterval(() => document.hidden || reload(), REFRESH_MS);
    return () => clearInterval(timer);
  }, [reload]);
  // Takes a request that is already on its way. The catch stands before the finally, so the list
  // is loaded again after success and failure alike, and the rejection ends here.
  const change = (request: Promise<unknown>) => {
    setTrouble(undefined);
    request.catch(setTrouble).finally(reload);
  };
  // A failed load is told only while there is no list to show. With a value at hand the list is
  // drawn and the failure is passed over.
  if (!value) {
    return failure === undefined ? null : <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  return (
    <>
      {trouble !== undefined && (
        <p class="notice bad" role="alert">
          {describeTrouble(trouble).text}
        </p>
      )}
      {value.length === 0 && (
        <p class="soft">
          {t(
            'This project has no chats yet. They stand in its own settings: /tc-helper how do I connect Telegram?',
          )}
        </p>
      )}
      <ul class="things">
        {value.map(({ name, state, problem, waiting }) => (
          <Fragment key={name}>
            <li>
              <span class="title">
                {name}
                {problem && <small>{problem}</small>}
              </span>
              <span class="soft">{STATES[state]?.()}</span>
              <button
                type="button"
                class="quiet"
                onClick={() =>
                  change(
                    client.workspaceChannelAction(name, state === 'stopped' ? 'start' : 'stop'),
                  )
                }
              >
                {state === 'stopped' ? t('Start') : t('Stop')}
              </button>
            </li>
            {waiting.map(({ code, who }) => (
              <li key={code}>
                <span class="title">
                  {who}
                  <small>{code}</small>
                </span>
                <button
                  type="button"
                  class="quiet"
                  onClick={() => change(client.approveWorkspaceChannelPairing(name, { code }))}
                >
                  {t('Let in')}
                </button>
              </li>
            ))}
          </Fragment>
        ))}
      </ul>
    </>
  );
}

/**
 * A person's name comes from the subject of the request, else from senderName, else it stays
 * empty. Missing texts become empty strings, except the last error, which stays undefined so that
 * no line is drawn for it.
 */
function readChannel(answer: unknown): ShownChannel {
  const channel = readMember(answer, 'channel');
  const runtime = readMember(channel, 'runtime');
  const requests = readRecords(readMember(readMember(answer, 'pairing'), 'requests'));
  return {
    name: readText(channel, 'name') ?? '',
    state: readText(runtime, 'state') ?? '',
    problem: readText(runtime, 'lastError'),
    waiting: requests.map(request => ({
      code: readText(request, 'code') ?? '',
      who: readText(request['subject'], 'name') ?? readText(request, 'senderName') ?? '',
    })),
  };
}

function readRecords(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/**
 * The values are functions so that t runs at each drawing and not once when the module loads. A
 * state that is not listed shows no text, and its button offers to stop, because only "stopped"
 * offers to start.
 */
const STATES: Readonly<Record<string, () => string>> = {
  connected: () => t('connected'),
  starting: () => t('Starting'),
  partial: () => t('not connected'),
  error: () => t('not connected'),
  stopped: () => t('Off'),
};
/**
 * Standing below its use does no harm: the effect reads it after the module has been evaluated.
 */
const REFRESH_MS = 5_000;
