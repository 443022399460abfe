import { closeImage, openImage } from './open-image.ts';

const CONTENT = '.md img, .md-card img, .cm-img, img.content-image';
/** A press has a meaning of its own there: it selects the card, follows the link or offers to make an excerpt. */
const TAKEN = '.broken, .map-node, a[href], .doc-section, .image-viewer';
const ON_CARDS = '.map-node img';

function shown(event: MouseEvent, fits: (image: HTMLImageElement) => boolean): HTMLImageElement | null {
  const { target: image, button, ctrlKey, metaKey, shiftKey, altKey } = event;
  if (!(image instanceof HTMLImageElement) || button !== 0 || ctrlKey || metaKey || shiftKey || altKey) return null;
  const failed = image.complete && image.naturalWidth === 0;
  return image.src && !failed && fits(image) ? image : null;
}

const isContent = (image: HTMLImageElement) => image.matches(CONTENT) && !image.closest(TAKEN);
const isOnCard = (image: HTMLImageElement) => image.matches(ON_CARDS);

/** A click on a picture in content shows it large, on a map's card a double-click does. Gives the function that ends it. */
export function installImageViewer(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const take = (event: MouseEvent, image: HTMLImageElement | null) => {
    if (!image) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type !== 'mousedown') openImage(image);
  };
  document.addEventListener('click', (event) => take(event, shown(event, isContent)), options);
  document.addEventListener('dblclick', (event) => take(event, shown(event, isOnCard)), options);
  // An editor would put its cursor there and show the picture's source in its place.
  document.addEventListener(
    'mousedown',
    (event) =>
      take(
        event,
        shown(event, (image) => image.matches('.cm-img') && isContent(image)),
      ),
    options,
  );
  return () => {
    listening.abort();
    closeImage();
  };
}
