/** The companion program exists for macOS. Elsewhere a user may have one of their own. */
export function isLiveVoiceAvailable(): boolean {
  return process.platform === 'darwin' || process.env['TARN_LIVE_HOST'] === '1';
}
