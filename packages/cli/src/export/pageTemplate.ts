/*
 * Lays out the page with an empty data element and with a placeholder wherever the nonce belongs,
 * both to be filled before the page is used.
 */
import { PAGE_STYLE } from './renderer/pageStyle.ts';

export const DATA_ELEMENT_ID = 'tarn-transcript';
export const NONCE_PLACE = '%NONCE%';

/** Nothing runs in it but its own script, and nothing is loaded. */
export function createPageTemplate(script: string): string {
  const policy = `default-src 'none'; script-src 'nonce-${NONCE_PLACE}'; style-src 'nonce-${NONCE_PLACE}'; img-src data:; base-uri 'none'; form-action 'none'`;
  // The data element stands before the script, so it is already parsed when the script runs. A
  // closing script tag within the code would end its element early, hence the backslash.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="referrer" content="no-referrer">
<title>tarn session</title>
<style nonce="${NONCE_PLACE}">${PAGE_STYLE}</style>
<main id="page"><noscript>This page needs JavaScript to show the session.</noscript></main>
<script type="application/json" id="${DATA_ELEMENT_ID}"></script>
<script nonce="${NONCE_PLACE}">${script.replace(/<\/script/gi, '<\\/script')}</script>
</html>
`;
}
