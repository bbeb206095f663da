/** Enough to recognise a key by, and too little to use it. */
export function maskApiKey(key: string): string {
  const trimmed = key.trim();
  if (trimmed.length < 12) return '*'.repeat(trimmed.length);
  return `${trimmed.slice(0, 3)}${'*'.repeat(6)}${trimmed.slice(-4)}`;
}
