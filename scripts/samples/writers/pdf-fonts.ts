/*
 * Picks the fonts for a PDF by language and cuts text into pieces that one font each can show. A
 * font is wrapped as a face with a reference, a measure and an encoder, so the caller can measure
 * and draw without knowing its kind. Russian takes a TrueType file that is parsed and embedded
 * here; Chinese, Japanese and Korean take named fonts for the signs beyond Latin; other text is in
 * Times Roman. The font objects are registered in the given document, so the faces belong to that
 * document alone.
 */
import { readFileSync } from 'node:fs';
import { type PDFDocument, PDFHexString, type PDFRef, StandardFonts } from '@cantoo/pdf-lib';

/** A font of a PDF for some of a text's signs. */
export interface Face {
  ref: PDFRef;
  /** In shares of the letters' size. */
  width(text: string): number;
  encode(text: string): PDFHexString;
}

/** Fonts that every reader of PDFs has a stand-in for, so that the file needs none of its own. */
const EAST_ASIAN: Record<string, [font: string, ordering: string, encoding: string]> = {
  zh: ['STSong-Light', 'GB1', 'UniGB-UTF16-H'],
  ja: ['HeiseiMin-W3', 'Japan1', 'UniJIS-UTF16-H'],
  ko: ['HYSMyeongJo-Medium', 'Korea1', 'UniKS-UTF16-H'],
};

/**
 * Builds the chain that PDF asks of a composite font: the font names a descendant, and that names
 * a descriptor. No font file is attached.
 */
function eastAsian({ context }: PDFDocument, [font, ordering, encoding]: [string, string, string]): Face {
  const descriptor = context.register(
    context.obj({
      Type: 'FontDescriptor',
      FontName: font,
      Flags: 6,
      FontBBox: [0, -200, 1000, 880],
      ItalicAngle: 0,
      Ascent: 880,
      Descent: -120,
      CapHeight: 700,
      StemV: 80,
    }),
  );
  const descendant = context.register(
    context.obj({
      Type: 'Font',
      Subtype: 'CIDFontType0',
      BaseFont: font,
      CIDSystemInfo: {
        Registry: PDFHexString.of(Buffer.from('Adobe').toString('hex')),
        Ordering: PDFHexString.of(Buffer.from(ordering).toString('hex')),
        Supplement: 4,
      },
      DW: 1000,
      FontDescriptor: descriptor,
    }),
  );
  const ref = context.register(
    context.obj({ Type: 'Font', Subtype: 'Type0', BaseFont: font, Encoding: encoding, DescendantFonts: [descendant] }),
  );
  return {
    ref,
    // Counts signs, not UTF-16 units, since `DW` makes a sign as wide as the letters' size. `中文`
    // gives 2, which is 26 points at size 13. The two have to change together.
    width: (text) => [...text].length,
    // The encodings named above read big-endian UTF-16 and Node writes little-endian, hence the
    // swap: `中` becomes `4e2d`.
    encode: (text) => PDFHexString.of(Buffer.from(text, 'utf16le').swap16().toString('hex')),
  };
}

/** The glyphs and widths of a TrueType font. */
function glyphsOf(file: Buffer) {
  // The font's directory starts at byte 12 with 16 bytes for a table: the tag comes first and the
  // offset in the file 8 bytes on.
  const table = (tag: string): number => {
    for (let at = 12; at < 12 + 16 * file.readUInt16BE(4); at += 16)
      if (file.toString('latin1', at, at + 4) === tag) return file.readUInt32BE(at + 8);
    throw new Error(`The font lacks ${tag}`);
  };
  const [map, metrics] = [table('cmap'), table('hmtx')];
  const unit = file.readUInt16BE(table('head') + 18);
  // Glyphs behind the last full record of `hmtx` share its width.
  const lastWidth = file.readUInt16BE(table('hhea') + 34) - 1;
  const maps = Array.from({ length: file.readUInt16BE(map + 2) }, (_, at) => map + file.readUInt32BE(map + 8 + 8 * at));
  // Lookup below knows format 4 alone, so the font must have such a map.
  const segments = maps.find((start) => file.readUInt16BE(start) === 4)!;
  // This is twice the number of segments, so it is the length in bytes of each parallel array, and
  // `at` steps by 2. End codes start at 14, start codes at 16 + `count` behind two bytes of
  // padding, then come deltas and offsets.
  const count = file.readUInt16BE(segments + 6);
  const glyph = (code: number): number => {
    for (let at = 0; at < count; at += 2) {
      // Segments are sorted by their end, so the first one that doesn't end before the code is the
      // only one that can hold it. A code below its start lies in a gap and gets glyph 0, the
      // missing one.
      if (code > file.readUInt16BE(segments + 14 + at)) continue;
      const from = file.readUInt16BE(segments + 16 + count + at);
      if (code < from) return 0;
      const delta = file.readUInt16BE(segments + 16 + 2 * count + at);
      const offsetAt = segments + 16 + 3 * count + at;
      const offset = file.readUInt16BE(offsetAt);
      // The sum wraps at 65536, which lets a delta count down: code 65 with delta 65507 gives
      // glyph 36.
      if (offset === 0) return (code + delta) & 0xffff;
      // The offset counts from the place where it is stored itself, not from the start of the
      // table.
      const found = file.readUInt16BE(offsetAt + offset + 2 * (code - from));
      // `&` binds tighter than `&&`, so a 0 found here stays 0 and gets no delta.
      return found && (found + delta) & 0xffff;
    }
    return 0;
  };
  // Scales to thousandths of the letters' size: an advance of 1024 in a font of 2048 units gives
  // 500.
  return { glyph, width: (id: number) => (1000 * file.readUInt16BE(metrics + 4 * Math.min(id, lastWidth))) / unit };
}

