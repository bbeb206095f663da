/*
 * Loads the catalog of output styles for the session's config and offers them through
 * `ScopedChoice`, which gets the setting's key along with the rows. Nothing is drawn until the
 * catalog is there.
 */
import type { OutputStyle } from '@tarn-code/core/engine/outputStyles/outputStyle';
import {
  describeStyleSources,
  loadOutputStyleCatalog,
} from '@tarn-code/core/engine/outputStyles/styleCatalog';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { ScopedChoice } from '../settings/ScopedChoice.tsx';

/** Chooses how the model phrases its answers. */
export function OutputStyleDialog(props: DialogProps<'output-style'>): ReactNode {
  const { config } = props.session.starting;
  const [styles, setStyles] = useState<readonly OutputStyle[]>();
  useEffect(() => {
    // Loading is asynchronous, so the first drawing has no styles yet. It runs again only if
    // `config` changes.
    void loadOutputStyleCatalog(describeStyleSources(config)).then(setStyles);
  }, [config]);
  if (!styles) return null;
  // Both sides are compared in lower case, so a configured `Brief` still marks a style called
  // `brief` as current.
  const inUse = config.getOutputStyleName().toLowerCase();
  return (
    <ScopedChoice
      {...props}
      title={t('Output style')}
      settingKey="general.outputStyle"
      rows={styles.map(({ name, description }) => ({
        key: name,
        value: name,
        label: name,
        description,
        isCurrent: name.toLowerCase() === inUse,
      }))}
    />
  );
}
