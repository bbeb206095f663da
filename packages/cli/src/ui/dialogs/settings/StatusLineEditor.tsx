/*
 * Lets the user tick preset items for the status line, previews the outcome under the list and
 * writes the choice to the settings. The ticks are component state that starts from the merged
 * settings, and toggling changes nothing on disk. Choosing a row runs save, which writes to the
 * scope whose status line is in effect, goes through changeSettings and then closes the dialog. A
 * refusal or a failure stays on screen as the status instead.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { SettingScope } from '../../../config/settings/settings.ts';
import { changeSettings } from '../../../config/watchers/changeSettings.ts';
import { t } from '../../../i18n/translate.ts';
import {
  getStatusLineConfig,
  STATUS_LINE_PRESET_ITEMS,
  showPresetItems,
} from '../../components/footer/statusLinePresets.ts';
import { readFacts } from '../../conversation/footerFacts.ts';
import { useGitBranchName } from '../../hooks/footer/useGitBranchName.ts';
import { getPreviewData } from '../../hooks/footer/useStatusLine.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import { getEffectiveStatusLineScope } from './settingScopes.ts';

const KEY = 'ui.statusLine';

/** Ticks what the line below the prompt shows, and shows it. */
export function StatusLineEditor({
  session,
  width,
  height,
  onClose,
}: DialogProps<'statusline'>): ReactNode {
  const { config, settings } = session.starting;
  const folder = config.getTargetDir();
  const branch = useGitBranchName(folder);
  // The initializer runs once, so facts and streaming state are a snapshot from when the dialog
  // opened. The branch stays undefined here because the hook's value is put in at each draw.
  const [data] = useState(() => ({
    session,
    folder,
    branch: undefined,
    facts: readFacts(config),
    streamingState: session.turns.screen.state.get().streamingState,
  }));
  const current = getStatusLineConfig(settings.merged.ui?.statusLine);
  // Ids stand in the order of ticking. A status line that is a command starts with nothing ticked.
  const [items, setItems] = useState<readonly string[]>(
    current?.type === 'preset' ? current.items : [],
  );
  const scope = getEffectiveStatusLineScope(settings);
  const [status, setStatus] = useState<DialogStatus | undefined>(
    current?.type === 'command'
      ? { text: t('Now a command of yours is shown. Saving takes its place.') }
      : undefined,
  );

  const toggle = (id: string) =>
    setItems(items.includes(id) ? items.filter(item => item !== id) : [...items, id]);
  const save = async () => {
    // Refuses before anything is written when the system file sets the status line.
    if (scope !== SettingScope.User && scope !== SettingScope.Workspace) {
      return setStatus({ text: t('The administrator has fixed the status line.'), isError: true });
    }
    try {
      // Walks the preset list, not the ticks, so the stored order is that of the list: ticking the
      // third item and then the first stores first, third. Ids the list doesn't know drop out.
      const ordered = STATUS_LINE_PRESET_ITEMS.flatMap(({ id }) => (items.includes(id) ? id : []));
      // Carries over the other fields of a preset that is already set; type is split off because
      // it is set anew.
      const { type: _, ...kept } = current?.type === 'preset' ? current : { type: undefined };
      const value = ordered.length > 0 ? { type: 'preset', ...kept, items: ordered } : null;
      await changeSettings(session.starting, session.settingsFrontEnd, {
        scope,
        keys: [KEY],
        save: () => settings.setValues([{ scope, key: KEY, value }]),
      });
      // Reached only once the change has gone through; a throw leaves the dialog open with its
      // ticks.
      onClose();
    } catch (error) {
      setStatus({ text: getErrorMessage(error), isError: true });
    }
  };

  const shown = showPresetItems(items, getPreviewData({ ...data, branch }));
  const hints = describeKeys({
    move: true,
    choose: t('saves'),
    escape: 'close',
    others: [{ key: t('Space'), does: t('ticks') }],
  });
  return (
    <DialogFrame title={t('Status line')} {...{ width, height, status, hints }}>
      {room => (
        <>
          <SearchList
            width={room.width}
            height={Math.max(1, room.rows - 1)}
            rows={STATUS_LINE_PRESET_ITEMS.map(({ id, label }) => ({
              key: id,
              value: id,
              label: `${items.includes(id) ? '[x]' : '[ ]'} ${label}`,
            }))}
            onToggle={toggle}
            onSelect={() => void save()}
            onEscape={onClose}
          />
          {room.rows > 2 && (
            <Box>
              <Text color={theme.text.secondary} wrap="truncate">
                {`→ ${shown.join(' · ') || t('nothing')}`}
              </Text>
            </Box>
          )}
        </>
      )}
    </DialogFrame>
  );
}
