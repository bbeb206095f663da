export const DATA_ELEMENT_ID = 'tarn-transcript';
export const NONCE_PLACE = '%NONCE%';

const STYLE = `
:root{color-scheme:light dark;--text:light-dark(#1f2328,#e6e6e6);--soft:light-dark(#656d76,#9a9a9a);--line:light-dark(#d8dee4,#3a3a3a);--back:light-dark(#fff,#161616);--box:light-dark(#f6f8fa,#202020);--mark:light-dark(#0969da,#79b8ff);--added:light-dark(#dafbe1,#12351f);--removed:light-dark(#ffebe9,#43191b)}
*{box-sizing:border-box}
body{margin:0;background:var(--back);color:var(--text);font:15px/1.55 system-ui,sans-serif}
main{max-width:54rem;margin:auto;padding:1.5rem 1rem 4rem}
header{border-bottom:1px solid var(--line);margin-bottom:1.5rem;color:var(--soft)}
h1{font-size:1.3rem;margin:0 0 .3rem;color:var(--text)}
pre,code{font:13px/1.45 ui-monospace,Menlo,Consolas,monospace}
pre{background:var(--box);border:1px solid var(--line);border-radius:6px;padding:.6rem .8rem;overflow-x:auto;white-space:pre-wrap;overflow-wrap:anywhere}
pre.diagram{white-space:pre}
img{max-width:100%;height:auto;border-radius:6px}
:not(pre)>code{background:var(--box);border-radius:4px;padding:.1em .3em}
section{margin:1rem 0;overflow-wrap:anywhere}
.user{border-left:3px solid var(--mark);padding:.3rem .9rem;background:var(--box);white-space:pre-wrap}
.thinking,.notice,.gap,.image,.place{color:var(--soft)}
.thinking,.notice,.gap{white-space:pre-wrap}
.gap,.warning{border-left:3px solid #bf8700;padding-left:.9rem}
details.tool{border:1px solid var(--line);border-radius:6px;padding:.35rem .8rem;margin:.5rem 0}
summary{cursor:pointer}
.failed>summary::before{content:"✗ ";color:#cf222e}
.completed>summary::before{content:"✓ ";color:#1a7f37}
.diff span{display:block}
.added{background:var(--added)}.removed{background:var(--removed)}
table{border-collapse:collapse}td,th{border:1px solid var(--line);padding:.25rem .6rem}
ul.plan{list-style:none;padding-left:0}
.hljs-keyword,.hljs-built_in{color:light-dark(#cf222e,#ff7b72)}.hljs-string{color:light-dark(#0a3069,#a5d6ff)}.hljs-comment{color:var(--soft)}.hljs-number,.hljs-literal{color:light-dark(#0550ae,#79c0ff)}.hljs-title{color:light-dark(#8250df,#d2a8ff)}
@media print{details.tool>*{display:block}header{break-after:avoid}}
`;

/** Nothing runs in it but its own script, and nothing is loaded. */
export function createPageTemplate(script: string): string {
  const policy = `default-src 'none'; script-src 'nonce-${NONCE_PLACE}'; style-src 'nonce-${NONCE_PLACE}'; img-src data:; base-uri 'none'; form-action 'none'`;
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="referrer" content="no-referrer">
<title>tarn session</title>
<style nonce="${NONCE_PLACE}">${STYLE}</style>
<main id="page"><noscript>This page needs JavaScript to show the session.</noscript></main>
<script type="application/json" id="${DATA_ELEMENT_ID}"></script>
<script nonce="${NONCE_PLACE}">${script.replace(/<\/script/gi, '<\\/script')}</script>
</html>
`;
}
