import createDomPurify, { type Config, type DOMPurify } from 'dompurify';

const words = (list: string): string[] => list.split(' ');

/** Controls, players and frames, which only work in the page they were made for: all that is in them goes as well. */
const emptied = words(
  'button select textarea datalist dialog canvas audio video object embed applet iframe frameset template',
);
/** Wrappers around texts, which stay. */
const unwrapped = words('form fieldset legend label input option optgroup output meter progress source track map area');

/** What converters write for the reader. */
const marks = words('data-lang data-callout data-goto data-wiki data-rel');

const config: Config = {
  IN_PLACE: true,
  USE_PROFILES: { html: true, svg: true, mathMl: true },
  // The source of a formula.
  ADD_TAGS: ['semantics', 'annotation'],
  ADD_ATTR: ['encoding', 'alttext', ...marks],
  ADD_URI_SAFE_ATTR: ['alttext', ...marks],
  FORBID_TAGS: ['style', ...emptied, ...unwrapped],
  ADD_FORBID_CONTENTS: emptied,
  FORBID_ATTR: words(
    'srcset sizes poster background usemap ping action popover popovertarget command tabindex name for',
  ),
  ALLOW_DATA_ATTR: false,
  ALLOWED_URI_REGEXP: /^(?:(?:https?|mailto|tel|blob):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
  // Ids get a prefix of their own; without one, a link to "links" would lose its target.
  SANITIZE_DOM: false,
};

let purifier: DOMPurify | undefined;

/** The settings are given once: with each call, all lists would be built anew. */
function createPurifier(): DOMPurify {
  const made = createDomPurify(window);
  if (!made.isSupported) throw new Error('HTML can only be cleaned in a page');
  made.setConfig(config);
  return made;
}

/** Rows of a table so plain that there is nothing to clean in them: cells of text, with harmless attributes at most. */
function isPlainRow(row: Element): boolean {
  if (row.localName !== 'tr' || row.namespaceURI !== HTML || row.hasAttributes()) return false;
  for (let node = row.firstChild; node; node = node.nextSibling) {
    if (node.nodeType === Node.TEXT_NODE) continue;
    const { localName, namespaceURI, attributes, firstChild } = node as Element;
    const isCell = (localName === 'td' || localName === 'th') && namespaceURI === HTML;
    if (!isCell || (firstChild && (firstChild.nodeType !== Node.TEXT_NODE || firstChild.nextSibling))) return false;
    for (const { name, value } of attributes) if (!PLAIN_ATTRIBUTE.test(`${name}=${value}`)) return false;
  }
  return true;
}

const HTML = 'http://www.w3.org/1999/xhtml';
const PLAIN_ATTRIBUTE = /^(?:align=(?:left|center|right)|(?:col|row)span=\d{1,4})$/;
/** Taking out fewer rows is not worth it. */
const MANY_ROWS = 50;

/** Takes the plain rows of long tables out, since cleaning takes far longer than looking at them. Gives what puts them back. */
function takePlainRows(root: HTMLElement): () => void {
  const taken = new Map<string, DocumentFragment>();
  // Where the table's surroundings are unwrapped, it is a copy of the mark that stays.
  const secret = crypto.randomUUID();
  const document = root.ownerDocument;
  for (const body of root.querySelectorAll('tbody')) {
    if (body.rows.length < MANY_ROWS) continue;
    let rows: DocumentFragment | undefined;
    for (const row of [...body.rows]) {
      if (!isPlainRow(row)) {
        rows = undefined;
        continue;
      }
      if (!rows) {
        rows = document.createDocumentFragment();
        const mark = document.createElement('tr');
        mark.dataset.lang = `${secret} ${taken.size}`;
        taken.set(mark.dataset.lang, rows);
        row.before(mark);
      }
      const after = row.nextSibling;
      rows.append(row);
      if (after?.nodeType === Node.TEXT_NODE) rows.append(after);
    }
  }
  return () => {
    if (taken.size === 0) return;
    for (const mark of root.querySelectorAll<HTMLElement>('tr[data-lang]')) {
      const rows = taken.get(mark.dataset.lang!);
      if (rows) mark.replaceWith(rows);
    }
  };
}

/** Leaves in a detached tree only what texts consist of, by an allow-list of elements and attributes. */
export function cleanTree(root: HTMLElement): void {
  purifier ??= createPurifier();
  const putBack = takePlainRows(root);
  purifier.sanitize(root);
  putBack();
}
