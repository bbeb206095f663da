import { getCurrentLanguage } from '../i18n/translate.ts';

/** A whole number with its digits in groups, as the user's language writes it. */
export function formatInteger(value: number): string {
  return new Intl.NumberFormat(getCurrentLanguage(), { maximumFractionDigits: 0 }).format(value);
}

/** 12.3%; 0.0% of nothing. */
export function formatShare(part: number, whole: number): string {
  return `${(whole > 0 ? (part / whole) * 100 : 0).toFixed(1)}%`;
}
