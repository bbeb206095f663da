import type { ReactNode } from 'react';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../../i18n/translate.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

export interface ExitCode {
  /** Absent: all others. */
  code?: number;
  description: string;
}

/** What a hook of any event says with the code with which it ends. */
export function getExitCodes(): ExitCode[] {
  return [
    { code: 0, description: t('the work goes on') },
    { code: 1, description: t('the work goes on, and a warning is shown') },
    { description: t('it is stopped; what the hook has printed says why') },
  ];
}

export function describeEvent(event: string): string {
  const description = getSettingDefinition(`hooks.${event}`)?.description;
  return description ? t(description) : event;
}

/** When the hooks of an event run, and what follows from them. The title stands in the frame. */
export function HookEventHeader({
  description,
  exitCodes,
}: {
  description: string;
  exitCodes: readonly ExitCode[];
}): ReactNode {
  return (
    <>
      {description && (
        <Text color={theme.text.secondary} wrap="truncate">
          {description}
        </Text>
      )}
      {exitCodes.map(each => (
        <Text key={each.description} color={theme.text.secondary} wrap="truncate">
          {each.code === undefined ? t('Other exit codes') : `${t('Exit code')} ${each.code}`}
          {` - ${each.description}`}
        </Text>
      ))}
    </>
  );
}
