import { t } from '../i18n/translate.ts';

/** "1d 2h 5m"; whole minutes only. */
export function fmtDurationShort(ms: number): string {
  const total = Math.floor(ms / 60_000);
  const units = [
    [Math.floor(total / 1440), t('d')],
    [Math.floor((total % 1440) / 60), t('h')],
    [total % 60, t('m')],
  ] as const;
  const first = units.findIndex(([amount]) => amount > 0);
  return units
    .slice(first)
    .map(([amount, unit]) => `${amount}${unit}`)
    .join(' ');
}
