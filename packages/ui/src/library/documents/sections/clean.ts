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

/** Leaves in a detached tree only what texts consist of, by an allow-list of elements and attributes. */
export function cleanTree(root: HTMLElement): void {
  purifier ??= createPurifier();
  purifier.sanitize(root);
}
