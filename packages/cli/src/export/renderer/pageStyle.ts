import { CODE_STYLE, DARK, LIGHT } from '../../richText/colours.ts';

const ICONS = {
  thinking: 'M4 12.5a5.5 5 0 1 1 2.6 1.3L3.5 15z',
  tool: 'M3 4l4 4-4 4M9 12h4.5',
  agent: 'M8 2.5v2.5M3.5 5h9v7.5h-9zM6.3 8v1.5M9.7 8v1.5',
  file: 'M4 2h5l3.5 3.5V14H4zM8.8 2v4h3.7',
} as const;

function toIcon(path: string): string {
  const image = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" fill="none" stroke="#000" stroke-width="1.4" stroke-linecap="round" stroke-linejoin="round"><path d="${path}"/></svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(image)}")`;
}

const icons = Object.entries(ICONS)
  .map(([name, path]) => `.${name}{--icon:${toIcon(path)}}`)
  .join('\n');

export const PAGE_STYLE = `
:root{${LIGHT}}
@media (prefers-color-scheme:dark){:root{${DARK}}}
*{box-sizing:border-box}
html{scroll-padding-top:1rem;-webkit-text-size-adjust:100%}
body{margin:0;background:var(--back);color:var(--text);font:16px/1.6 system-ui,sans-serif;overflow-wrap:anywhere}
main{max-width:50rem;margin:auto;padding:2rem 1.25rem 4rem}
header{margin-bottom:2rem}
h1{font-size:1.6rem;line-height:1.3;margin:0}
h2{font-size:1.3rem}h3{font-size:1.1rem}h4,h5,h6{font-size:1rem}
h2,h3,h4,h5,h6{line-height:1.3;margin:1.5em 0 .5em}
header p{color:var(--soft);font-size:.875rem;margin:.3rem 0 0}
header span+span::before{content:" · "}
footer{border-top:1px solid var(--line);color:var(--soft);font-size:.875rem;margin-top:3rem;padding-top:1rem}
a{color:var(--mark)}
p{margin:.7em 0}
ul,ol{padding-left:1.6rem;margin:.7em 0}
li>p,li>ul,li>ol{margin:.3em 0}
li.task{list-style:none;margin-left:-1.3rem}
blockquote{border-left:3px solid var(--line);color:var(--soft);margin:1em 0;padding-left:1rem}
hr{border:0;border-top:1px solid var(--line);margin:1.5em 0}
pre,code{font:.8125rem/1.5 ui-monospace,SFMono-Regular,Menlo,Consolas,monospace}
pre{background:var(--box);border-radius:6px;margin:.7em 0;max-height:32rem;overflow:auto;padding:.7rem .9rem;white-space:pre-wrap}
:not(pre)>code{background:var(--box);border-radius:4px;padding:.15em .35em}
pre.diagram{line-height:1.2;max-height:none;overflow-wrap:normal;white-space:pre}
.cell{display:inline-block;overflow:hidden;text-align:center;width:1ch;height:1.2em;vertical-align:bottom}
.table{overflow-x:auto}
table{border-collapse:collapse;overflow-wrap:normal}
td,th{border:1px solid var(--line);padding:.3rem .7rem;text-align:left}
.right{text-align:right}.center{text-align:center}
img{border-radius:6px;display:block;height:auto;margin:.7em 0;max-width:100%}

nav{border:1px solid var(--line);border-radius:8px;font-size:.875rem;margin-bottom:2rem;max-height:14rem;overflow:auto;padding:.3rem .9rem}
nav ol{padding-left:1.8rem}
nav a{color:inherit;display:block;overflow:hidden;text-decoration:none;text-overflow:ellipsis;white-space:nowrap}
nav a:hover{text-decoration:underline}

section.user{background:var(--box);border-left:3px solid var(--mark);border-radius:0 8px 8px 0;margin:2.5rem 0 1.25rem;padding:.7rem 1rem}
section.user .text{max-height:24rem;overflow:auto}
.text{white-space:pre-wrap}
header+section.user,nav+section.user{margin-top:0}
:target{outline:2px solid var(--mark)}
section.assistant>div>:first-child,.row .assistant>:first-child{margin-top:0}
main>section.assistant>div>:last-child{margin-bottom:0}
main>section.assistant{margin:.7em 0}
main>section{content-visibility:auto;contain-intrinsic-size:auto 20rem}
.notice,.gap{color:var(--soft);font-size:.875rem;margin:1rem 0;white-space:pre-wrap}
.gap{border-left:3px solid #bf8700;padding-left:.9rem}
.plan ul{list-style:none;margin:.6rem 0;padding:0}
.completed{color:var(--soft)}

summary{cursor:pointer;list-style:none}
summary::-webkit-details-marker{display:none}
.work{margin:1rem 0}
.work>summary{color:var(--soft);font-size:.875rem}
.work>summary::before{content:"›";display:inline-block;font-size:1.2em;line-height:1;margin-right:.5rem}
.work[open]>summary::before{transform:rotate(90deg)}
.work>:not(summary){border-left:1px solid var(--line);margin:0 0 0 .25rem;padding:.4rem 0 .4rem 1rem}
.work .plan,.work .assistant{font-size:.9375rem}
.steps{font-size:.875rem;margin:.5rem 0}
.row>summary,div.row{display:flex;gap:.6rem;padding:.2rem 0}
.row>summary::before,div.row::before{background:currentColor;content:"";flex:none;height:1rem;width:1rem;margin-top:.2rem;opacity:.6;-webkit-mask:var(--icon) center/contain no-repeat;mask:var(--icon) center/contain no-repeat}
.row>summary:hover{color:var(--mark)}
.title{flex:0 1 auto;min-width:0;overflow:hidden;text-overflow:ellipsis;white-space:nowrap}
.title b{font-weight:600}
.row[open]>summary .title,div.thinking .title{white-space:normal}
.mark{color:var(--soft);flex:none}
.failed .mark{color:var(--bad)}
.row>:not(summary):not(span){margin-left:1.6rem}
.row.thinking .title{color:var(--soft);font-style:italic}
.row.thinking .text{color:var(--soft)}
.row.completed{color:inherit}
.outputs{border-top:1px solid var(--line);margin-top:1.25rem;padding-top:.5rem}
ins{color:var(--good);text-decoration:none}del{color:var(--bad)}.mark del{text-decoration:none}

.diff span,.diff b{display:block}
.diff b{margin-bottom:.3rem}
.added{background:var(--added)}.removed{background:var(--removed)}.place{color:var(--soft)}
${CODE_STYLE}
${icons}

@media (max-width:40rem){main{padding:1.25rem 1rem 3rem}pre.diagram{font-size:.625rem}}
@media print{
:root{${LIGHT}}
body{font-size:11pt}
main{max-width:none;padding:0}
nav{display:none}
pre,section.user .text{max-height:none;overflow:visible}
.added,.removed,section.user{print-color-adjust:exact;-webkit-print-color-adjust:exact}
h2,h3,summary{break-after:avoid}
}
`;
