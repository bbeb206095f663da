/*
 * Lays out one conversation through its stages: a greeting, the first words while no view is
 * there, and then the transcript with questions, progress and connection. The conversation object
 * is watched for its view, failure and first words, and the parts below watch the view for
 * themselves. The transcript is keyed by the view and the prompt box by the conversation, so a new
 * view rebuilds the transcript but keeps what is being typed. The title also reports the session's
 * state to the list of sessions.
 */
import { useEffect } from 'preact/hooks';
import { findParentSession } from '../../daemonClient/session/subagentSession.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { PanelButtons } from '../panels/PanelHost.tsx';
import { IconButton } from '../parts/IconButton.tsx';
import { useWatched } from '../parts/useWatched.ts';
import { PromptBox } from '../prompt/PromptBox.tsx';
import { QuestionBox } from '../questions/QuestionBox.tsx';
import { nameSession } from '../sessions/sessionList.ts';
import { Announcer } from './Announcer.tsx';
import { Greeting } from './Greeting.tsx';
import type { OpenConversation } from './openConversation.ts';
import { Transcript } from './Transcript.tsx';
import { TroublePage } from './TroublePage.tsx';
import { findOpenQuestions } from './turns.ts';
import { WorkingLine } from './WorkingLine.tsx';

export function ConversationPage({ conversation }: { conversation: OpenConversation }) {
  const { address } = useShell();
  const view = useWatched(conversation, () => conversation.view);
  const failure = useWatched(conversation, () => conversation.failure);
  const firstWords = useWatched(conversation, () => conversation.firstWords);
  // Defined for the session of a subagent, which can be read but takes no prompts: the way to its
  // parent stands where the prompt box would be.
  const parent = findParentSession(conversation.sessionId);
  // The first words end the greeting even before there is a session id or a view. With an id but
  // no view, words or failure, the loading sign is shown instead.
  const isNew = !conversation.sessionId && !view && firstWords.length === 0;
  return (
    <main class={`conversation ${isNew ? 'new' : ''}`}>
      <header>
        <IconButton
          class="showSessions"
          icon="menu"
          label={t('Sessions')}
          onClick={() => address.toggle('sessions')}
        />
        <Title conversation={conversation} />
        <PanelButtons hasSession={view !== undefined && parent === undefined} />
      </header>
      {isNew && <Greeting />}
      {firstWords.length > 0 && !view && <FirstWords texts={firstWords} />}
      {failure !== undefined && <TroublePage conversation={conversation} failure={failure} />}
      {!isNew && !view && firstWords.length === 0 && failure === undefined && (
        <div class="scroller" role="status" aria-label={t('Loading')}>
          <span class="pulse late" />
        </div>
      )}
      {view && <Transcript key={view} view={view} />}
      <footer>
        {view && <QuestionBox view={view} />}
        {view && <WorkingLine view={view} />}
        {view && <Connection conversation={conversation} />}
        {parent === undefined ? (
          <PromptBox key={conversation} conversation={conversation} />
        ) : (
          <p class="notice">
            {t('This is the work of a subagent.')}
            <button type="button" class="quiet" onClick={() => address.go({ sessionId: parent })}>
              {t('To its conversation')}
            </button>
          </p>
        )}
      </footer>
      {view && <Announcer view={view} />}
    </main>
  );
}

/** The user's words stand there at once, while the agent still starts. */
function FirstWords({ texts }: { texts: readonly string[] }) {
  return (
    <div class="scroller">
      <div class="transcript">
        <section class="turn">
          {texts.map((text, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they only become more.
            <div key={index} class="user">
              <div class="bubble">{text}</div>
            </div>
          ))}
          <span class="pulse" role="status" aria-label={t('Starting')} />
        </section>
      </div>
    </div>
  );
}

function Title({ conversation }: { conversation: OpenConversation }) {
  const { sessions } = useShell();
  // Read without watching, as ConversationPage watches the same member and draws this again when
  // the view comes. Until then the view is undefined, and the watchers below must bear that.
  const { view } = conversation;
  const told = useWatched(view, () => view?.facts.title);
  // Until the session has a name of its own, it goes by what was said first.
  const first = useWatched(view, () =>
    view?.hasEarlier ? undefined : view?.blocks.find(({ kind }) => kind === 'user'),
  );
  const isWorking = useWatched(view, () => view?.facts.isWorking);
  // Made a boolean here, so the effect below does not run again when one open question follows
  // another.
  const isAsking = useWatched(view, () => findOpenQuestions(view?.blocks ?? []).length > 0);
  // One line of at most 200 characters. While earlier blocks are unread, the first user block at
  // hand is not the beginning, so there are no words to take.
  const words = first && 'text' in first ? first.text.split('\n', 1)[0]?.slice(0, 200) : undefined;
  const sessionId = view?.sessionId;
  const row = useWatched(sessions, () => sessions.rows.find(each => each.sessionId === sessionId));
  // The session's own title wins over the name in the list, and that one over the first words.
  const title = told ?? row?.displayName ?? words;
  useEffect(() => {
    // The work of a subagent is not reported to the list.
    if (!sessionId || findParentSession(sessionId)) return;
    // A missing title is left out, so it does not wipe a name that the list has. A title written
    // here can come back through the row's displayName, but as the effect depends on the string,
    // the same one does not start it again.
    sessions.update(sessionId, {
      ...(title && { displayName: title }),
      hasActivePrompt: isWorking ?? false,
      isWaitingForPermission: isAsking,
    });
  }, [sessions, sessionId, title, isWorking, isAsking]);
  // A row names itself by the rule of the list, so both places show the same name. With neither
  // row nor title there is no heading.
  const name = row ? nameSession(row) : title;
  return name ? <h1 class="title">{name}</h1> : null;
}

function Connection({ conversation }: { conversation: OpenConversation }) {
  const connection = useWatched(conversation, () => conversation.view?.connection);
  const shell = useShell();
  // Other states of the connection draw nothing here.
  if (connection !== 'ended') return null;
  return (
    <p class="notice" role="status">
      {t('This session has been closed.')}
      <button type="button" class="quiet" onClick={() => shell.reopen()}>
        {t('Open it again')}
      </button>
    </p>
  );
}
