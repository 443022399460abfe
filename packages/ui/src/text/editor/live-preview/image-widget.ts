/*
 * Shows a picture in the text, loading it at once, after a click or after its address has been
 * looked up. Which of these happens depends on the written source and on the `notePlace` of the
 * editor's state at the time the element is made.
 */
import { type EditorView, WidgetType } from '@codemirror/view';
import { tx } from '@lumivane/core/i18n';
import { isWholeAddress, writtenAssetUrl } from '../../../frame/app/index.ts';
import { loadsOnClick } from '../../markdown/index.ts';
import { notePlace } from './note-place.ts';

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
    // The height is known only once the picture has loaded, so the editor measures again.
    image.addEventListener('load', () => view.requestMeasure());
    const load = () => {
      image.src = this.source;
    };
    const { webImages, imageAddress: find } = view.state.facet(notePlace);
    // Without `webImages`, whatever begins with "http" waits for a click; with it, `loadsOnClick`
    // decides.
    if (webImages ? loadsOnClick(this.source) : /^http/i.test(this.source)) {
      image.dataset.held = '';
      image.alt = tx('加载来自 {host} 的图片', { host: URL.parse(this.source)?.host ?? this.source });
      image.addEventListener('click', load, { once: true });
    } else if (isWholeAddress(this.source)) load();
    else {
      // A finder given by the place goes before the set. With neither, or when the lookup fails,
      // the element keeps its alternative text and gets no source.
      const address = find ? find(this.source) : this.set ? writtenAssetUrl(this.set, this.source) : null;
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
