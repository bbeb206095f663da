import { apiGet, unwrap } from '@tarn-code/mcp-shared/appApi';
import { isRecord } from '@tarn-code/mcp-shared/isRecord';

/** Whether the web view may have refused the address because it belongs to another site. */
export function isCrossOrigin(from: string | undefined, to: string): boolean {
  const [current, wanted] = [from, to].map(address =>
    URL.canParse(address ?? '') ? new URL(address ?? '').origin : undefined,
  );
  return wanted !== undefined && current !== wanted;
}

/** The app builds a new web view at the address. Gives the one where it landed. */
export async function rebuildAt(url: string): Promise<string> {
  const answer = unwrap(await apiGet(`/webview/open?url=${encodeURIComponent(url)}`));
  return isRecord(answer) && answer['url'] ? String(answer['url']) : url;
}
