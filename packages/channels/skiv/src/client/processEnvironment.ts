/** What `skiv` gets of this program's environment: no key of a model, and no secret of the daemon. */
export function skivProcessEnvironment(
  source: Readonly<Record<string, string | undefined>> = process.env,
): Record<string, string> {
  const passed = Object.entries(source).flatMap(([name, value]) =>
    value !== undefined && isPassed(name.toUpperCase()) ? [[name, value] as const] : [],
  );
  return { ...Object.fromEntries(passed), SKIV_AGENT_PRODUCT: 'tarn-code', NO_COLOR: '1' };
}

function isPassed(name: string): boolean {
  return SAFE_KEYS.has(name) || name.startsWith('SKIV_') || name.startsWith('XDG_');
}

const WINDOWS_KEYS = [
  ...['SYSTEMROOT', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'TEMP', 'TMP', 'PATHEXT', 'COMSPEC'],
];
const SAFE_KEYS: ReadonlySet<string> = new Set([
  ...['PATH', 'HOME', 'USER', 'LOGNAME', 'LANG', 'LC_ALL', 'TZ', 'TMPDIR'],
  ...['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  ...['SSL_CERT_FILE', 'SSL_CERT_DIR', 'NODE_EXTRA_CA_CERTS'],
  // Programs on Android find their files by it.
  'PREFIX',
  ...(process.platform === 'win32' ? WINDOWS_KEYS : []),
]);
