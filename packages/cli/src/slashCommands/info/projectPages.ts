/** Pages of this project on the web. */
export const DOCUMENTATION_SITE = 'https://tarn-code.github.io';
export const BUG_REPORT_TEMPLATE =
  'https://github.com/tarn-code/tarn-code/issues/new?template=bug_report.yml&title={title}&info={info}';
