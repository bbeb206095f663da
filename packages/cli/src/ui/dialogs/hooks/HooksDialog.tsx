/*
 * Leads from the events that have hooks to the matchers of one event and on to the hooks of one
 * matcher, where they are switched on and off. The state holds just the names of the event and the
 * matcher; what belongs to them is looked up in the registry at each drawing, and what is found
 * decides which of the three views appears. Hooks that the settings name but the registry refuses
 * are listed below the events with the reason.
 */
import { HookRegistry } from '@tarn-code/core/hooks/hookRegistry';
import { getHookId } from '@tarn-code/core/hooks/hookTypes';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  describeHook,
  groupHooks,
  type HookEventInfo,
} from '../../../slashCommands/workspace/hooksCommand.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import { describeEvent } from './HookEventHeader.tsx';
import { HookMatcherDetailStep } from './HookMatcherDetailStep.tsx';

/** The hooks that run in this session: events, then matchers, then hooks. */
export function HooksDialog(props: DialogProps<'hooks'>): ReactNode {
  const { session, onClose } = props;
  const { config } = session.starting;
  const registry = config.getHookSystem()?.getRegistry();
  const [event, setEvent] = useState<string>();
  const [matcher, setMatcher] = useState<string>();
  // Switching a hook changes the registry, which React does not watch. Raising this number brings
  // about the drawing that reads it again.
  const [, redraw] = useState(0);
  // Passed as a function, so the settings are gone through once when the dialog opens and not at
  // every drawing.
  const [faults] = useState(() => findFaults(config));
  const events = groupHooks(registry?.getAllHooks() ?? []);
  // A name that is no longer found gives undefined, and the dialog falls back to the view before
  // it.
  const chosen = events.find(each => each.event === event);
  const group = chosen?.groups.find(each => each.matcher === matcher);

  if (chosen && group) {
    return (
      <DialogFrame
        {...props}
        title={`${chosen.event} - ${t('Matcher:')} ${group.matcher}`}
        hints={describeKeys({
          move: true,
          others: [{ key: 'Space', does: t('switches on or off') }],
          escape: 'back',
        })}
      >
        {room => (
          <HookMatcherDetailStep
            event={chosen.event}
            group={group}
            width={room.width}
            height={room.rows}
            onSwitch={entry => {
              // The registry finds the hook by an id made from its configuration, not by its place
              // in the list.
              registry?.setHookEnabled(getHookId(entry.config), !entry.enabled);
              redraw(count => count + 1);
            }}
            onBack={() => {
              // Without this the matcher would still be chosen, and the dialog would stay with its
              // hooks.
              setMatcher(undefined);
              // The list of one matcher was not shown.
              if (chosen.groups.length === 1) setEvent(undefined);
            }}
          />
        )}
      </DialogFrame>
    );
  }
  const open = (info: HookEventInfo) => {
    setEvent(info.event);
    // A list with a single matcher offers no choice, so it is skipped: both names are set together
    // and the next drawing shows the hooks. With two or more the matcher stays unset and their
    // list comes first.
    if (info.groups.length === 1) setMatcher(info.groups[0]?.matcher);
  };
  const hints = describeKeys({ move: true, choose: true, search: true, escape: 'close' });
  if (chosen) {
    return (
      <DialogFrame {...props} title={chosen.event} hints={hints}>
        {room => (
          <SearchList
            width={room.width}
            height={room.rows}
            rows={chosen.groups.map(({ matcher: name, configs }) => ({
              key: name,
              value: name,
              label: name,
              description: configs.map(({ config: hook }) => describeHook(hook)).join(', '),
            }))}
            onSelect={setMatcher}
            onEscape={() => setEvent(undefined)}
          />
        )}
      </DialogFrame>
    );
  }
  const rows: Array<SearchRow<HookEventInfo>> = events.map(info => ({
    key: info.event,
    value: info,
    label: info.event,
    description: describeEvent(info.event),
  }));
  // The value merely satisfies the type of the rows, as a refused hook belongs to no event here.
  // The prefix and the index keep the keys apart even when two messages are the same.
  const refused: typeof rows = faults.map((fault, index) => ({
    key: `fault${index}`,
    value: { event: '', groups: [] },
    label: t('Not used'),
    disabledReason: fault,
  }));
  return (
    <DialogFrame {...props} title={getTitle(config)} hints={hints}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={[...rows, ...refused]}
          emptyText={t(
            'There are no hooks. They stand in the settings: /tc-helper how do I write a hook?',
          )}
          onSelect={open}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

type SessionConfig = DialogProps<'hooks'>['session']['starting']['config'];

function getTitle(config: SessionConfig): string {
  // Asked first, since trust makes no difference to the title while all hooks are off.
  if (config.getDisableAllHooks()) return t('Hooks (all switched off)');
  // Compared with true, so an answer of undefined also counts as a folder without trust.
  return config.isTrustedFolder() === true
    ? t('Hooks')
    : t('Hooks (those of this folder need your trust)');
}

/** Read again, since the registry keeps only what it can use. */
function findFaults(config: SessionConfig): string[] {
  const faults: string[] = [];
  // A second registry is filled just for its messages and then dropped; the one of the session
  // keeps its switches. The messages have to come before the call returns, as the list is handed
  // out right after it.
  new HookRegistry(config, text => faults.push(text)).processHooksFromConfig();
  return faults;
}
