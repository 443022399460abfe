// Its copy of the `cfb` package, which itself exports nothing where there is no `require`.
import { CFB } from '@e965/xlsx';
import { tx } from '@lumivane/core/i18n';

/** Gives a stream of a compound file by its name. */
export type Streams = (name: string) => Uint8Array | undefined;

export const damagedFile = (): Error => new Error(tx('文件不完整或已损坏，请重新获取一份'));

/** Throws when the file is damaged, or is a newer format inside a password's wrapping. */
export function openCompoundFile(bytes: Uint8Array): Streams {
  let file: unknown;
  try {
    file = CFB.parse(bytes);
  } catch {
    throw damagedFile();
  }
  const streams: Streams = (name) => {
    // Embedded documents have streams of the same names.
    const entry: { size: number; content?: ArrayLike<number> } | null = CFB.find(file, `/${name}`);
    if (entry && (entry.content?.length ?? 0) < entry.size) throw damagedFile();
    return entry ? Uint8Array.from(entry.content ?? []) : undefined;
  };
  if (streams('EncryptedPackage')) throw new Error(tx('文件有密码保护，请先去掉密码再导入'));
  return streams;
}

export const viewOf = ({ buffer, byteOffset, length }: Uint8Array): DataView =>
  new DataView(buffer, byteOffset, length);

/** What Windows-1252 has from 0x80 to 0x9f. Not every runtime's decoder knows it from Latin-1. */
const WINDOWS_SIGNS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

export const narrowText = (bytes: Uint8Array): string =>
  new TextDecoder('latin1').decode(bytes).replace(/[\x80-\x9f]/g, (sign) => WINDOWS_SIGNS[sign.charCodeAt(0) - 0x80]!);

export const wideText = (bytes: Uint8Array): string => new TextDecoder('utf-16le', { ignoreBOM: true }).decode(bytes);
