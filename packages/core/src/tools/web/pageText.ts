/** Makes text for a model out of what a server sent, and keeps it for a while. */

import { randomBytes } from 'node:crypto';
import {
  formatByteSize,
  isBinaryContentType,
  persistBinaryContent,
} from '../../files/content/downloadedContent.ts';
import {
  decodeBufferWithEncodingInfoAsync,
  loadCharsetEncoder,
} from '../../files/content/encodingDetection.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { convertHtmlToMarkdown } from './htmlToMarkdown.ts';
import type { FetchedEntry, FetchedPage } from './pageRequest.ts';

const MAX_TEXT_LENGTH = 100_000;

export type PageFormat = 'markdown' | 'html' | 'text' | 'auto';

export interface PageText {
  entry: FetchedEntry;
  text: string;
  /** The page was no text and lies in this file. */
  isSaved: boolean;
}

export async function readPageText(
  page: FetchedPage,
  format: PageFormat,
  downloadFolder: string,
  signal: AbortSignal,
): Promise<PageText> {
  // The bytes are split off here, so the result carries the facts about the page but not its body.
  const { body, ...entry } = page;
  // A declared type decides alone. Only when there is none does a zero byte mark the body as a
  // file.
  if (isBinaryContentType(page.contentType) || (page.contentType === '' && body.includes(0))) {
    return { entry, isSaved: true, text: await savePage(page, downloadFolder) };
  }
  const source = await decodePage(page);
  // Matches `text/html` as well as `application/xhtml+xml`. A page sent under another type still
  // counts if it begins like an HTML document.
  const isHtml =
    /\bx?html\b/i.test(page.contentType) || /^\s*<(!doctype html|html)\b/i.test(source);
  // `text` and `auto` are converted just like `markdown`; only `html` keeps the source.
  const text = isHtml && format !== 'html' ? await convertHtmlToMarkdown(source, signal) : source;
  return { entry, isSaved: false, text: cutPage(text) };
}

/** The hint is chosen by the name under which a file was saved. */
export function readHintForPath(persistedPath: string): string {
  if (persistedPath.endsWith('.pdf')) {
    return ' Use read_file to examine it (reads PDFs natively; pass pages for large files).';
  }
  return /\.(png|jpe?g|gif|webp)$/.test(persistedPath) ? ' Use read_file to view it.' : '';
}

async function savePage(page: FetchedPage, folder: string): Promise<string> {
  // An empty type splits into an empty piece, not undefined, which is why the fallback uses `||`.
  const type = page.contentType.split(';', 1)[0]?.trim().toLowerCase() || 'unknown type';
  const name = page.fileName ?? new URL(page.finalUrl).pathname;
  // The ending of the name is used only for types that the table lacks. It may have at most ten
  // letters or digits, as the server chooses it and it becomes part of a file name.
  const named = /\.([a-z0-9]{1,10})$/i.exec(name)?.[1]?.toLowerCase();
  const id = `page-${randomBytes(6).toString('hex')}`;
  const saved = await persistBinaryContent(
    page.body,
    EXTENSIONS[type] ?? named ?? 'bin',
    folder,
    id,
  );
  if ('error' in saved) throw new Error(`The file (${type}) could not be saved: ${saved.error}`);
  const { filepath, size } = saved;
  return `The address leads to a file (${type}, ${formatByteSize(size)}), which was saved to ${filepath}.${readHintForPath(filepath)}`;
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  'application/pdf': 'pdf',
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'application/zip': 'zip',
  'application/gzip': 'gz',
};

/** The server's word goes first, then that of the page. */
async function decodePage({ body, contentType }: FetchedPage): Promise<string> {
  // Latin-1 turns each byte into one character and can't fail, so ASCII markup is readable before
  // the real encoding is known.
  const head = body.subarray(0, 2_048).toString('latin1');
  // With `text/html; charset=shift_jis` the page itself isn't asked. Otherwise its first 2,048
  // bytes are searched, provided that they hold a meta tag.
  const charset =
    CHARSET.exec(contentType)?.[1] ?? CHARSET.exec(/<meta\b[^<>]*>/gi.test(head) ? head : '')?.[1];
  // UTF-8 and names that the encoder doesn't know go on to the detection below.
  if (charset && !/^utf-?8$/i.test(charset)) {
    const encoder = await loadCharsetEncoder();
    if (encoder.encodingExists(charset)) return encoder.decode(body, charset);
  }
  return (await decodeBufferWithEncodingInfoAsync(body)).content;
}

const CHARSET = /charset\s*=\s*["']?([\w.:-]+)/i;

function cutPage(text: string): string {
  if (text.length <= MAX_TEXT_LENGTH) return text;
  const note = `[The page goes on. These are its first ${MAX_TEXT_LENGTH.toLocaleString('en-US')} of ${text.length.toLocaleString('en-US')} characters.]`;
  // The note is added after the cut, so the result is a little longer than the limit.
  return `${cutText(text, MAX_TEXT_LENGTH)}\n\n${note}`;
}

/** Pages that were read a short while ago. The oldest give way. */
export class PageCache {
  /**
   * A Map is walked in order of insertion, so its first key is the oldest. `set` deletes a key
   * before inserting it to keep that true for a page that is read again.
   */
  private readonly pages = new Map<string, { page: PageText; readAt: number }>();
  /**
   * The text lengths of all entries together. It stays right only while each change of the map
   * goes through `set` and `delete`.
   */
  private size = 0;

  get(key: string): PageText | undefined {
    const known = this.pages.get(key);
    // A hit doesn't renew the entry: its age counts from when it was stored.
    if (known && Date.now() - known.readAt < LIFETIME_MS) return known.page;
    this.delete(key);
    return undefined;
  }

  set(key: string, page: PageText): void {
    this.delete(key);
    this.pages.set(key, { page, readAt: Date.now() });
    this.size += page.text.length;
    // The limits are checked before each removal: with 51 small pages the oldest goes, and the
    // second round returns.
    for (const [oldest] of this.pages) {
      if (this.pages.size <= MAX_PAGES && this.size <= MAX_CACHE_SIZE) return;
      this.delete(oldest);
    }
  }

  private delete(key: string): void {
    this.size -= this.pages.get(key)?.page.text.length ?? 0;
    this.pages.delete(key);
  }
}

const LIFETIME_MS = 15 * 60 * 1_000;
const MAX_PAGES = 50;
const MAX_CACHE_SIZE = 50 * 1024 * 1024;
