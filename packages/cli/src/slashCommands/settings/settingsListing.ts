/** The settings as text, without what must stay secret. */
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { getNestedProperty } from '../../config/settings/nestedSettings.ts';
import type {
  SettingDefinition,
  SettingType,
} from '../../config/settingsSchema/settingDefinition.ts';
import { getFlattenedSchema } from '../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../i18n/translate.ts';
import { padAligned } from '../../text/padAligned.ts';
import { stringWidth, truncateToWidth } from '../../text/textWidth.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { inform } from '../model/answers.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';

export function listAllSettings({ services }: CommandContext): SlashCommandResult {
  const row = (key: string, type: string, value: string, description: string) =>
    [pad(key, 40), pad(type, 10), pad(value, 15), description].join('');
  return inform(
    [
      t('Available settings:'),
      '',
      row(t('Key'), t('Type'), t('Current'), t('Description')),
      '-'.repeat(90),
      ...getSettableKeys().map(({ key, definition }) => {
        const { type, description, label } = definition;
        const value = getNestedProperty(services.settings.merged, key) ?? definition.default;
        return row(key, type, describeSetting(key, definition, value), t(description || label));
      }),
    ].join('\n'),
  );
}

/** What is too long for its column keeps a distance from the next one. */
function pad(text: string, width: number): string {
  const columns = stringWidth(text);
  return columns < width ? padAligned(text, columns, width, 'left') : `${text} `;
}

export interface SettableKey {
  key: string;
  definition: SettingDefinition;
}

/** In the order of the alphabet. */
function getSettableKeys(): SettableKey[] {
  return findSettableKeys().sort((a, b) => (a.key < b.key ? -1 : 1));
}

export function findSettableKeys(): SettableKey[] {
  return Object.entries(getFlattenedSchema())
    .filter(([, { type }]) => SETTABLE_TYPES.has(type))
    .map(([key, definition]) => ({ key, definition }));
}

/** One word after the key can say what they are to be. */
const SETTABLE_TYPES: ReadonlySet<SettingType> = new Set(['boolean', 'number', 'string', 'enum']);

export function findSettable(key: string): SettingDefinition | undefined {
  return findSettableKeys().find(each => each.key === key)?.definition;
}

/** Of a secret nothing is shown but that there is one. */
export function describeSetting(
  key: string,
  { secret }: SettingDefinition,
  value: unknown,
): string {
  if (value === undefined || value === null || value === '') return t('(not set)');
  const isSecret = typeof secret === 'function' ? secret(value) : secret === true;
  if (isSecret || isSensitiveKey(key)) return '****';
  // Records may hold keys under any name.
  const text = typeof value === 'object' ? '{…}' : redactUrlCredentials(String(value));
  return truncateToWidth(makeVisibleLine(text), MAX_VALUE_COLUMNS);
}

const MAX_VALUE_COLUMNS = 30;

export function isSensitiveKey(key: string): boolean {
  const name = key
    .slice(key.lastIndexOf('.') + 1)
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '');
  return SENSITIVE_NAME.test(name);
}

const SENSITIVE_NAME =
  /^(?:authorization|auth|cookie|setcookie|credentials?|passphrase|xauthkey)$|(?:password|token|secret|secretkey|accesskey|apikey|privatekey)$|accesstoken|refreshtoken|bearertoken|personalaccesstoken/;
