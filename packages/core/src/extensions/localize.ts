/*
 * Chooses one language for the texts that an extension shows. On loading, the name, the
 * description and the descriptions of settings are reduced to plain strings for one locale. If the
 * name or the description came in several languages, both are also kept as written under
 * _rawLocalizable. The display name can then be chosen again for another language without reading
 * the manifest.
 */
import type { ExtensionConfig, ExtensionRecord, LocalizableText } from './extensionRecord.ts';
import type { RawManifest } from './manifest.ts';

/** The text for a language, or the nearest there is. */
export function resolveLocalizableString(
  value: LocalizableText | undefined,
  locale: string,
): string | undefined {
  if (value === undefined || typeof value === 'string') return value;
  // For "de-AT" the order is "de-AT", "de", "en", and then whatever text comes first. Only own
  // members count, so a tag such as "constructor" finds nothing inherited.
  const wanted = [locale, locale.replace(/-.*/s, ''), 'en'].map(tag =>
    Object.hasOwn(value, tag) ? value[tag] : undefined,
  );
  // Empty texts are skipped like missing ones. If nothing is left the result is undefined.
  return [...wanted, ...Object.values(value)].find(Boolean);
}

/** Keeps the texts of other languages, so that a name can be shown in another one later. */
export function resolveExtensionConfigLocale(
  { displayName, description, settings, ...manifest }: RawManifest,
  locale: string,
): ExtensionConfig {
  const shownName = resolveLocalizableString(displayName, locale);
  const shownDescription = resolveLocalizableString(description, locale);
  const isLocalized = typeof displayName === 'object' || typeof description === 'object';
  return {
    ...manifest,
    ...(shownName !== undefined && { displayName: shownName }),
    ...(shownDescription !== undefined && { description: shownDescription }),
    ...(isLocalized && {
      _rawLocalizable: {
        ...(displayName !== undefined && { displayName }),
        ...(description !== undefined && { description }),
      },
    }),
    ...(settings && {
      settings: settings.map(({ name, envVar, sensitive = false, description: text }) => ({
        name,
        envVar,
        sensitive,
        description: resolveLocalizableString(text, locale) ?? '',
      })),
    }),
  };
}

export function getExtensionDisplayName(
  { name, config }: Pick<ExtensionRecord, 'name' | 'config'>,
  language: string,
): string {
  // An extension without texts in several languages has no raw name, so the name in the config is
  // used, and the plain name as the last resort.
  const raw = config._rawLocalizable?.displayName;
  return resolveLocalizableString(raw, language) || config.displayName || name;
}
