/**
 * Styles the whole page from colours held as variables on the root, which a dark scheme replaces;
 * addTrend reads --mark from here for its chart. The --share that setShare writes becomes the
 * width of a bar, the height of an hour's column or the opacity of an active day; other days
 * ignore it. A bar's fill is positioned absolutely, so its name and number are positioned too, or
 * the fill would cover them. The chart fills .trend, whose fixed height it needs because it keeps
 * no aspect ratio. The rules for narrow screens come last, to win over equally specific ones.
 */
export const INSIGHT_CSS = `
:root{color-scheme:light dark;--text:#1f2328;--soft:#656d76;--line:#d8dee4;--back:#f6f8fa;--box:#fff;--mark:#1f7a5c;--pale:#d9efe6}
@media (prefers-color-scheme:dark){:root{--text:#e6e6e6;--soft:#9a9a9a;--line:#343434;--back:#161616;--box:#202020;--mark:#4fbf98;--pale:#234b3d}}
*{box-sizing:border-box}
body{margin:0;background:var(--back);color:var(--text);font:15px/1.55 system-ui,sans-serif}
#container{min-height:100vh}
.column{max-width:68rem;margin:auto}
#report{padding:2rem 1rem}
h1{font-size:1.8rem;line-height:1.2;margin:0}
h2{font-size:1rem;margin:0 0 .6rem}
.soft{color:var(--soft)}
h1+.soft{margin:.3rem 0 1.5rem}
.card{background:var(--box);border:1px solid var(--line);border-radius:8px;padding:1rem;min-width:0}
.figures{display:grid;grid-template-columns:repeat(4,1fr);gap:1rem;margin-bottom:1rem}
.figures b{display:block;font-size:1.7rem;line-height:1.3}
.activity{display:grid;grid-template-columns:2fr 1fr;gap:1rem}
.findings{display:grid;grid-template-columns:repeat(2,1fr);gap:1rem;margin:1rem 0}
.text{margin:0;white-space:pre-wrap;overflow-wrap:anywhere}
.cards{columns:3;column-gap:1rem;margin-top:1rem}
.cards .card{break-inside:avoid;margin-bottom:1rem}
.bar{display:flex;gap:.75rem;justify-content:space-between;margin:.25rem 0;padding:.15rem .4rem;position:relative}
.bar i{position:absolute;inset:0 auto 0 0;width:calc(var(--share)*100%);border-radius:4px;background:var(--pale)}
.bar span,.bar b{position:relative}
.bar b{font-weight:600}
.name{overflow:hidden;text-overflow:ellipsis;white-space:nowrap}
summary{cursor:pointer;color:var(--soft);padding:.15rem .4rem}
.calendar{display:flex;gap:3px}
.calendar div{flex:1 1 0;min-width:0;max-width:1.2rem}
.calendar .weekdays{flex:none;width:1.9rem;max-width:none;display:grid;grid-template-rows:1.2rem repeat(7,1fr)}
.calendar .weekdays span{height:auto;line-height:1;align-self:center}
.calendar span{display:block;height:1.2rem;font-size:.75rem;white-space:nowrap}
.calendar i{display:block;aspect-ratio:1;margin-bottom:3px;border-radius:2px;background:var(--line);opacity:.6}
.calendar .active{background:var(--mark);opacity:var(--share)}
.calendar .future{visibility:hidden}
.activity+div .card{margin-top:1rem}
.trend{height:11rem}
.columns{display:flex;gap:2px;align-items:end;height:7.5rem;border-bottom:1px solid var(--line)}
.columns i{flex:1;height:calc(var(--share)*100%);background:var(--mark);border-radius:2px 2px 0 0}
.hours{display:grid;grid-template-columns:repeat(4,1fr);font-size:.8rem}
footer{text-align:center;padding:0 1rem 3rem}
button{font:inherit;padding:.4rem 1rem;border:1px solid var(--line);border-radius:6px;background:var(--box);color:inherit;cursor:pointer}
@media (max-width:60rem){.cards{columns:2}.activity{grid-template-columns:1fr}}
@media (max-width:40rem){.figures{grid-template-columns:repeat(2,1fr)}.findings{grid-template-columns:1fr}.cards{columns:1}.calendar{gap:1px}.calendar .weekdays{display:none}.calendar i{margin-bottom:1px}}
`;
