/*
 * Builds the source text of scripts that run inside a web page. Each is one self-calling function:
 * shared helpers come first, then a way to find elements by number, then the caller's body. The
 * helpers walk the document with its open shadow roots and readable frames, work out what a click
 * would really press, and gather names, roles and form facts about it. Local names vanish when a
 * script ends; what must last, such as element identities and fields once seen as secret, lives in
 * `memory`, kept on `globalThis` under a shared symbol so that later scripts in the same world
 * find it.
 */
import { PIN_CODE, PLACE_FIELD } from '../ui-labels/index.ts';
import { AROUND } from './around.ts';
import { SECRET_FIELD } from './secret-field.ts';
import type { ScriptOpts } from './types.ts';

/** Functions for every script. Elements may be of a frame's document, so none is told by `instanceof`. */
const SHARED = String.raw`
  const SECRET = ${SECRET_FIELD};
  const NOT_TEXT = /^(checkbox|radio|submit|button|reset|file|range|image|hidden)$/;
  const CONTROLS = 'a[href], button, input:not([type=hidden]), select, textarea, summary, [onclick], ' +
    '[contenteditable]:not([contenteditable=false]), ' +
    'button link checkbox radio switch tab menuitem menuitemcheckbox menuitemradio option combobox textbox searchbox slider treeitem'
      .split(' ').map((role) => '[role=' + role + ']').join();
  /** Its page's script sends something in place of following it. */
  const ACTING_LINK = 'a:is([data-method], [data-turbo-method], [hx-post], [hx-put], [hx-patch], [hx-delete], ' +
    '[onclick*="return false"], [onclick*=preventDefault]):not([data-method=get i], [data-turbo-method=get i])';
  const memory = (globalThis[Symbol.for('jx')] ??= {
    ids: new WeakMap(), secrets: new WeakSet(), marks: new WeakMap(), read: new WeakMap(),
  });
  memory.counts ??= watchCounts();

  const short = (text, limit = 80) => {
    const line = String(text ?? '').slice(0, limit * 20).replace(/\s+/g, ' ').trim();
    return line.length > limit ? line.slice(0, limit).toWellFormed() + '…' : line;
  };
  // A form's own properties are hidden by fields of the same name.
  const attribute = (element, name) => Element.prototype.getAttribute.call(element, name) ?? '';
  const tagOf = (element) => (typeof element.tagName === 'string' ? element.tagName.toUpperCase() : 'FORM');
  const isFrame = (element) => /^I?FRAME$/.test(tagOf(element));
  const styleOf = (element) => element.ownerDocument.defaultView.getComputedStyle(element);
  const parentOf = (node) => node.assignedSlot ?? node.parentElement ?? node.getRootNode().host;
  const frameOf = (element) => (element.ownerDocument === document ? null : element.ownerDocument.defaultView.frameElement);
  function above(element, selector) {
    for (let node = element; node; node = parentOf(node)) if (node.matches(selector)) return node;
  }
  const isTextBox = (element) => tagOf(element) === 'TEXTAREA' || (tagOf(element) === 'INPUT' && !NOT_TEXT.test(element.type));
  const isField = (element) => isTextBox(element) || tagOf(element) === 'SELECT' || element.isContentEditable === true;

  /** In document order, through open shadow roots and the frames that can be read. */
  function* everything(root = document, depth = 0) {
    for (const element of root.querySelectorAll('*')) {
      yield element;
      const inner = element.shadowRoot ?? (isFrame(element) && element.contentDocument);
      if (inner && depth < 20) yield* everything(inner, depth + 1);
    }
  }

  function labelText(label) {
    const own = (node) => node.nodeType === 3 ? node.data
      : node.nodeType !== 1 || isField(node) || /^(SCRIPT|STYLE)$/.test(tagOf(node)) ? '' : [...node.childNodes].map(own).join('');
    return label ? own(label) : '';
  }
  const labelsOf = (element) => [
    attribute(element, 'aria-labelledby').split(/\s+/).map((id) => id && labelText(element.getRootNode().getElementById(id))).join(' '),
    attribute(element, 'aria-label'),
    [...(element.labels ?? [])].map(labelText).join(' '),
  ];
  function wordsOf(element) {
    if (isField(element) || isFrame(element)) return '';
    if (tagOf(element) !== 'INPUT') return element.innerText ?? element.textContent;
    return /^(submit|button|reset)$/.test(element.type) ? element.value || element.type : attribute(element, 'alt');
  }
  /** Words that a style sheet puts before or behind an element's own. */
  function drawnBeside(element, side) {
    const { content } = element.ownerDocument.defaultView.getComputedStyle(element, side);
    return content.replace(/attr\(([\w-]+)[^)]*\)/g, (_, name) => JSON.stringify(attribute(element, name))).match(/"(?:[^"\\]|\\.)*"/g)?.map((text) => text.slice(1, -1)).join('') ?? '';
  }
  /** What people see on a button whose text says something else: style sheets add words, hide letters and turn them round. */
  function drawnOn(element) {
    if (isField(element) || element.textContent.length > 200) return;
    let text = '';
    function read(node) {
      if (node.nodeType === 3) {
        const { fontSize, direction, unicodeBidi } = styleOf(node.parentElement);
        const isTurned = direction === 'rtl' && /override/.test(unicodeBidi);
        if (parseFloat(fontSize) >= 3) text += isTurned ? [...node.data].reverse().join('') : node.data;
      } else if (node.nodeType === 1 && styleOf(node).display !== 'none') {
        text += drawnBeside(node, '::before');
        node.childNodes.forEach(read);
        text += drawnBeside(node, '::after');
      }
    }
    read(element);
    const letters = (words) => words.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();
    return letters(text) === letters(wordsOf(element)) || !/\p{L}{2}/u.test(text) ? undefined : text;
  }
  function nameOf(element) {
    const picture = () => element.querySelector('img[alt], [aria-label], svg title');
    const sources = [
      ...labelsOf(element).map((text) => () => text),
      () => wordsOf(element),
      ...['placeholder', 'title', 'alt'].map((name) => () => attribute(element, name)),
      () => picture() && (attribute(picture(), 'alt') || attribute(picture(), 'aria-label') || picture().textContent),
      () => attribute(element, 'name'),
    ];
    for (const source of sources) {
      const name = short(source());
      if (name) return name;
    }
    return '';
  }
  function roleOf(element) {
    const tag = tagOf(element);
    if (tag === 'SELECT') return 'select';
    const given = short(attribute(element, 'role').split(' ')[0], 20);
    if (given) return given;
    if (isField(element)) return /^(date|time|month|week|datetime-local|color)$/.test(element.type) ? element.type : 'textbox';
    if (tag === 'INPUT') return /^(checkbox|radio|file|range)$/.test(element.type) ? element.type : 'button';
    if (tag === 'LABEL' && element.control) return roleOf(element.control);
    return isFrame(element) ? 'frame' : tag === 'A' ? 'link' : 'button';
  }
  /** Names of classes and files, such as "fa-trash", for a button without words. */
  function iconsOf(element) {
    if (/\p{L}/u.test(wordsOf(element)) || isField(element)) return;
    const parts = [...element.querySelectorAll('*')];
    const names = [element, ...parts].flatMap((part) => [
      part !== element || parts.length === 0 ? attribute(part, 'class') : '',
      ...['data-icon', 'data-testid'].map((name) => attribute(part, name)),
      ...['src', 'href', 'xlink:href'].map((name) => (part === element ? '' : attribute(part, name).split(/[?]/)[0].replace(/^data:.*/, '').split(/[/#]/).at(-1))),
    ]);
    const { backgroundImage, maskImage } = styleOf(element);
    const painted = [backgroundImage, maskImage].map((image) => /([\w-]+)\.\w+["']?\)/.exec(image)?.[1] ?? '');
    return short([...names, ...painted].join(' ').replace(/\.\w+(?= |$)/g, '').replace(/([a-z])([A-Z])/g, '$1 $2').replace(/[^\p{L}]+/gu, ' '), 200) || undefined;
  }
  const VIEWS = /(?<![a-z])(tabs?|filters?|facets?|sort|sorting|swatch|swatches|colou?rs?|sizes?|variants?|thumbs?|thumbnails?|gallery|carousel|pager|pagination|breadcrumbs?|accordion|lightbox|zoom|legend)(?![a-z])/i;
  /** Or the group in which it stands, by what the page calls it. */
  function isAmongViews(element) {
    const parent = parentOf(element);
    const group = parent && /^(LI|SPAN|LABEL)$/.test(tagOf(parent)) ? parentOf(parent) : undefined;
    return [element, parent, group].some((each) => each && VIEWS.test(attribute(each, 'class').replace(/([a-z])([A-Z])/g, '$1 $2')));
  }
  const isMasked = (field) => field.type === 'password' || /disc|circle|square/.test(styleOf(field).webkitTextSecurity);
  /** What a field is called, also with "cardNumber" as two words. */
  function namesOf(field) {
    const names = ['name', 'id', 'autocomplete', 'placeholder', 'title'].map((name) => attribute(field, name));
    const text = [...names, ...labelsOf(field)].join(' ').normalize('NFKC').replace(/\p{Cf}/gu, '');
    return text + '\n' + text.replace(/([a-z])([A-Z])/g, '$1 $2');
  }
  const PIN_CODE = ${PIN_CODE};
  /** Whether the form is an address, and a PIN code in it a postal one. */
  function isAddress(form) {
    const fields = [...everything(form)].filter(isField);
    const names = fields.map((field) => namesOf(field).replace(PIN_CODE, ' '));
    return names.some((name) => ${PLACE_FIELD}.test(name)) && !names.some((name) => SECRET.test(name)) && !fields.some(isMasked);
  }
  /** A field stays secret when the page turns it into plain text to show the password. */
  function isSecret(element) {
    if (!isField(element)) return false;
    const names = namesOf(element);
    const isPostal = () => names.replace(PIN_CODE, '') !== names && formOf(element) && isAddress(formOf(element));
    if (isMasked(element) || (SECRET.test(names) && !isPostal())) memory.secrets.add(element);
    return memory.secrets.has(element);
  }

  const searchesOnly = (form) => [...everything(form)].some(isSearch) && ![...everything(form)].some(isWritable);
  const isSubmit = (element) => /^(BUTTON|INPUT)$/.test(tagOf(element)) && /^(submit|image)$/.test(element.type) && Boolean(element.form);
  const formOf = (element) => element.form ?? above(element, 'form');
  /** A click on a part of a button, or on its label, presses the button. */
  const pressedBy = (element) =>
    isField(element) ? element : (above(element, 'button, a[href]') ?? above(element, 'label')?.control ?? element);
  /** By what the model knows it. */
  const shownAs = (element) => ({ name: nameOf(element), words: short(wordsOf(pressedBy(element)), 200) });
  function factsOf(element) {
    const pressed = pressedBy(element);
    const form = formOf(pressed);
    const submit = isSubmit(pressed);
    const button = submit ? pressed
      : form && [...form.getRootNode().querySelectorAll('button, input')].find((each) => each.form === form && isSubmit(each));
    const sending = (name) => (button && attribute(button, 'form' + name)) || attribute(form, name);
    if (!memory.ids.has(element)) memory.ids.set(element, Math.random().toString(36).slice(2));
    return {
      identity: memory.ids.get(element),
      ...shownAs(element),
      title: short(drawnOn(pressed) || attribute(pressed, 'title') || (pressed === element ? '' : nameOf(pressed)), 200) || undefined,
      role: roleOf(element),
      tag: tagOf(element),
      type: tagOf(element) === 'INPUT' ? element.type : undefined,
      secret: isSecret(element),
      editable: isField(element) && !element.readOnly && !element.matches(':disabled'),
      submit,
      alone: (submit && [...form.elements].filter(isSubmit).length === 1) || undefined,
      inForm: Boolean(form),
      post: Boolean(form) && sending('method').toLowerCase() === 'post',
      href: typeof pressed.href === 'string' ? pressed.href : undefined,
      action: form ? URL.parse(sending('action'), element.baseURI)?.href : undefined,
      inFrame: element.ownerDocument !== document || isFrame(element),
      defaultButton: button && !submit && tagOf(element) === 'INPUT' ? nameOf(button) : undefined,
      opaque: isFrame(element) || undefined,
      language: attribute(above(pressed, '[lang]') ?? document.documentElement, 'lang') || undefined,
      searches: isSearch(pressed) || (submit && searchesOnly(form)) || clearsSearch(pressed) || undefined,
      opens: pressed.matches('summary, [aria-expanded], [aria-haspopup]:not([aria-haspopup=false]), [popovertarget], th *, [role=columnheader] *') || undefined,
      views: isAmongViews(pressed) || undefined,
      resets: (pressed.type === 'reset' && Boolean(form)) || undefined,
      helps: (!submit && form !== null && form !== undefined && button !== undefined && tagOf(pressed) === 'BUTTON') || undefined,
      tool: pressed.closest('[role=toolbar], [role=menubar], [role=menu]') !== null || undefined,
      icons: iconsOf(pressed),
      acts: pressed.matches(ACTING_LINK) || undefined,
      around: aroundOf(pressed),
      read: memory.read.get(element),
    };
  }

  /** Where a frame's content begins, in the viewport around it. */
  function insetOf(frame) {
    const { left, top } = frame.getBoundingClientRect();
    const { paddingLeft, paddingTop } = styleOf(frame);
    return { x: left + frame.clientLeft + parseFloat(paddingLeft), y: top + frame.clientTop + parseFloat(paddingTop) };
  }
  /** In the top viewport. */
  function boxOf(element, box = element.getBoundingClientRect()) {
    let { left, top } = box;
    for (let frame = frameOf(element); frame; frame = frameOf(frame)) {
      const { x, y } = insetOf(frame);
      left += x;
      top += y;
    }
    return { left, top, width: box.width, height: box.height, right: left + box.width, bottom: top + box.height };
  }
  function elementAt(x, y, root = document) {
    const element = root.elementFromPoint(x, y);
    if (element?.shadowRoot && element.shadowRoot !== root) return elementAt(x, y, element.shadowRoot) ?? element;
    if (!element || !isFrame(element) || !element.contentDocument) return element;
    const inset = insetOf(element);
    return elementAt(x - inset.x, y - inset.y, element.contentDocument) ?? element;
  }
  function focused(root = document) {
    const element = root.activeElement;
    const inner = element && (element.shadowRoot ?? (isFrame(element) && element.contentDocument));
    return (inner && focused(inner)) || element;
  }
  /** The document, or in a page that stands still what scrolls in its middle. */
  function scroller() {
    const page = document.scrollingElement ?? document.documentElement;
    if (page.scrollHeight > innerHeight + 4) return page;
    for (let node = elementAt(innerWidth / 2, innerHeight / 2); node; node = parentOf(node) ?? frameOf(node)) {
      const scrolls = node === node.ownerDocument.scrollingElement || /auto|scroll/.test(styleOf(node).overflowY);
      if (scrolls && node.scrollHeight > node.clientHeight + 4) return node;
    }
    return page;
  }
  const viewHeight = (element) => Math.min(innerHeight, element.clientHeight || innerHeight);
`;

