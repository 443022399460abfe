import { decodeText } from '@lumivane/core/text';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { findFormulas, mdToHtmlParts } from '../../../text/markdown/index.ts';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromParts } from '../sections/from-html.ts';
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
  // Places are counted in the finished text, so nothing may fill itself in later.
  if (findFormulas(text).length > 0) await loadTypesetter();
  const finish = async (part: HTMLElement) => {
    if (place) await findPictures(part, place);
    await colourCodeBlocks(part);
  };
  try {
    return await docFromParts(htmlOf(text, view), name, finish);
  } catch (error) {
    // The text as it stands where it is too much for the renderer, such as a paragraph of hundreds of thousands of lines.
    if (!(error instanceof RangeError)) throw error;
    return docFromParts(plainTextToHtml(text), name);
  }
};
