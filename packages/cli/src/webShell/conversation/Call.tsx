/*
 * Draws a tool call as a fold: its title, icon and state stand in the summary, and what it did is
 * built inside. The state comes from the user's verdict and the block's status together, and
 * decides on the word, the spinner and the live progress. Calls of subagents also show their inner
 * items and offer a page of their own, which is looked up when the button is pressed.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ComponentChild } from 'preact';
import { useState } from 'preact/hooks';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { findParentSession } from '../../daemonClient/session/subagentSession.ts';
import type { ToolBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Fold } from '../parts/Fold.tsx';
import { Icon, type IconName } from '../parts/Icon.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { useWatched } from '../parts/useWatched.ts';
import { CallContent } from './CallContent.tsx';
import type { CallItem, Item } from './turns.ts';

interface Props {
  item: CallItem;
  view: SessionView;
  /** What the subagent does, when the line is open. */
  drawInner: () => ComponentChild;
}

/** One line that says what is done, and opens what came of it. */
export function Call({ item, view, drawInner }: Props) {
  const { block, verdict, inner } = item;
  const state = describeState(block, verdict);
  const [name, rest] = splitTitle(block);
  return (
    <Fold
      class={`call ${state.look}`}
      summary={
        <>
          <Icon name={chooseIcon(block)} />
          <span class="title">
            <b>{name}</b> {rest}
          </span>
          {state.word && <span class="state">{state.word}</span>}
          {state.look === 'running' && (
            <span class="spinner" role="img" aria-label={t('Running')} />
          )}
        </>
      }
    >
      {() => (
        <div class="inside">
          {chooseIcon(block) === 'agent' && <OpenSubagent block={block} view={view} />}
          {inner.length > 0 && drawInner()}
          {/* The last words of a subagent are its result. */}
          {!inner.some(isAnswer) && <CallContent block={block} folder={view.workspaceCwd} />}
          {state.look === 'running' && <Progress block={block} view={view} />}
        </div>
      )}
    </Fold>
  );
}

/** A long work is read better on a page of its own, which can also be sent to somebody. */
function OpenSubagent({ block, view }: { block: ToolBlock; view: SessionView }) {
  const { link, address } = useShell();
  const [failure, setFailure] = useState<unknown>();
  // The page of a subagent offers no further page, and a daemon without this feature gets no
  // button.
  if (findParentSession(view.sessionId) || !link.has('session_artifacts')) return null;
  const open = async () => {
    // The session is looked up by the call's id at the click. If that fails, the reason takes the
    // place of the button.
    const found = await view.client.subagentSession(view.sessionId, block.toolCallId);
    address.go({ sessionId: readText(found, 'sessionId') });
  };
  return failure === undefined ? (
    <button type="button" class="quiet" onClick={() => open().catch(setFailure)}>
      {t('Open as a page')}
    </button>
  ) : (
    <p class="soft">{describeTrouble(failure).text}</p>
  );
}

/**
 * Items of the kind "words" can also be thoughts or shell output, so the block's kind is checked
 * too. A subagent that has only thought so far still shows the content of its call.
 */
function isAnswer(item: Item): boolean {
  return item.kind === 'words' && item.block.kind === 'assistant';
}

/** The latest lines of a command that runs. */
function Progress({ block, view }: { block: ToolBlock; view: SessionView }) {
  // The text lies in the view's state under the call's id and not in the block, so it is watched
  // here: new output need not come with a new block.
  const text = useWatched(view, () => view.state.toolProgress.get(block.toolCallId)?.text);
  return text ? <pre class="output">{text}</pre> : null;
}

interface CallState {
  look: 'running' | 'asked' | 'done' | 'failed';
  word?: string;
}

/**
 * The verdict is looked at first: a refused or asked call is shown as such whatever its status is.
 * A completed one that was allowed is "done" with the word "Allowed", and without a verdict it has
 * no word. A status that is not named here, or is missing, counts as running.
 */
function describeState({ status }: ToolBlock, verdict: CallItem['verdict']): CallState {
  if (verdict === 'refused') return { look: 'failed', word: t('Refused') };
  if (verdict === 'asked') return { look: 'asked', word: t('Asks') };
  switch (status) {
    case 'completed':
      return { look: 'done', ...(verdict && { word: VERDICTS[verdict]() }) };
    case 'failed':
      return { look: 'failed', word: t('Failed') };
    case 'cancelled':
      return { look: 'failed', word: t('Stopped') };
    default:
      return { look: 'running' };
  }
}

/**
 * Functions, so that the words are translated when they are drawn and not when the module loads.
 */
const VERDICTS = { allowed: () => t('Allowed'), answered: () => t('Answered') };

/** "Edit: src/main.ts" */
export function splitTitle({ title, toolName }: ToolBlock): [name: string, rest: string] {
  const text = (title ?? toolName ?? '').split('\n', 1)[0] ?? '';
  // The space is part of what is sought, so a colon within a path or a link does not split the
  // title. In the example above it is found at 4, and the rest begins at 6. A title without it is
  // all name.
  const colon = text.indexOf(': ');
  return colon < 0 ? [text, ''] : [text.slice(0, colon), text.slice(colon + 2)];
}

function chooseIcon({ toolKind = '', preview, rawInput }: ToolBlock): IconName {
  // Goes before the kind of the tool, because Call offers the subagent's page by this icon.
  if (preview?.kind === 'subagent_delegation' || readText(rawInput, 'subagent_type'))
    return 'agent';
  // A kind that is not in the table, also an empty one, gets the web icon if the input has a url,
  // and else the general one.
  return ICONS[toolKind] ?? (readMember(rawInput, 'url') ? 'web' : 'tool');
}

const ICONS: Readonly<Record<string, IconName>> = {
  read: 'read',
  edit: 'edit',
  delete: 'trash',
  move: 'edit',
  search: 'search',
  fetch: 'web',
  think: 'thought',
};
