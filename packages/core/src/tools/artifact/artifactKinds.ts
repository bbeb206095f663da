/*
 * Tells from the extension of a file which kind of artifact it is and which MIME type it has,
 * without reading the file. The table is ordered by kind; when the module loads, it is turned once
 * into a map by extension, which the lookup uses.
 */
import path from 'node:path';

export type WorkspaceArtifactKind =
  'html' | 'image' | 'video' | 'audio' | 'pdf' | 'notebook' | 'document';

interface ArtifactType {
  kind: WorkspaceArtifactKind;
  mimeType: string;
}

/** Nothing for files that people don't open to look at, such as source code. */
export function getArtifactType(filePath: string): ArtifactType | undefined {
  // `Report.PDF` is looked up as `.pdf`. A bare `.html` has no extension for `extname`, so it
  // finds nothing.
  return TYPES.get(path.extname(filePath).toLowerCase());
}

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const OPEN_DOCUMENT = 'application/vnd.oasis.opendocument';

/**
 * Keys need the leading dot and lower case, as the lookup asks for them in that form. The outer
 * `Record` makes the compiler demand an entry for each kind.
 */
const MIME_TYPES: Readonly<Record<WorkspaceArtifactKind, Readonly<Record<string, string>>>> = {
  html: { '.html': 'text/html', '.htm': 'text/html' },
  image: {
    '.png': 'image/png',
    '.jpg': 'image/jpeg',
    '.jpeg': 'image/jpeg',
    '.gif': 'image/gif',
    '.webp': 'image/webp',
    '.svg': 'image/svg+xml',
    '.bmp': 'image/bmp',
    '.avif': 'image/avif',
    '.tif': 'image/tiff',
    '.tiff': 'image/tiff',
    '.ico': 'image/vnd.microsoft.icon',
  },
  video: {
    '.mp4': 'video/mp4',
    '.m4v': 'video/mp4',
    '.webm': 'video/webm',
    '.mov': 'video/quicktime',
    '.avi': 'video/x-msvideo',
    '.mkv': 'video/matroska',
  },
  audio: {
    '.mp3': 'audio/mpeg',
    '.wav': 'audio/wav',
    '.ogg': 'audio/ogg',
    '.flac': 'audio/flac',
    '.m4a': 'audio/mp4',
    '.aac': 'audio/aac',
  },
  pdf: { '.pdf': 'application/pdf' },
  notebook: { '.ipynb': 'application/x-ipynb+json' },
  document: {
    '.md': 'text/markdown',
    '.markdown': 'text/markdown',
    '.txt': 'text/plain',
    '.csv': 'text/csv',
    '.rtf': 'application/rtf',
    '.doc': 'application/msword',
    '.docx': `${OFFICE}.wordprocessingml.document`,
    '.xls': 'application/vnd.ms-excel',
    '.xlsx': `${OFFICE}.spreadsheetml.sheet`,
    '.ppt': 'application/vnd.ms-powerpoint',
    '.pptx': `${OFFICE}.presentationml.presentation`,
    '.odt': `${OPEN_DOCUMENT}.text`,
    '.ods': `${OPEN_DOCUMENT}.spreadsheet`,
    '.odp': `${OPEN_DOCUMENT}.presentation`,
  },
};

/**
 * Turns the table inside out: `.jpg` leads to kind `image` with `image/jpeg`. An extension listed
 * under two kinds would keep the later one. This must stand below the table, which it reads while
 * the module loads.
 */
const TYPES: ReadonlyMap<string, ArtifactType> = new Map(
  Object.entries(MIME_TYPES).flatMap(([kind, types]) =>
    Object.entries(types).map(([extension, mimeType]) => [
      extension,
      { kind: kind as WorkspaceArtifactKind, mimeType },
    ]),
  ),
);
