/** Archives as nobody's tools would pack them. */
import { crc32, deflateRawSync, gzipSync } from 'node:zlib';
import { Header } from 'tar';

export interface TestEntry {
  path: string;
  content?: string | Buffer;
  /** A link of this kind to this place. */
  link?: { type: 'SymbolicLink' | 'Link'; target: string };
  /** What the archive says of the size, when that is a lie. */
  statedSize?: number;
}

/**
 * A false `statedSize` changes the header alone; the data keeps its true length and padding. Links
 * have neither.
 */
export function packTar(entries: readonly TestEntry[]): Buffer {
  const blocks = entries.flatMap(({ path, content = '', link, statedSize }) => {
    const data = Buffer.from(content);
    const header = new Header({
      path,
      mode: 0o644,
      size: link ? 0 : (statedSize ?? data.length),
      mtime: new Date(0),
      ...(link ? { type: link.type, linkpath: link.target } : { type: 'File' }),
    });
    header.encode();
    // Fills up to whole blocks of 512 bytes: 5 bytes get 507 more, and the outer remainder makes
    // 512 get 0 instead of 512.
    const padding = Buffer.alloc((512 - (data.length % 512)) % 512);
    return [header.block ?? Buffer.alloc(0), ...(link ? [] : [data, padding])];
  });
  // Two empty blocks mark the end of a tar archive.
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

export function packZip(entries: readonly TestEntry[]): Buffer {
  const parts: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { path, content = '', link, statedSize } of entries) {
    // A zip has no field for a link's target, so the target is stored as the content.
    const data = Buffer.from(link?.target ?? content);
    const packed = deflateRawSync(data);
    const name = Buffer.from(path);
    // These 26 bytes are alike in the local header and the directory, so both use the same buffer.
    const fields = Buffer.alloc(26);
    fields.writeUInt16LE(20, 0);
    fields.writeUInt16LE(8, 4);
    fields.writeUInt32LE(crc32(data), 10);
    fields.writeUInt32LE(packed.length, 14);
    fields.writeUInt32LE(statedSize ?? data.length, 18);
    fields.writeUInt16LE(name.length, 22);
    const local = Buffer.concat([Buffer.from('PK\x03\x04'), fields, name, packed]);
    const place = Buffer.alloc(14);
    // The mode belongs in the upper 16 bits. The shift makes it negative, which `writeUInt32LE`
    // refuses, and `>>> 0` makes it unsigned again.
    place.writeUInt32LE(((link ? 0o120777 : 0o100644) << 16) >>> 0, 6);
    place.writeUInt32LE(offset, 10);
    // 3 stands for Unix, where the mode of the file tells its kind.
    directory.push(Buffer.from('PK\x01\x02\x14\x03'), fields, place, name);
    parts.push(local);
    offset += local.length;
  }
  const list = Buffer.concat(directory);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(entries.length, 4);
  end.writeUInt16LE(entries.length, 6);
  end.writeUInt32LE(list.length, 8);
  // By now `offset` is the length of all local parts, which is where the directory begins.
  end.writeUInt32LE(offset, 12);
  return Buffer.concat([...parts, list, Buffer.from('PK\x05\x06'), end]);
}
