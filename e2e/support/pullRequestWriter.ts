/** Writes pull requests into the file of a session, as an agent and a daemon do at the same time. */
import { upsertSessionPr } from '@tarn-code/core/git/platforms/sessionPullRequests';

const [file = '', first = '', count = ''] = process.argv.slice(2);
const numbers = Array.from({ length: Number(count) }, (_, index) => Number(first) + index);
await Promise.all(
  numbers.map(number =>
    upsertSessionPr(file, { number, url: `https://github.com/team/app/pull/${number}` }),
  ),
);