const hex = (value: number): string => value.toString(16).padStart(4, '0');

/** A font that comes with the file, for letters that the standard fonts lack. */
function embedded({ context }: PDFDocument, name: string): Face {
  const path = new URL(`../../../node_modules/pdfjs-dist/standard_fonts/${name}.ttf`, import.meta.url);
  const file = readFileSync(path);
  const { glyph, width } = glyphsOf(file);
  // Codes up to 0x52f, which take in Latin, Greek and Cyrillic, and 0x2010 to 0x211f. Glyph 0 is
  // falsy, so the filter drops the codes that the font lacks. Signs outside these ranges get no
  // entry in `W` or `ToUnicode`.
  const signs = Array.from({ length: 0x530 }, (_, at) => at)
    .concat(Array.from({ length: 0x110 }, (_, at) => 0x2010 + at))
    .filter(glyph);
  const descriptor = context.register(
    context.obj({
      Type: 'FontDescriptor',
      FontName: name,
      Flags: 4,
      FontBBox: [-200, -300, 1100, 1000],
      ItalicAngle: 0,
      Ascent: 905,
      Descent: -212,
      CapHeight: 729,
      StemV: 80,
      FontFile2: context.register(context.flateStream(file, { Length1: file.length })),
    }),
  );
  // With `Identity-H` and an identity map, the codes in the page's strings are glyph ids, so `W`
  // has to be keyed by glyph and not by character.
  const descendant = context.register(
    context.obj({
      Type: 'Font',
      Subtype: 'CIDFontType2',
      BaseFont: name,
      CIDSystemInfo: {
        Registry: PDFHexString.of('41646f6265'),
        Ordering: PDFHexString.of('4964656e74697479'),
        Supplement: 0,
      },
      CIDToGIDMap: 'Identity',
      W: signs.flatMap((code) => [glyph(code), [width(glyph(code))]]),
      FontDescriptor: descriptor,
    }),
  );
  // Leads from glyph ids back to characters, which lets readers search and copy the text. Glyph 36
  // for `A` gives `<0024> <0041>`.
  const ranges = signs.map((code) => `<${hex(glyph(code))}> <${hex(code)}>`);
  // A `beginbfchar` section may hold at most 100 entries, so 250 signs make three groups.
  const groups = Array.from({ length: Math.ceil(ranges.length / 100) }, (_, at) =>
    ranges.slice(at * 100, at * 100 + 100),
  );
  const toUnicode = [
    '/CIDInit /ProcSet findresource begin 12 dict begin begincmap /CMapName /Text def /CMapType 2 def',
    '1 begincodespacerange <0000> <ffff> endcodespacerange',
    ...groups.map((group) => `${group.length} beginbfchar\n${group.join('\n')}\nendbfchar`),
    'endcmap end end',
  ];
  const ref = context.register(
    context.obj({
      Type: 'Font',
      Subtype: 'Type0',
      BaseFont: name,
      Encoding: 'Identity-H',
      DescendantFonts: [descendant],
      ToUnicode: context.register(context.flateStream(toUnicode.join('\n'))),
    }),
  );
  const glyphs = (text: string) => [...text].map((sign) => glyph(sign.codePointAt(0)!));
  return {
    ref,
    width: (text) => glyphs(text).reduce((sum, id) => sum + width(id), 0) / 1000,
    encode: (text) => PDFHexString.of(glyphs(text).map(hex).join('')),
  };
}

export interface Piece {
  text: string;
  face: Face;
}

/**
 * The two halves exclude each other and together match any sign, so the matches cover a text
 * without gaps: `PDF 文件` gives `PDF ` and `文件`.
 */
const LATIN = /[\u0020-\u007e\u00a1-\u00ff]+|[^\u0020-\u007e\u00a1-\u00ff]+/g;

/**
 * Gives the function that takes a text of a language to pieces of one font each. There is no bold one: readers have
 * stand-ins of other widths for it.
 */
export async function piecesFor(document: PDFDocument, lang: string): Promise<(text: string) => Piece[]> {
  if (lang === 'ru') {
    const face = embedded(document, 'LiberationSans-Regular');
    return (text) => [{ text, face }];
  }
  const font = await document.embedFont(StandardFonts.TimesRoman);
  const latin: Face = {
    ref: font.ref,
    // Measuring at size 1 gives shares of the size, like the other faces.
    width: (text) => font.widthOfTextAtSize(text, 1),
    encode: (text) => font.encodeText(text),
  };
  const named = EAST_ASIAN[lang];
  if (!named) return (text) => [{ text, face: latin }];
  const wide = eastAsian(document, named);
  // A part is wholly Latin or wholly not, so one Latin sign in it settles the face. An empty text
  // gives no pieces.
  return (text) =>
    (text.match(LATIN) ?? []).map((part) => ({
      text: part,
      face: /[\u0020-\u007e\u00a1-\u00ff]/.test(part) ? latin : wide,
    }));
}
