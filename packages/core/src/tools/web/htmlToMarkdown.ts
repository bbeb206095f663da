import { startWorker } from '../../runtime/workerFiles.ts';
import { convertHtmlToPlainText } from './htmlToPlainText.ts';

/** Pages that take longer are given as plain text. */
const TIME_LIMIT_MS = 10_000;

/** On a thread of its own: a large page takes seconds, in which no key would be heard. */
export async function convertHtmlToMarkdown(html: string, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  const worker = await startWorker('htmlWorker', { workerData: html });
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
