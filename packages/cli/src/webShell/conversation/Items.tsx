/*
 * Turns the items of a turn into elements, by their kind and, for words, by the kind of their
 * block. Each item is wrapped twice: one layer skips drawing while the item is the same, the other
 * shows plain text if drawing fails. Calls hold items of their own, so Call is given a function
 * that leads back to Items. That makes the drawing and the comparison of items recursive.
 */
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { t } from '../../i18n/translate.ts';
import { Fold } from '../parts/Fold.tsx';
import { Icon } from '../parts/Icon.tsx';
import { keep } from '../parts/keep.ts';
import { AppOfCall } from './apps/AppOfCall.tsx';
import { Call } from './Call.tsx';
import { Markdown } from './Markdown.tsx';
import { Safely } from './Safely.tsx';
import type { Item, PlanEntry, WordsBlock } from './turns.ts';
import { UserWords } from './UserWords.tsx';

export function Items({ items, view }: { items: readonly Item[]; view: SessionView }) {
  return (
    <>
      {items.map(item => (
        <OneItem key={item.id} item={item} view={view} />
      ))}
    </>
  );
}

/**
 * The view is not compared. That holds because the transcript is keyed by its view, so another
 * view builds all items anew.
 */
const OneItem = keep(
  ({ item, view }: { item: Item; view: SessionView }) => (
    <Safely text={item.kind === 'words' && 'text' in item.block ? item.block.text : ''}>
      {drawItem(item, view)}
    </Safely>
  ),
  (last, next) => isSameItem(last.item, next.item),
);

function isSameItem(one: Item, other: Item): boolean {
  // Words are compared by the identity of their block, as are calls below. A block that is changed
  // in place would stay on the page as it was, so a change must come as a new object.
  if (one.kind === 'words') return other.kind === 'words' && one.block === other.block;
  if (one.kind === 'plan') {
    // Plans are compared by content, so equal entries in a new list don't draw again.
    return other.kind === 'plan' && JSON.stringify(one.entries) === JSON.stringify(other.entries);
  }
  // The verdict lies beside the block and can change without it, so it is compared too. A change
  // deep inside makes the outer call differ as well, or it would never reach the page. As the
  // lengths are equal by then, the fallback to item is there for the type alone.
  return (
    other.kind === 'call' &&
    one.block === other.block &&
    one.verdict === other.verdict &&
    one.inner.length === other.inner.length &&
    one.inner.every((item, index) => isSameItem(item, other.inner[index] ?? item))
  );
}

function drawItem(item: Item, view: SessionView) {
  switch (item.kind) {
    // What AppOfCall draws stands beside the fold and not in it, so it does not depend on the line
    // being open.
    case 'call':
      return (
        <>
          <Call
            item={item}
            view={view}
            drawInner={() => <Items items={item.inner} view={view} />}
          />
          <AppOfCall block={item.block} view={view} />
        </>
      );
    case 'plan':
      return <Plan entries={item.entries} />;
    case 'words':
      return drawWords(item.block, view);
  }
}

function drawWords(block: WordsBlock, view: SessionView) {
  switch (block.kind) {
    case 'user':
      return <UserWords block={block} view={view} />;
    case 'assistant':
      // What the agent's program says, and not the model.
      return block.meta?.['tarnDiscreteMessage'] === true ? (
        <div class="notice">
          <Markdown text={block.text} />
        </div>
      ) : (
        <Markdown text={block.text} />
      );
    case 'thought':
      return <Thought text={block.text} />;
    case 'shell':
      return <pre class="output">{block.text}</pre>;
    case 'status':
      return (
        <p class="notice bad" role="alert">
          <Icon name="warning" />
          <span>{block.text}</span>
        </p>
      );
    case 'prompt_cancelled':
      return <p class="notice">{t('Stopped')}</p>;
  }
}

/** Models give each thought a heading, and the last one says what they think about now. */
function Thought({ text }: { text: string }) {
  // "**Reading**", some text and then "**Testing**" at the start of a line give "Testing". With
  // the g flag, match returns whole matches without their groups, so the asterisks are taken off
  // afterwards. Bold words within a line don't count, and without a heading the general word is
  // used.
  const heading = text
    .match(/^\*\*(.+?)\*\*/gm)
    ?.at(-1)
    ?.replaceAll('**', '');
  return (
    <Fold
      class="call thought"
      summary={
        <>
          <Icon name="thought" />
          <span class="title">{heading ?? t('Thoughts')}</span>
        </>
      }
    >
      {() => (
        <div class="inside">
          <Markdown text={text} />
        </div>
      )}
    </Fold>
  );
}

function Plan({ entries }: { entries: readonly PlanEntry[] }) {
  // Only completed entries count, so five entries with two completed and one in progress show 2/5.
  const done = entries.filter(({ status }) => status === 'completed').length;
  return (
    <section class="plan" aria-label={t('The plan')}>
      <h3>
        {t('The plan')}{' '}
        <span>
          {done}/{entries.length}
        </span>
      </h3>
      <ul>
        {entries.map(({ content, status }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a plan may name the same thing twice.
          <li key={index} class={status}>
            <span class="box" role="img" aria-label={PLAN_WORDS[status]?.() ?? status} />
            {content}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Read when drawn, so that the words are in the language of that moment. A status that is missing
 * here is read out as it is.
 */
const PLAN_WORDS: Readonly<Record<string, () => string>> = {
  pending: () => t('to do'),
  in_progress: () => t('in progress'),
  completed: () => t('done'),
};
