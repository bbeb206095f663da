import { startWorker } from '../../runtime/workerFiles.ts';
import { convertHtmlToPlainText } from './htmlToPlainText.ts';

/** Pages that take longer are given as plain text. */
const TIME_LIMIT_MS = 10_000;
/** So are larger ones: the converter needs some hundred times their size. */
const MAX_HTML_CHARS = 2_000_000;
const MEMORY_LIMIT_MB = 512;

/** On a thread of its own: a large page takes seconds, in which no key would be heard. */
export async function convertHtmlToMarkdown(html: string, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  if (html.length > MAX_HTML_CHARS) return convertHtmlToPlainText(html);
  const worker = await startWorker('htmlWorker', {
    workerData: html,
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
  });
  const limit = AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)]);
  try {
    return await new Promise<string>((resolve, reject) => {
      worker.once('message', resolve);
      worker.once('error', reject);
      limit.addEventListener('abort', () => reject(limit.reason), { once: true });
    });
  } catch {
    signal.throwIfAborted();
    return convertHtmlToPlainText(html);
  } finally {
    await worker.terminate();
  }
}
