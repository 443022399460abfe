/*
 * Draws an image in the editor in place of its source text. An address with an http, https, data
 * or blob scheme goes straight into the img element; any other is looked up asynchronously, so the
 * element stands empty until an address is found.
 */
import { type EditorView, WidgetType } from '@codemirror/view';
import { assetUrl } from '../../markdown/index.ts';
import { notePlace } from './note-place.ts';

const shownAtOnce = /^(?:https?:|data:|blob:)/i;
/**
 * Strips leading parent steps, so "../../pics/a.png" becomes "pics/a.png".
 */
const cleaned = (path: string) => path.replace(/^(?:\.\.\/)+/, '').replace(/^\.\//, '');

async function libraryAddress(set: string, source: string): Promise<string | null> {
  const path = cleaned(source);
  const address = await assetUrl(set, path);
  // The literal path goes first, since a file name may itself contain a percent sign; only then is
  // "my%20pic.png" tried as "my pic.png".
  if (address || !path.includes('%')) return address;
  try {
    return await assetUrl(set, decodeURIComponent(path));
  } catch {
    // decodeURIComponent throws on a malformed escape such as "100%.png".
    return null;
  }
}

export class ImageWidget extends WidgetType {
  readonly source: string;
  readonly set: string | undefined;
  readonly alt: string;

  constructor(source: string, set: string | undefined, alt = '') {
    super();
    this.source = source;
    this.set = set;
    this.alt = alt;
  }

  override eq(other: ImageWidget): boolean {
    return other.source === this.source && other.set === this.set;
  }

  override toDOM(view: EditorView): HTMLElement {
    const image = document.createElement('img');
    image.className = 'cm-img';
    image.alt = this.alt;
    image.draggable = false;
    // Loading changes the image's height, so CodeMirror has to measure its layout again.
    image.addEventListener('load', () => view.requestMeasure());
    if (shownAtOnce.test(this.source)) image.src = this.source;
    else {
      const find = view.state.facet(notePlace).imageAddress;
      const address = find ? find(this.source) : this.set ? libraryAddress(this.set, this.source) : null;
      void address?.then(
        (found) => {
          if (found) image.src = found;
        },
        () => undefined,
      );
    }
    return image;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}
