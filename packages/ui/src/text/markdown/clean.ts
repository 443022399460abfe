import createDomPurify, { type Config, type DOMPurify } from 'dompurify';
import { iconMark } from './icons.ts';
import { isPlainHtml } from './plain-html.ts';

const tags =
  'p br hr h1 h2 h3 h4 h5 h6 blockquote pre code kbd samp var em strong b i u s del ins mark sub sup small q cite ' +
  'abbr dfn time span div center font ul ol li dl dt dd table thead tbody tfoot tr th td caption colgroup col a img ' +
  'figure figcaption details summary ruby rt rp wbr bdi bdo input button';

const attributes =
  'href title alt align valign width height colspan rowspan span start reversed value open checked disabled type lang ' +
  'dir color datetime class style draggable data-src data-callout data-icon data-target';

/** Classes that a text may carry: those that the renderer itself writes. Others could borrow the look of the page. */
const classes = new Set(
  (
    'md-link md-img-wrap md-img md-svg md-svg-img md-svg-src md-mmd md-mmd-wait mmd-busy img-copy md-icon wikilink ' +
    'callout callout-title callout-title-text callout-content md-digits-3 md-digits-4 md-digits-9'
  ).split(' '),
);

/** Declarations that colour or weigh text and can neither place nor cover anything. */
const declaration =
  /^\s*(?:(?:color|background(?:-color)?)\s*:\s*(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/]+\))|text-align\s*:\s*[a-z]+|font-(?:weight|style)\s*:\s*[\da-z]+|text-decoration(?:-line)?\s*:\s*[a-z-]+)\s*$/i;

const config: Config = {
  ALLOWED_TAGS: tags.split(' '),
  ALLOWED_ATTR: attributes.split(' '),
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
  ADD_URI_SAFE_ATTR: ['data-src', 'data-target'],
  // Library links have schemes of their own, so only those go that carry a document or a script.
  ALLOWED_URI_REGEXP: /^(?!(?:javascript|vbscript|data|blob|filesystem|about|view-source):)/i,
};

let purifier: DOMPurify | undefined;

/** Puts back what an attribute had where a formula was cut out of the text; addresses lose their backslashes. */
export type RestoreSource = (value: string, isAddress: boolean) => string;

const asItIs: RestoreSource = (value) => value;
let restore = asItIs;

const addClass = (element: Element, name: string): void => {
  if (!element.classList.contains(name)) element.setAttribute('class', `${element.className} ${name}`.trim());
};

function createPurifier(): DOMPurify {
  const made = createDomPurify(window);
  made.addHook('uponSanitizeElement', (node, { tagName }) => {
    const element = node as Element;
    if (tagName === 'img') {
      const source = element.getAttribute('src');
      if (source && !element.hasAttribute('data-src')) element.setAttribute('data-src', source);
      addClass(element, 'md-img');
    } else if (tagName === 'a') {
      if (element.hasAttribute('href')) addClass(element, 'md-link');
    } else if (tagName === 'input') {
      if (element.getAttribute('type')?.toLowerCase() !== 'checkbox') element.remove();
      else element.setAttribute('disabled', '');
    } else if (tagName === 'button') {
      const belongs = element.className === 'img-copy' && element.parentElement?.classList.contains('md-img-wrap');
      if (belongs) element.innerHTML = iconMark('copy');
      else element.replaceWith(...element.childNodes);
    }
  });
  made.addHook('uponSanitizeAttribute', (_, data) => {
    const { attrName } = data;
    if (data.attrValue.includes('MATHPH')) {
      data.attrValue = restore(data.attrValue, attrName === 'href' || attrName === 'data-src');
    }
    if (attrName === 'class') {
      const kept = data.attrValue.split(/\s+/).filter((name) => classes.has(name) || /^language-./.test(name));
      data.attrValue = kept.join(' ');
      data.keepAttr = kept.length > 0;
    } else if (attrName === 'style') {
      data.attrValue = data.attrValue
        .split(';')
        .filter((part) => declaration.test(part))
        .join(';');
      data.keepAttr = data.attrValue !== '';
    }
  });
  return made;
}

/** What may stay of the HTML that a parser made: an allow-list of elements, attributes, classes and colours. */
export function cleanHtml(html: string, restoreSource = asItIs): string {
  if (isPlainHtml(html)) return html;
  purifier ??= createPurifier();
  if (!purifier.isSupported) throw new Error('HTML can only be cleaned in a page');
  restore = restoreSource;
  try {
    return purifier.sanitize(html, config);
  } finally {
    restore = asItIs;
  }
}