/**
 * Two ways to tie numbers to elements, under the same three function names, so one body works with
 * either. `main` writes an attribute into the page and searches the live document for it,
 * comparing as text, so 7 and '7' both match. `isolated` keeps a Map that leaves the page's markup
 * alone. Its keys are not converted, so a number must be looked up with the type it was stored
 * with. The Map can still hold elements the page has removed, hence the checks in `byRef`. There
 * `clearRefs` has to run before the first `setRef`, because it creates the Map.
 */
const NUMBERING = {
  main: `
    const clearRefs = () => { for (const element of everything()) element.removeAttribute('data-jx-ref'); };
    const setRef = (element, ref) => element.setAttribute('data-jx-ref', ref);
    const byRef = (ref) => { for (const element of everything()) if (attribute(element, 'data-jx-ref') === String(ref)) return element; };`,
  isolated: `
    const clearRefs = () => { globalThis.__jxRefs = new Map(); };
    const setRef = (element, ref) => globalThis.__jxRefs.set(ref, element);
    const byRef = (ref) => {
      const element = globalThis.__jxRefs?.get(ref);
      if (element?.isConnected && element.ownerDocument.defaultView) return element;
    };`,
};

/** The element that a fill is about, though the page has been numbered anew since. */
const PINNED = (pin: string) => `
    const byRef = () => memory.pin?.id === ${JSON.stringify(pin)} && memory.pin.element.isConnected ? memory.pin.element : undefined;`;

/** An expression whose value is what `body` returns. */
export function script(body: string, opts?: ScriptOpts): string {
  // A pin wins over the world, and without `opts` no numbering is added, so such a body can't call
  // `byRef`. With a pin only `byRef` is defined; `clearRefs` and `setRef` are not. That `byRef`
  // ignores its argument: with pin 'k3', `byRef(7)` gives the element held in `memory.pin` if its
  // id is 'k3' and it is still in the document, whatever 7 has come to mean, and otherwise
  // undefined. `JSON.stringify` quotes the pin, so a quotation mark in it can't end the string in
  // the script.
  const numbering = opts?.pin ? PINNED(opts.pin) : opts && NUMBERING[opts.world];
  // The body comes last because it runs at once, and the helpers declared with `const` before it
  // can't be used until their lines have run. `SHARED` itself calls `watchCounts` near its top, so
  // if the text behind it supplies that function, it must be a `function` declaration, which is
  // hoisted. The body has to `return` its value, or the expression gives undefined. The function
  // isn't async, so the body can't `await` directly but may return a promise. The line break after
  // it keeps a closing `//` comment from swallowing the end of the function.
  return `(() => {${SHARED}${AROUND}${numbering ?? ''}\n${body}\n})()`;
}
