import { tx } from '../i18n/index.ts';
import { guessEncoding, hasDecoder } from './guess-encoding.ts';

export interface TextEncoding {
  /** As decoders know it. */
  name: string;
  /** How many bytes at the start are the byte-order mark. */
  mark: number;
  /** False for a guess that will do for reading, but not for writing. */
  isCertain: boolean;
}

const count = (text: string, wanted: RegExp): number => text.match(wanted)?.length ?? 0;

/** How many characters a text in UTF-8 has; undefined for any other. */
function lengthInUtf8(bytes: Uint8Array): number | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes).length;
  } catch {
    return undefined;
  }
}

/** For each place in a UTF-8 text that can't be read, how many characters beyond ASCII must be fine. */
const FINE_FOR_DAMAGED = 10;

/** So much of a text beyond ASCII is looked at for damage, in bytes. */
const EXAMINED = 2 ** 20;

/** Where a text was cut or joined, half a character may be left, which must not garble all the others. */
function isDamagedUtf8(bytes: Uint8Array): boolean {
  const start = bytes.findIndex((byte) => byte >= 0x80);
  const text = new TextDecoder().decode(bytes.subarray(start, start + EXAMINED));
  const fine = count(text, /[^\0-\x7f\ufffd]/gu);
  return fine > 0 && fine >= FINE_FOR_DAMAGED * count(text, /\ufffd+/g);
}

/** How much of a text is searched for what it says about itself. */
const HEAD = 2 ** 15;

/**
 * How each kind of file begins, and where it says its encoding. The same words in a program's text or in notes say nothing
 * about their own.
 */
const STATEMENTS = [
  {
    kind: /^\s*<(?:!|\?xml|html|head|meta|title)/i,
    stated: /<(?:meta|\?xml)[^<>]+(?:charset|encoding)\s*=\s*["']?\s*([\w-]+)/i,
  },
  {
    kind: /^(?:\s|%[^\n]*\n)*\\/,
    stated: /^[^%\n]*\\usepackage\s*\[(?:[^\]]*,)?\s*([\w-]+)\s*\]\s*\{inputenc\}/m,
  },
  {
    kind: /^(?:[^\n]*\n)?[ \t]*(?:#|%|\/\/|;)/,
    stated:
      /^(?:[^\n]*\n)?[ \t]*(?:#|%|\/\/|;)+[ \t]*(?:-\*-[^\n]*|![Tt][Ee][Xx] +|vim?:[^\n]*)?(?:file)?(?:en)?coding\s*[:=]\s*([\w-]+)/,
  },
];

/** What TeX and Python call encodings that decoders know by other names. */
const ALIASES: Record<string, string> = {
  'latin-1': 'windows-1252',
  ansinew: 'windows-1252',
  applemac: 'macintosh',
  latin9: 'iso-8859-15',
  latin10: 'iso-8859-16',
  utf8x: 'utf-8',
};

/** The encoding that a page, a TeX source or a script says it is written in. */
export function statedEncoding(text: string): string | undefined {
  const head = text.slice(0, HEAD);
  const named = STATEMENTS.map(({ kind, stated }) => kind.test(head) && stated.exec(head)?.[1]?.toLowerCase()).find(
    Boolean,
  );
  const label = named && (ALIASES[named] ?? named);
  if (!label || /ascii/.test(label) || !hasDecoder(label)) return undefined;
  const { encoding } = new TextDecoder(label);
  // Whoever names the older Chinese sets uses the characters of the newest all the same.
  if (encoding === 'gbk') return 'gb18030';
  return /^utf-16|^iso-2022|^x-/.test(encoding) ? undefined : encoding;
}

function namedEncoding(bytes: Uint8Array): string | undefined {
  const stated = statedEncoding(new TextDecoder('latin1').decode(bytes.subarray(0, HEAD)));
  return stated === 'utf-8' ? undefined : stated;
}

/**
 * How a text file is written: by its mark, else UTF-8 if that is possible, else what it says itself, or what its words
 * look like. A file in ASCII counts as what it says, since that is how others will read what is added.
 */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  const [first, second, third] = bytes;
  if (first === 0xef && second === 0xbb && third === 0xbf) return { name: 'utf-8', mark: 3, isCertain: true };
  if (first === 0xff && second === 0xfe) return { name: 'utf-16le', mark: 2, isCertain: true };
  if (first === 0xfe && second === 0xff) return { name: 'utf-16be', mark: 2, isCertain: true };
  const length = lengthInUtf8(bytes);
  // Only ASCII has a byte for each character. Looking at every byte of a large text takes ten times as long.
  if (length === bytes.length) return { name: namedEncoding(bytes) ?? 'utf-8', mark: 0, isCertain: true };
  if (length !== undefined || isDamagedUtf8(bytes)) return { name: 'utf-8', mark: 0, isCertain: true };
  return { ...guessEncoding(bytes, namedEncoding(bytes)), mark: 0 };
}

/** Throws for a file that nobody may write into: what is added could read as other letters than those that are there. */
export function requireCertain({ isCertain }: TextEncoding): void {
  if (!isCertain)
    throw new Error(tx('不能确定这个文件是什么编码，写入可能损坏它，所以没有动。可以先用别的程序把它另存为 UTF-8。'));
}

/** The text of a file of unknown encoding, without its mark. */
export function decodeText(bytes: Uint8Array): string {
  const { name, mark } = encodingOf(bytes);
  return new TextDecoder(name, { ignoreBOM: true }).decode(bytes.subarray(mark));
}
