/** Some launchers leave the path of the program as the first argument. */
export function normalizeServeFastPathArgv(argv: readonly string[]): string[] {
  const first = argv[0]?.replaceAll('\\', '/') ?? '';
  return ENTRY_SCRIPT.test(first) ? argv.slice(1) : [...argv];
}

const ENTRY_SCRIPT = /\/dist\/(?:tarn-cli\/|cli\/)?cli\.js$/;

export function isServeFastPathArgv(argv: readonly string[]): boolean {
  return normalizeServeFastPathArgv(argv)[0] === 'serve';
}
