import amsRegular from 'katex/dist/fonts/KaTeX_AMS-Regular.ttf?inline';
import caligraphicBold from 'katex/dist/fonts/KaTeX_Caligraphic-Bold.ttf?inline';
import caligraphicRegular from 'katex/dist/fonts/KaTeX_Caligraphic-Regular.ttf?inline';
import frakturBold from 'katex/dist/fonts/KaTeX_Fraktur-Bold.ttf?inline';
import frakturRegular from 'katex/dist/fonts/KaTeX_Fraktur-Regular.ttf?inline';
import mainBold from 'katex/dist/fonts/KaTeX_Main-Bold.ttf?inline';
import mainBoldItalic from 'katex/dist/fonts/KaTeX_Main-BoldItalic.ttf?inline';
import mainItalic from 'katex/dist/fonts/KaTeX_Main-Italic.ttf?inline';
import mainRegular from 'katex/dist/fonts/KaTeX_Main-Regular.ttf?inline';
import mathBoldItalic from 'katex/dist/fonts/KaTeX_Math-BoldItalic.ttf?inline';
import mathItalic from 'katex/dist/fonts/KaTeX_Math-Italic.ttf?inline';
import sansSerifBold from 'katex/dist/fonts/KaTeX_SansSerif-Bold.ttf?inline';
import sansSerifItalic from 'katex/dist/fonts/KaTeX_SansSerif-Italic.ttf?inline';
import sansSerifRegular from 'katex/dist/fonts/KaTeX_SansSerif-Regular.ttf?inline';
import scriptRegular from 'katex/dist/fonts/KaTeX_Script-Regular.ttf?inline';
import size1Regular from 'katex/dist/fonts/KaTeX_Size1-Regular.ttf?inline';
import size2Regular from 'katex/dist/fonts/KaTeX_Size2-Regular.ttf?inline';
import size3Regular from 'katex/dist/fonts/KaTeX_Size3-Regular.ttf?inline';
import size4Regular from 'katex/dist/fonts/KaTeX_Size4-Regular.ttf?inline';
import typewriterRegular from 'katex/dist/fonts/KaTeX_Typewriter-Regular.ttf?inline';

/**
 * The names are parsed: what stands before the hyphen becomes the family, and the rest decides
 * style and weight. The order here is the order of the rules.
 */
const faces: [name: string, data: string][] = [
  ['AMS-Regular', amsRegular],
  ['Caligraphic-Bold', caligraphicBold],
  ['Caligraphic-Regular', caligraphicRegular],
  ['Fraktur-Bold', frakturBold],
  ['Fraktur-Regular', frakturRegular],
  ['Main-Bold', mainBold],
  ['Main-BoldItalic', mainBoldItalic],
  ['Main-Italic', mainItalic],
  ['Main-Regular', mainRegular],
  ['Math-BoldItalic', mathBoldItalic],
  ['Math-Italic', mathItalic],
  ['SansSerif-Bold', sansSerifBold],
  ['SansSerif-Italic', sansSerifItalic],
  ['SansSerif-Regular', sansSerifRegular],
  ['Script-Regular', scriptRegular],
  ['Size1-Regular', size1Regular],
  ['Size2-Regular', size2Regular],
  ['Size3-Regular', size3Regular],
  ['Size4-Regular', size4Regular],
  ['Typewriter-Regular', typewriterRegular],
];

/**
 * Each byte of a piece becomes an argument of one `String.fromCharCode` call, and engines limit
 * how many arguments a call may have. A whole font at once could exceed that.
 */
const pieceLength = 32768;

/** The font with its embedding permission set to 2; its check sums stay as they are. */
export function patchFontEmbedding(dataUrl: string): string {
  // `atob` gives one character for each byte, so the character codes are the bytes.
  const bytes = Uint8Array.from(atob(dataUrl.slice(dataUrl.indexOf(',') + 1)), (char) => char.charCodeAt(0));
  const view = new DataView(bytes.buffer);
  const tables = view.getUint16(4);
  // The directory starts after a 12-byte header and has 16 bytes for each table: with three
  // tables, the records are at 12, 28 and 44.
  for (let record = 12; record < 12 + tables * 16; record += 16) {
    const tag = String.fromCharCode(...bytes.subarray(record, record + 4));
    // Offsets in the directory count from the start of the file. `DataView` reads and writes
    // big-endian unless told otherwise, which is the byte order of font files.
    if (tag === 'OS/2') view.setUint16(view.getUint32(record + 8) + 8, 2);
  }
  let binary = '';
  for (let at = 0; at < bytes.length; at += pieceLength) {
    binary += String.fromCharCode(...bytes.subarray(at, at + pieceLength));
  }
  return `data:font/ttf;base64,${btoa(binary)}`;
}

/** A style sheet with all fonts of formulas inside, for printable pages that have no files beside them. */
export const mathPrintCss = (): string =>
  faces
    .map(([name, data]) => {
      // 'Main-BoldItalic' gives the family KaTeX_Main, italic, 700; 'Size1-Regular' matches
      // neither word and gives normal, 400.
      const [family, face = ''] = name.split('-');
      const style = face.includes('Italic') ? 'italic' : 'normal';
      const weight = face.includes('Bold') ? 700 : 400;
      const source = `url(${patchFontEmbedding(data)}) format("truetype")`;
      return `@font-face{font-family:"KaTeX_${family}";font-style:${style};font-weight:${weight};src:${source}}`;
    })
    .join('\n');
