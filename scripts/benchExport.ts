// How long it takes to export 10,000 records of 20 MB, and how long the keyboard waits meanwhile.
import { spawnSync } from 'node:child_process';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { collectSessionData } from '../packages/cli/src/export/collectSessionData.ts';
import { createExportTranscriptDocumentV1 } from '../packages/cli/src/export/document/buildDocument.ts';
import { EXPORT_FORMATS } from '../packages/cli/src/export/exportFormats.ts';

const RECORDS = 10_000;
const LINE =
  'Words about /home/ann/project and https://example.org/a?b=1 with `code`, 95 % done.\n';
/**
 * 22 lines of 84 characters and a code block of 24 make 1,872 characters, which over 10,000
 * records comes to nearly 20 MB.
 */
const text = `${LINE.repeat(22)}\n\`\`\`ts\nconst a = 1;\n\`\`\`\n`;
const records = Array.from({ length: RECORDS }, (_, index): ChatRecord => {
  const type = index % 2 === 0 ? 'user' : 'assistant';
  return {
    uuid: `${index}`,
    parentUuid: null,
    sessionId: 's',
    version: '1',
    cwd: '',
    type,
    timestamp: '2026-01-01T00:00:00Z',
    message: { role: type === 'user' ? 'user' : 'model', parts: [{ text }] },
  };
});

const startedAt = performance.now();
let last = startedAt;
let pause = 0;
/**
 * Due every 5 ms, but it can't run while the export holds the thread. The longest gap between two
 * runs is therefore how long a key would wait: a step that blocks for 80 ms shows as at least 80.
 */
const timer = setInterval(() => {
  pause = Math.max(pause, performance.now() - last);
  last = performance.now();
}, 5);
const session = { sessionId: 's', startTime: '2026-01-01T00:00:00Z', messages: records };
const config = {
  getToolRegistry: () => undefined,
  getPermissionManager: () => undefined,
  getTargetDir: () => '',
};
const document = await createExportTranscriptDocumentV1(await collectSessionData(session, config));
await EXPORT_FORMATS.json.render(document);
const took = performance.now() - startedAt;
// Lets the timer run once more, so that a block at the very end of the export is seen too. The
// duration has already been taken.
await new Promise(resolve => setTimeout(resolve, 20));
clearInterval(timer);

/**
 * An empty run of Node.js is the unit for the ratio, which makes machines of different speed
 * comparable. Index 4 of the 9 sorted times is the median.
 */
const emptyRuns = Array.from({ length: 9 }, () => {
  const start = performance.now();
  spawnSync(process.execPath, ['-e', '0']);
  return performance.now() - start;
});
const empty = emptyRuns.sort((a, b) => a - b)[4] ?? 1;
console.log(
  `export, 20 MB    ${took.toFixed(0).padStart(5)} ms  x ${(took / empty).toFixed(0)}  (goal: 100), keys wait ${pause.toFixed(0)} ms`,
);
