import { decodeText } from '@lumivane/core/text';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { findFormulas, mdToHtml } from '../../../text/markdown/index.ts';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromHtml } from '../sections/from-html.ts';
import { findPictures } from './pictures-beside.ts';
import { plainTextToHtml } from './plain-text.ts';
import { AS_LINES, type DocConverter } from './registry.ts';

/** The text as it stands where it is too much for the renderer, such as a paragraph of hundreds of thousands of lines. */
function htmlOf(text: string, view?: string): string {
  try {
    // The line ends stay in the text, where cards count their places.
    return view === AS_LINES ? mdToHtml(text, { breaks: true }).replaceAll('<br>', '<br>\n') : mdToHtml(text);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    return plainTextToHtml(text);
  }
}

export const convert: DocConverter = async (bytes, name, view, place) => {
  const text = decodeText(bytes);
  // Places are counted in the finished text, so nothing may fill itself in later.
  if (findFormulas(text).length > 0) await loadTypesetter();
  const doc = docFromHtml(htmlOf(text, view), 'md', name);
  const { el } = doc.sections[0]!;
  if (place) await findPictures(el, place);
  await colourCodeBlocks(el);
  return doc;
};
