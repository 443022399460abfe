import { decodeText } from '@lumivane/core/text';
import { fillFormulas } from '../../../kit/typeset/index.ts';
import { mdToHtmlParts } from '../../../text/markdown/index.ts';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromHtmlParts } from '../sections/from-html.ts';
import { findPictures } from './pictures-beside.ts';
import { plainTextToHtml } from './plain-text.ts';
import { AS_LINES, type DocConverter } from './registry.ts';

function* htmlOf(text: string, view?: string): Generator<string, void> {
  // The line ends stay in the text, where cards count their places.
  if (view === AS_LINES) for (const part of mdToHtmlParts(text, true)) yield part.replaceAll('<br>', '<br>\n');
  else yield* mdToHtmlParts(text);
}

export const convert: DocConverter = async (bytes, name, view, place) => {
  const text = decodeText(bytes);
  const finish = async (part: HTMLElement) => {
    // Places are counted in the finished text, so nothing may fill itself in later.
    await fillFormulas(part);
    if (place) await findPictures(part, place);
    await colourCodeBlocks(part);
  };
  try {
    return await docFromHtmlParts(htmlOf(text, view), name, finish);
  } catch (error) {
    // The text as it stands where it is too much for the renderer, such as a paragraph of hundreds of thousands of lines.
    if (!(error instanceof RangeError)) throw error;
    return docFromHtmlParts(plainTextToHtml(text), name);
  }
};
