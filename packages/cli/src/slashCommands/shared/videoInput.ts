/**
 * Splits what was typed into a video and a wish of what to look for, and sorts the video into a
 * local file, a YouTube address or another web address. The type is read from the ending of the
 * name, except for YouTube, where the form of the address decides. Nothing is opened or fetched,
 * so a result doesn't mean that the video exists.
 */
export interface VideoInput {
  /** As typed. */
  source: string;
  mimeType: string;
  kind: 'local' | 'youtube' | 'remote';
  /** What to look for. */
  focus?: string;
}

/** Nothing for what is no video that can be given to a model. */
export function parseLearnVideoInput(rawInput: string): VideoInput | undefined {
  // The first word is the source, and the rest may span several lines. Blank input doesn't match,
  // and the defaults then leave the source empty.
  const [, source = '', rest = ''] = /^(\S+)\s*([\s\S]*)$/.exec(rawInput.trim()) ?? [];
  if (!source) return undefined;
  const focus = rest.trim();
  // A name without a known ending ends here as no video. An empty focus adds no field at all.
  const describe = (kind: VideoInput['kind'], mimeType: string | undefined) =>
    mimeType ? { source, mimeType, kind, ...(focus && { focus }) } : undefined;
  if (!/^https?:\/\//i.test(source)) {
    return /^file:/i.test(source) ? undefined : describe('local', findVideoType(source));
  }
  // The constructor throws on a malformed address, so this is asked first.
  if (!URL.canParse(source)) return undefined;
  const url = new URL(source);
  // Only the path is searched for an ending, so "a.webm?x=1" still counts as webm.
  return isYouTubeVideoUrl(url)
    ? describe('youtube', 'video/mp4')
    : describe('remote', findVideoType(url.pathname));
}

export function isYouTubeVideoUrl({ hostname, pathname, searchParams }: URL): boolean {
  const host = hostname.toLowerCase();
  if (host === 'youtu.be') return /[^/]/.test(pathname);
  // The dot matters: "m.youtube.com" belongs to the site, "notyoutube.com" does not.
  if (!SITES.some(site => host === site || host.endsWith(`.${site}`))) return false;
  // A watch page without a video, such as "/watch?list=1", is refused here and then fails as a
  // remote file too, as its path has no video ending.
  if (pathname === '/watch') return Boolean(searchParams.get('v'));
  return /^\/(?:embed|shorts|live)\/[^/]/.test(pathname);
}

const SITES = ['youtube.com', 'youtube-nocookie.com'];

function findVideoType(name: string): string | undefined {
  const lower = name.toLowerCase();
  // The name is in lower case by now and so are the endings of the table, which lets "clip.MP4"
  // match.
  return VIDEO_TYPES.find(([ending]) => lower.endsWith(ending))?.[1];
}

const VIDEO_TYPES: ReadonlyArray<readonly [ending: string, mimeType: string]> = [
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.mpeg', 'video/mpeg'],
  ['.mpg', 'video/mpeg'],
  ['.webm', 'video/webm'],
  ['.avi', 'video/x-msvideo'],
  ['.wmv', 'video/x-ms-wmv'],
  ['.flv', 'video/x-flv'],
  ['.3gp', 'video/3gpp'],
];
