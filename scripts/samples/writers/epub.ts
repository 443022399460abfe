/*
 * Builds an EPUB from markdown: XHTML chapters, drawings as SVG files beside them, a navigation
 * page and the package file that lists them all. The marks are taken off first, then the chapters
 * are cut and parsed, and their HTML serves both the pages and the placing of quotes. File names
 * and ids come from a chapter's position or a drawing's name, and manifest, spine, contents and
 * archive have to agree on them.
 */
import { marked } from 'marked';
import { drawing, drawingsIn, withDrawings } from '../drawings.ts';
import { htmlWords, placeQuotes, type Source, takeMarks } from '../quotes.ts';
import { escapeXml, xml, zip } from './archive.ts';
import { chaptersOf } from './blocks.ts';

/**
 * The path has to match the archive's entry for the package file, whose own links then count from
 * `book/`.
 */
const CONTAINER = xml(
  '<container version="1.0" xmlns="urn:oasis:names:tc:opendocument:xmlns:container"><rootfiles>' +
    '<rootfile full-path="book/book.opf" media-type="application/oebps-package+xml"/></rootfiles></container>',
);

/**
 * XHTML must be well-formed XML, but the parser leaves void elements open, so `<br>` becomes
 * `<br/>`; one that is closed already isn't closed twice. The title is escaped here and the body
 * isn't, so callers pass plain text for the one and markup for the other.
 */
const page = (lang: string, title: string, body: string): string =>
  `<?xml version="1.0" encoding="UTF-8"?>\n<!DOCTYPE html>\n` +
  `<html xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops" xml:lang="${lang}" lang="${lang}">` +
  `<head><title>${escapeXml(title)}</title></head><body>\n${body.replace(/<(img|br|hr)([^>]*?)\s*\/?>/g, '<$1$2/>')}</body></html>\n`;

/** A book with a chapter for each main heading. */
export function epub(markdown: string, { title, lang }: { title: string; lang: string }): Source {
  const { text, marked: words } = takeMarks(markdown);
  const names = drawingsIn(text);
  // Drawings get their file names before parsing, so the images in a chapter point to files in the
  // same folder. A chapter without a main heading at its start takes the book's title.
  const chapters = chaptersOf(withDrawings(text, (name) => `${name}.svg`)).map((chapter, at) => ({
    file: `chapter-${at + 1}.xhtml`,
    title: /^# (.*)/.exec(chapter)?.[1] ?? title,
    html: marked.parse(chapter, { async: false }),
  }));
  // The prefixes keep the ids of chapters and drawings apart. The first chapter is
  // `chapter-1.xhtml` with the id `c0`, and the spine refers to it by that id.
  const items = [
    '<item id="nav" href="nav.xhtml" media-type="application/xhtml+xml" properties="nav"/>',
    ...chapters.map(({ file }, at) => `<item id="c${at}" href="${file}" media-type="application/xhtml+xml"/>`),
    ...names.map((name) => `<item id="d-${name}" href="${name}.svg" media-type="image/svg+xml"/>`),
  ];
  const opf = xml(
    '<package xmlns="http://www.idpf.org/2007/opf" version="3.0" unique-identifier="id">' +
      '<metadata xmlns:dc="http://purl.org/dc/elements/1.1/">' +
      `<dc:identifier id="id">lumivane-sample-${names.join('-')}-${lang}</dc:identifier><dc:title>${escapeXml(title)}</dc:title>` +
      `<dc:language>${lang}</dc:language><meta property="dcterms:modified">2026-01-01T00:00:00Z</meta></metadata>` +
      `<manifest>${items.join('')}</manifest>` +
      `<spine>${chapters.map((_, at) => `<itemref idref="c${at}"/>`).join('')}</spine></package>`,
  );
  const contents = chapters.map((one) => `<li><a href="${one.file}">${escapeXml(one.title)}</a></li>`).join('');
  // EPUB wants `mimetype` as the first entry of the archive, so it has to stay at the top.
  const bytes = zip([
    ['mimetype', 'application/epub+zip'],
    ['META-INF/container.xml', CONTAINER],
    ['book/book.opf', opf],
    ['book/nav.xhtml', page(lang, title, `<nav epub:type="toc"><ol>${contents}</ol></nav>`)],
    ...chapters.map((one) => [`book/${one.file}`, page(lang, one.title, one.html)] as const),
    ...names.map((name) => [`book/${name}.svg`, drawing(name)] as const),
  ]);
  return {
    bytes,
    quotes: placeQuotes(
      words,
      chapters.map(({ html }) => htmlWords(html)),
    ),
  };
}
