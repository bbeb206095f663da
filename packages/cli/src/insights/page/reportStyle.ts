export const INSIGHT_CSS = `
:root{color-scheme:light dark;--text:light-dark(#1f2328,#e6e6e6);--soft:light-dark(#656d76,#9a9a9a);--line:light-dark(#d8dee4,#3a3a3a);--back:light-dark(#fff,#161616);--box:light-dark(#f6f8fa,#202020);--mark:light-dark(#0969da,#79b8ff)}
*{box-sizing:border-box}
body{margin:0;background:var(--back);color:var(--text);font:15px/1.55 system-ui,sans-serif}
#container{min-height:100vh}
.column{max-width:60rem;margin:auto;padding:1.5rem 1rem 4rem}
h1{font-size:1.5rem}h2{font-size:1.1rem;margin:2rem 0 .5rem}
.soft{color:var(--soft)}
.figures{display:grid;grid-template-columns:repeat(auto-fit,minmax(9rem,1fr));gap:.75rem}
.figures div{background:var(--box);border:1px solid var(--line);border-radius:6px;padding:.6rem .8rem}
.figures b{display:block;font-size:1.4rem}
.tables{display:grid;grid-template-columns:repeat(auto-fit,minmax(17rem,1fr));gap:0 2rem}
.text{white-space:pre-wrap;overflow-wrap:anywhere}
table{width:100%;border-collapse:collapse}
td{border-bottom:1px solid var(--line);padding:.2rem 0;overflow-wrap:anywhere}
td:last-child{text-align:right;padding-left:1rem;white-space:nowrap}
canvas{max-height:14rem}
button{font:inherit;padding:.3rem .8rem}
`;
