import { escapeJsonTagCharacters } from '@tarn-code/core/utils/json/safeJson';
import { readPageScript } from '../export/pageScript.ts';
import type { InsightData } from './insightData.ts';
import { INSIGHT_CSS } from './page/reportStyle.ts';

/**
 * The browser refuses a library that is not byte for byte the one that these digests were taken of.
 * Without a network the page lacks charts and the picture, and shows all figures all the same.
 */
export const LIBRARIES = [
  {
    file: 'chart.js@4.5.0/dist/chart.umd.min.js',
    digest: 'sha384-XcdcwHqIPULERb2yDEM4R0XaQKU3YnDsrTmjACBZyfdVVqjh6xQ4/DCMd7XLcA6Y',
  },
  {
    file: 'html2canvas@1.4.1/dist/html2canvas.min.js',
    digest: 'sha384-ZZ1pncU3bQe8y31yfZdMFdSpttDoPmOZg2wguVK9almUodir1PghgT0eY7Mrty8H',
  },
];

/** One page with its data inside. */
export function renderInsightHTML(data: InsightData): string {
  const json = escapeJsonTagCharacters(JSON.stringify(data))
    .replaceAll('\u2028', '\\u2028')
    .replaceAll('\u2029', '\\u2029');
  const libraries = LIBRARIES.map(
    ({ file, digest }) =>
      `<script defer src="https://cdn.jsdelivr.net/npm/${file}" integrity="${digest}" crossorigin="anonymous" referrerpolicy="no-referrer"></script>`,
  );
  const script = readPageScript('insightPage').replace(/<\/script/gi, '<\\/script');
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<title>Tarn Code Insights</title>
<style>${INSIGHT_CSS}</style>
</head>
<body>
<div id="container"><div class="column"><main id="report"></main></div></div>
${libraries.join('\n')}
<script>window.INSIGHT_DATA = ${json};</script>
<script>${script}</script>
</body>
</html>
`;
}
