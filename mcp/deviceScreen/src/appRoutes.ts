import { apiGet, unwrap } from '@tarn-code/mcp-shared/appApi';

/** Each tool is one route of the app's interface. */
const appRoutes = {
  read_screen: '/screen',
  screenshot: '/screenshot',
  list_apps: '/apps',
  tap: '/tap',
  swipe: '/swipe',
  input_text: '/input',
  press_key: '/key',
  open_app: '/open',
} as const;

/** Asks the app for what the tool of this name does. */
export async function callApp(
  tool: keyof typeof appRoutes,
  values: Readonly<Record<string, string | number | undefined>> = {},
): Promise<object | string> {
  const query = Object.entries(values)
    // The app reads a plus sign as it is, so blanks must be written as %20.
    .flatMap(([name, value]) =>
      value === undefined ? [] : [`${name}=${encodeURIComponent(value)}`],
    )
    .join('&');
  const answer = unwrap(await apiGet(appRoutes[tool] + (query && `?${query}`)));
  return typeof answer === 'object' && answer !== null ? answer : String(answer);
}
