/** The colours of all pages that show a conversation, as style sheets have them. */
export const LIGHT = `color-scheme:light;--text:#1f2328;--soft:#636c76;--line:#d8dee4;--back:#fff;--box:#f6f8fa;
--mark:#0969da;--good:#1a7f37;--bad:#cf222e;--added:#dafbe1;--removed:#ffebe9;
--keyword:#cf222e;--string:#0a3069;--number:#0550ae;--name:#8250df`;
/**
 * Sets the same variables as the light set, so a page can swap one for the other; a new variable
 * has to go into both.
 */
export const DARK = `color-scheme:dark;--text:#e6e6e6;--soft:#9a9fa5;--line:#35383c;--back:#151618;--box:#1f2124;
--mark:#79b8ff;--good:#56d364;--bad:#ff7b72;--added:#12351f;--removed:#43191b;
--keyword:#ff7b72;--string:#a5d6ff;--number:#79c0ff;--name:#d2a8ff`;

/**
 * Names variables and no fixed colours, so one set of rules serves light and dark.
 */
export const CODE_STYLE = `.hljs-keyword,.hljs-built_in{color:var(--keyword)}.hljs-string{color:var(--string)}.hljs-comment{color:var(--soft)}
.hljs-number,.hljs-literal,.hljs-attr{color:var(--number)}.hljs-title{color:var(--name)}`;
