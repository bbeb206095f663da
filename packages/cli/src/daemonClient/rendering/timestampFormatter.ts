export interface TimestampFormat {
  locale?: string;
  timeZone?: string;
  dateStyle?: 'full' | 'long' | 'medium' | 'short';
  timeStyle?: 'full' | 'long' | 'medium' | 'short';
}

/** Making one takes longer than all that it ever writes. */
export function getTimestampFormatter(format: TimestampFormat = {}): Intl.DateTimeFormat {
  const { locale, timeZone, dateStyle = 'short', timeStyle = 'medium' } = format;
  const key = JSON.stringify([locale ?? '', timeZone ?? '', dateStyle, timeStyle]);
  const known = formatters.get(key);
  if (known) return known;
  const formatter = new Intl.DateTimeFormat(locale, {
    dateStyle,
    timeStyle,
    ...(timeZone && { timeZone }),
  });
  formatters.set(key, formatter);
  return formatter;
}

const formatters = new Map<string, Intl.DateTimeFormat>();
