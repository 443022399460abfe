import { tx } from '@lumivane/core/i18n';
import { decodeWholeAddress } from '@lumivane/core/text';
import { isWholeAddress, openSourceByName, writtenAssetUrl } from '../../frame/app/index.ts';
import { copyText } from '../../kit/controls/index.ts';
import { colourCode } from '../../kit/typeset/index.ts';
import { tagHanLang } from './cards/han-lang.ts';
import { loadsOnClick } from './cards/web-pictures.ts';
import { confirmedFor } from './copy-button.tsx';
import { copyImage } from './copy-image.ts';
import { drawDiagrams } from './diagrams/index.ts';
import { headingName } from './heading-name.ts';
import { iconHtml } from './icons.ts';
import { copyCodeButton } from './image-html.ts';

export interface MarkdownPlace {
  /** Id of the set whose pictures the text names. */
  set?: string;
  /** The text is the user's own. In any other, pictures of the web wait for a click: their addresses may carry something out. */
  webImages?: boolean;
}

/** Addresses that the user has loaded already. */
const askedFor = new Set<string>();

function holdBack(image: HTMLImageElement, source: string): void {
  const framed = image.closest('.md-img-wrap') ?? image;
  const host = URL.parse(source)?.host ?? source;
  const button = Object.assign(document.createElement('button'), { type: 'button', className: 'btn s', title: source });
  button.textContent = tx('加载来自 {host} 的图片', { host });
  button.dataset.held = '';
  button.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    askedFor.add(source);
    image.src = source;
    button.replaceWith(framed);
  });
  framed.replaceWith(button);
}

const frameOf = (image: Element) => image.closest<HTMLElement>('.md-img-wrap');

/** Says in a picture's place that it can't be shown. The style draws the words, so that no search or excerpt meets them. */
export function markBroken(image: HTMLImageElement): void {
  const frame = frameOf(image);
  if (!frame) return;
  frame.dataset.note = [tx('图片无法显示'), image.alt].filter(Boolean).join(' · ');
  frame.classList.add('broken');
}

/** Gives the images below `root` their addresses, library pictures as soon as they are read. */
export function loadImages(root: ParentNode, { set, webImages }: MarkdownPlace): void {
  for (const image of root.querySelectorAll<HTMLImageElement>('img[data-src]')) {
    const source = image.dataset.src as string;
    image.onerror = () => markBroken(image);
    image.onload = () => frameOf(image)?.classList.remove('broken');
    const mustAsk = webImages ? loadsOnClick(source) : /^http/i.test(source);
    if (mustAsk && !askedFor.has(source)) holdBack(image, source);
    else if (isWholeAddress(source)) image.src = source;
    else if (set) {
      void writtenAssetUrl(set, source).then((url) => {
        if (image.dataset.src !== source) return;
        if (url) image.src = url;
        else if (!image.src) markBroken(image);
      });
    }
  }
}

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

/** Colours the code blocks, and gives those without a head of their own a button that copies them. */
function dressCode(root: ParentNode, longestCode?: number): void {
  for (const code of root.querySelectorAll<HTMLElement>('pre > code')) {
    const language = /(?:^|\s)language-(\S+)/.exec(code.className)?.[1];
    if (language) void colourCode(code, language, longestCode).catch(() => {});
    const block = code.parentElement as HTMLElement;
    if (block.parentElement?.closest('.md-pre, .md-mmd, .md-svg')) continue;
    const frame = document.createElement('div');
    frame.className = 'md-pre plain';
    block.replaceWith(frame);
    frame.innerHTML = copyCodeButton();
    frame.prepend(block);
  }
}

/** Brings the heading into view that a link such as `#how-it-works` names. */
function showHeading(root: Element, fragment: string): void {
  const wanted = decodeWholeAddress(fragment.slice(1)).toLowerCase();
  const headings = [...root.querySelectorAll('h1, h2, h3, h4, h5, h6')];
  headings.find((heading) => headingName(heading) === wanted)?.scrollIntoView();
}

/** Answers a click on what the renderer made; tells whether it was for us. */
function answerClick(root: Element, target: Element, set?: string): boolean {
  const link = target.closest<HTMLAnchorElement>('a');
  const fragment = link?.getAttribute('href');
  if (link?.dataset.target) openSourceByName(set ?? '', link.dataset.target);
  // The page's own address stays as it is: it says what the window shows.
  else if (fragment?.startsWith('#')) showHeading(root, fragment);
  else {
    const button = target.closest('.img-copy, .md-pre-copy');
    if (!button) return false;
    void copyFrom(button).then((copied) => copied && confirm(button));
  }
  return true;
}

/** Answers clicks on the links and copy buttons of markdown HTML. Gives the function that lets go of the element. */
export function answerClicks(root: HTMLElement, { set }: MarkdownPlace): () => void {
  const onClick = (event: Event): void => {
    // A relative link would take the place of the application in a plain browser.
    if ((event.target as Element).closest('a')?.origin === location.origin) event.preventDefault();
    if (!answerClick(root, event.target as Element, set)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  root.addEventListener('click', onClick);
  return () => root.removeEventListener('click', onClick);
}

/** Loads the images, colours the code and marks the Japanese words of HTML that need not be in the page yet. */
export function dressMarkdown(root: Element | DocumentFragment, place: MarkdownPlace, longestCode?: number): void {
  loadImages(root, place);
  dressCode(root, longestCode);
  tagHanLang(root);
}

/**
 * Brings inserted markdown HTML to life: loads its images, draws its diagrams, colours its code, answers its copy
 * buttons and follows links to its headings and to other sources. Gives the function that lets go of the element.
 */
export function connectMarkdown(root: HTMLElement, place: MarkdownPlace = {}): () => void {
  dressMarkdown(root, place);
  drawDiagrams(root);
  return answerClicks(root, place);
}
