import { failOnError } from './readAnswer.ts';

/** A whole conversation, written for reading. */
export interface ExportedSession {
  content: string;
  filename: string;
  mimeType: string;
  format: string;
}

export async function readExport(
  response: Response,
  label: string,
  format = 'html',
): Promise<ExportedSession> {
  if (!response.ok) throw await failOnError(response, label);
  const disposition = response.headers.get('Content-Disposition') ?? '';
  return {
    content: await response.text(),
    filename: /filename="([^"]+)"/i.exec(disposition)?.[1] ?? `export.${format}`,
    mimeType: response.headers.get('Content-Type') ?? '',
    format,
  };
}
