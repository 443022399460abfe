import { copyText } from '../controls/index.ts';
import { assetPath, assetUrl } from './cards/asset-url.ts';
import { copyImage } from './copy-image.ts';
import { drawDiagrams } from './diagrams/index.ts';
import { iconHtml } from './icons.ts';

export interface MarkdownPlace {
  /** Id of the set whose pictures the text names. */
  set?: string;
}

const shownAtOnce = /^(?:https?:|data:|blob:)/i;

async function findImage(set: string, written: string): Promise<string | null> {
  const path = assetPath(written);
  const url = await assetUrl(set, path);
  if (url || !path.includes('%')) return url;
  try {
    return await assetUrl(set, decodeURIComponent(path));
  } catch {
    return null;
  }
}

/** Gives the images below `root` their addresses, library pictures as soon as they are read. */
export function loadImages(root: Element, set?: string): void {
  for (const image of root.querySelectorAll<HTMLImageElement>('img[data-src]')) {
    const source = image.dataset.src as string;
    if (shownAtOnce.test(source)) image.src = source;
    else if (set) {
      void findImage(set, source).then((url) => {
        if (url && image.dataset.src === source) image.src = url;
      });
    }
  }
}

const confirmedFor = 1400;

function confirm(button: Element): void {
  button.classList.add('done');
  button.innerHTML = iconHtml('check');
  setTimeout(() => {
    button.classList.remove('done');
    button.innerHTML = iconHtml('copy');
  }, confirmedFor);
}

async function copyFrom(button: Element): Promise<boolean> {
  const image = button.closest('.md-img-wrap')?.querySelector('img');
  if (image) return copyImage(image);
  const code = button.closest('.md-pre')?.querySelector('code');
  return code ? copyText((code.textContent ?? '').replace(/\n$/, '')) : false;
}

function onClick(event: Event): void {
  const button = (event.target as Element).closest('.img-copy, .md-pre-copy');
  if (!button) return;
  event.preventDefault();
  event.stopPropagation();
  void copyFrom(button).then((copied) => copied && confirm(button));
}

/**
 * Brings inserted markdown HTML to life: loads its images, draws its diagrams and answers its copy buttons. Gives the
 * function that lets go of the element.
 */
export function connectMarkdown(root: HTMLElement, { set }: MarkdownPlace = {}): () => void {
  loadImages(root, set);
  drawDiagrams(root);
  root.addEventListener('click', onClick);
  return () => root.removeEventListener('click', onClick);
}
