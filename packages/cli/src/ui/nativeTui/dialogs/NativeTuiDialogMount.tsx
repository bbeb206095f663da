/*
 * Puts a dimmed line of introduction above the dialogs that have one, and hands the rest to
 * `DialogHost`. The text is looked up by the name of the dialog in the request. Without a text, or
 * in a low area, the host gets its props unchanged.
 */
import type { ComponentProps, ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { DialogName, DialogRequest } from '../../../slashCommands/model/dialogRequests.ts';
import { DialogHost } from '../../dialogs/DialogHost.tsx';
import { Text } from '../../renderer/elements.ts';

/** The same dialogs. Some are introduced by a line that says what they are for, where there is room. */
export function NativeTuiDialogMount(props: ComponentProps<typeof DialogHost>): ReactNode {
  const introduction = INTRODUCTIONS[props.request.dialog]?.(props.request);
  if (!introduction || props.height < MIN_ROWS) return <DialogHost {...props} />;
  return (
    <>
      <Text dimColor wrap="truncate">{` ${introduction}`}</Text>
      <DialogHost {...props} height={props.height - 1} />
    </>
  );
}

/**
 * At 16 rows the introduction takes one and the dialog gets 15; at 15 the dialog keeps them all.
 */
const MIN_ROWS = 16;

const INTRODUCTIONS: Partial<Record<DialogName, (request: DialogRequest) => string | undefined>> = {
  rewind: () => t('Checkpoints let you rewind the conversation to an earlier turn.'),
  hooks: () => t('Lifecycle hooks run around tool/session events.'),
  statusline: () => t('Preset items:'),
  trust: () => t('Untrusted folders block privileged approval modes.'),
  agents: request =>
    request.dialog === 'agents' && request.parameters.isNew
      ? t('Define a new subagent (name, tools, prompt).')
      : undefined,
};
