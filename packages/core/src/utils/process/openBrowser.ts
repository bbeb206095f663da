import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { basename, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { scrubChildEnvironment } from '../../runtime/envKeys.ts';
import { splitQuotedWords } from '../text/quotedWords.ts';

export interface BrowserCommand {
  command: string;
  args: string[];
}

export interface UrlCheckOptions {
  allowFile?: boolean;
  /** The very files that a `file:` address may name. */
  allowedFilePaths?: readonly string[];
}

type Environment = Readonly<Record<string, string | undefined>>;

/** Opens a web page in the user's browser, or fails. */
export async function openBrowserSecurely(
  url: string,
  options: UrlCheckOptions = {},
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  validateUrl(url, options);
  const { command, args } =
    buildBrowserCommand(env['BROWSER'], url) ?? defaultOpener(url, platform);
  await launchDetached(command, args, env);
}

/** Whether a user is likely to see the page. */
export function shouldAttemptBrowserLaunch(
  { ignoreBrowserBlocklist = false }: { ignoreBrowserBlocklist?: boolean } = {},
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const browser = env['BROWSER']?.trim().split(/\s+/)[0];
  if (!ignoreBrowserBlocklist && platform !== 'win32' && browser) {
    if (isBrowserCommandBlocked(browser)) return false;
  }
  if (env['CI'] || env['DEBIAN_FRONTEND'] === 'noninteractive') return false;
  // With a display, as over forwarded X, a remote login may open a browser too.
  if (platform === 'linux') return DISPLAY_VARIABLES.some(name => env[name]);
  return !env['SSH_CONNECTION'];
}

const DISPLAY_VARIABLES = ['DISPLAY', 'WAYLAND_DISPLAY', 'MIR_SOCKET'];

/** Throws for an address that might start a program or show a file. */
export function validateUrl(url: string, options: UrlCheckOptions = {}): void {
  if (!URL.canParse(url)) throw new Error(`Invalid URL: ${url}`);
  const parsed = new URL(url);
  const allowed = ['http:', 'https:', ...(options.allowFile ? ['file:'] : [])];
  if (!allowed.includes(parsed.protocol)) {
    throw new Error(`Unsafe protocol: ${parsed.protocol}. Only ${allowed.join(', ')} are allowed.`);
  }
  if (parsed.protocol === 'file:') assertAllowedFile(parsed, options.allowedFilePaths);
  // The parser drops some of these characters, the opener's command line would not.
  if (/[\x00-\x1f]/.test(url)) throw new Error('URL contains invalid characters');
}

function assertAllowedFile(url: URL, allowedFilePaths: readonly string[] = []): void {
  if (allowedFilePaths.length === 0) {
    throw new Error('allowedFilePaths is required when allowFile is true');
  }
  const path = resolve(fileURLToPath(url));
  if (!allowedFilePaths.some(allowed => resolve(allowed) === path)) {
    throw new Error('File URL is not in the allowed file set');
  }
}

/** The user's own browser with the address in place, or nothing for the platform's opener. */
export function buildBrowserCommand(
  browser: string | undefined,
  url: string,
): BrowserCommand | undefined {
  if (!browser) return undefined;
  const parsed = parseBrowserCommand(browser);
  if (!parsed) {
    console.warn('Invalid BROWSER environment variable, falling back to platform default.');
    return undefined;
  }
  if (isBrowserCommandBlocked(parsed.command)) return undefined;
  const hasPlaceholder = parsed.args.some(arg => arg.includes('%s'));
  const args = hasPlaceholder
    ? parsed.args.map(arg => arg.replaceAll('%s', () => url))
    : [...parsed.args, url];
  return { command: parsed.command, args };
}

/** Splits at blanks outside quotes. There are no escapes; an open quote makes the text invalid. */
export function parseBrowserCommand(text: string): BrowserCommand | undefined {
  const [command, ...args] = splitQuotedWords(text) ?? [];
  return command === undefined ? undefined : { command, args };
}

/** Browsers that would take over the terminal in which the agent runs. */
function isBrowserCommandBlocked(command: string): boolean {
  return TEXT_BROWSERS.has(basename(command));
}

const TEXT_BROWSERS: ReadonlySet<string> = new Set([
  'www-browser',
  'lynx',
  'links',
  'links2',
  'elinks',
  'w3m',
]);

function defaultOpener(url: string, platform: NodeJS.Platform): BrowserCommand {
  switch (platform) {
    case 'darwin':
      return { command: 'open', args: [url] };
    case 'android':
      return { command: 'termux-open-url', args: [url] };
    case 'win32':
      // Never through a shell, which would read an ampersand in the address as the next command.
      return { command: 'rundll32', args: ['url.dll,FileProtocolHandler', url] };
    default:
      return { command: 'xdg-open', args: [url] };
  }
}

/**
 * Done as soon as the program has started. It outlives this process, also when somebody ends this one
 * with all that it has started: a shell in between, which leaves at once, makes it nobody's child.
 */
export async function launchDetached(
  command: string,
  args: readonly string[],
  env: Environment = process.env,
): Promise<void> {
  const options = {
    detached: true,
    stdio: 'ignore',
    env: scrubChildEnvironment(env, { SHELL: undefined }),
  } as const;
  if (process.platform === 'win32') {
    const child = spawn(command, args, options);
    await once(child, 'spawn');
    child.unref();
    return;
  }
  const shell = spawn('sh', ['-c', LAUNCH_SCRIPT, command, ...args], options);
  const [status] = await once(shell, 'exit');
  if (status !== 0) throw new Error(`${command} can't be started (ENOENT)`);
}

const LAUNCH_SCRIPT = 'command -v "$0" >/dev/null || exit 127; "$0" "$@" &';
