/*
 * Gives a markdown text either as a web page with its drawings inside or as markdown that links to
 * them as asset files. Both ways take the marks off first and place the quotes by the words of the
 * parsed HTML, so the quotes follow the text as it reads and not its markdown signs.
 */
import { marked as markdownTo } from 'marked';
import { drawing, withDrawings } from '../drawings.ts';
import { htmlWords, placeQuotes, type Source, takeMarks } from '../quotes.ts';
import { escapeXml } from './archive.ts';

const STYLE = `body { max-width: 42em; margin: 2em auto; padding: 0 1em; font: 1.05em/1.7 Georgia, serif; color: #26364a }
img { display: block; max-width: 100%; margin: 1.5em auto }
table { border-collapse: collapse } td, th { padding: 0.3em 0.9em; border-bottom: 1px solid #ccd3da; text-align: left }`;

/** A web page that holds its pictures. */
export function page(markdown: string, { title, lang }: { title: string; lang: string }): Source {
  const { text, marked } = takeMarks(markdown);
  // Base64 has no blanks, quotes or brackets, so the SVG can't break the markdown link or the
  // attribute that it ends up in.
  const embedded = withDrawings(
    text,
    (name) => `data:image/svg+xml;base64,${Buffer.from(drawing(name)).toString('base64')}`,
  );
  const body = markdownTo.parse(embedded, { async: false });
  const head = `<meta charset="utf-8">\n<title>${escapeXml(title)}</title>\n<style>\n${STYLE}\n</style>`;
  const bytes = `<!DOCTYPE html>\n<html lang="${lang}">\n<head>\n${head}\n</head>\n<body>\n${body}</body>\n</html>\n`;
  return { bytes, quotes: placeQuotes(marked, [htmlWords(body)]) };
}

/** A markdown text as it is, with its pictures among the collection's assets. */
export function markdown(source: string): Source {
  const { text, marked } = takeMarks(source);
  // This HTML serves the quotes alone; the bytes stay markdown.
  const html = markdownTo.parse(text, { async: false });
  return {
    bytes: withDrawings(text, (name) => `../assets/${name}.svg`),
    quotes: placeQuotes(marked, [htmlWords(html)]),
  };
}
