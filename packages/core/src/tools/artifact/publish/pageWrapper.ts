/** Makes a page of its own out of a fragment: it loads nothing, and sends nothing anywhere. */
import { escapeXml } from '../../../utils/text/escapeXml.ts';

export const ARTIFACT_PAGE_TITLE_MAX = 120;

/** `frame-ancestors` and `sandbox` only work as headers. A server of these pages has to send them. */
const POLICY =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:; font-src data:; media-src data:; connect-src 'none'; form-action 'none'; base-uri 'none'; frame-ancestors 'none'; sandbox allow-scripts;";

/**
 * No policy stops WebRTC, which reaches any server. So a page loses it, and each frame that the page makes,
 * where it would be there again. The script finds no frame in a shadow tree, so there are none.
 */
const OFFLINE_SCRIPT = `{
  const drop = (owner, pattern) => {
    for (const name of Object.getOwnPropertyNames(owner)) if (pattern.test(name)) delete owner[name];
  };
  drop(window, /^(?:webkit|moz)?RTC|^WebTransport/);
  drop(Document, /^parseHTML/);
  drop(Document.prototype, /^write/);
  for (const { prototype } of [Element, ShadowRoot]) drop(prototype, /^(?:attachShadow|setHTMLUnsafe)$/);
  const frames = document.getElementsByTagNameNS('*', 'iframe');
  const { apply } = Reflect;
  const { remove } = Element.prototype;
  const observer = new MutationObserver(() => {
    for (let frame; (frame = frames[0]); ) apply(remove, frame, []);
  });
  observer.observe(document, { childList: true, subtree: true });
}`;

const CSS_RESET = `*, *::before, *::after { box-sizing: border-box; }
body { margin: 0; line-height: 1.5; font-family: system-ui, sans-serif; }
img, svg, video, canvas { display: block; max-width: 100%; }
button, input, select, textarea { font: inherit; }
h1, h2, h3, h4, p { overflow-wrap: break-word; }`;

export function wrapArtifactHtml(body: string, title: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>${escapeForTitle(sanitizeArtifactTitle(title))}</title>
<style>
${CSS_RESET}
</style>
</head>
<body>
${body}
</body>
</html>
`;
}

/**
 * The same for a page that is opened as a file, where no header can keep it from leading its reader away, with what it
 * knows in the address. In a frame it can't.
 */
export function frameArtifactHtml(body: string, title: string): string {
  const visible = body.replace(/shadowrootmode/gi, 'data-$&');
  const guarded = `<script>${OFFLINE_SCRIPT}</script>\n${visible}`;
  const page = wrapArtifactHtml(guarded, title).replaceAll('&', '&amp;').replaceAll('"', '&quot;');
  const style = 'border: 0; height: 100%; inset: 0; position: fixed; width: 100%';
  return wrapArtifactHtml(
    `<iframe sandbox="allow-scripts" style="${style}" srcdoc="${page}"></iframe>`,
    title,
  );
}

/** One line without characters that are invisible or turn the direction of writing. */
export function sanitizeArtifactTitle(title: string): string {
  return title
    .replace(/[\s\0-\x1f\x7f]+/g, ' ')
    .replace(/[\u200b-\u200f\u2028-\u202e\u2066-\u2069\ufeff]/g, '')
    .trim();
}

export function escapeForTitle(title: string): string {
  return escapeXml(title);
}
