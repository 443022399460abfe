/*
 * Builds the source text of scripts that find, measure, focus, scroll or set elements of a page,
 * and that answer with a string: JSON or a short word. Scripts about one numbered element go
 * through onElement, the others straight to script. Their bodies call helpers such as byRef,
 * factsOf and focused without defining them, so they depend on what script puts around them.
 * Arguments become part of the source, which is why numbers pass through Number and text through
 * JSON.stringify. Locating measures again after scrolling, because the first coordinates no longer
 * hold once the element has moved.
 */
import { script } from './elements.ts';
import type { ScriptOpts } from './types.ts';

/**
 * The inner quotes belong to the value: it is pasted behind a return as source, so the script
 * gives back the text {"missing":true}. Without them it would return an object, where callers
 * expect JSON to parse. LOCATE also answers with it when the element is found but has no width or
 * nothing lies at its middle.
 */
const MISSING_JSON = `'{"missing":true}'`;

/**
 * Both `missing` and `body` are source, not values, so a word to be returned needs quotes of its
 * own. With ref 7, "'missing'" and "return 'ok';" the script looks up byRef(7), returns 'missing'
 * if that finds nothing, and otherwise returns 'ok'. The body can rely on `element` being there,
 * must not declare that name again at its top level, and has to return its own answer. Number
 * turns a ref that is no number into NaN, so no other text gets into the source.
 */
export const onElement = (ref: number, opts: ScriptOpts, missing: string, body: string) =>
  script(`const element = byRef(${Number(ref)});\nif (!element) return ${missing};\n${body}`, opts);

/** JSON of an `InspectInfo`, or of `missing`. */
export const INSPECT = (ref: number, opts: ScriptOpts): string =>
  onElement(ref, opts, MISSING_JSON, 'return JSON.stringify(factsOf(element));');

/** Scrolls the element into view. JSON of a `LocateInfo`, or of `missing`. */
export const LOCATE = (ref: number, opts: ScriptOpts): string =>
  onElement(
    ref,
    opts,
    MISSING_JSON,
    `
    function isWithin(node, outer) {
      for (; node; node = parentOf(node)) if (node === outer) return true;
      return false;
    }
    /** Neither its label nor a mere ornament beside it, such as a floating placeholder, covers an element. */
    function covers(top) {
      if (isWithin(top, element) || top.closest('label')?.control === element) return false;
      const control = above(top, CONTROLS);
      if (isFrame(top) || (control && !isWithin(element, control))) return true;
      if (isWithin(element, top)) return false;
      return !isWithin(top, parentOf(element)) || top.getBoundingClientRect().height > 3 * element.getBoundingClientRect().height;
    }
    function measure() {
      // The middle of a link that runs over two lines may lie beside it.
      const box = boxOf(element, [...element.getClientRects()].find(({ width, height }) => width && height));
      const x = (Math.max(0, box.left) + Math.min(innerWidth, box.right)) / 2;
      const y = (Math.max(0, box.top) + Math.min(innerHeight, box.bottom)) / 2;
      const top = elementAt(x, y);
      return { x, y, top, isShown: box.width > 0, isHit: top && isWithin(top, element) && box.top >= 0 && box.bottom <= innerHeight };
    }
    if (!measure().isHit) element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
    const { x, y, top, isShown } = measure();
    if (!isShown || !top) return ${MISSING_JSON};
    const cover = covers(top) ? nameOf(above(top, CONTROLS) ?? top) || tagOf(top).toLowerCase() : undefined;
    return JSON.stringify({ ...factsOf(element), x, y, cover, opaque: isFrame(top) || isFrame(element) || undefined });`,
  );

/** "ok" when the field has the focus, with its content selected or the caret behind it. */
export const FOCUS = (ref: number, selectAll: boolean, opts: ScriptOpts): string =>
  onElement(
    ref,
    opts,
    "'missing'",
    `
    element.focus({ preventScroll: true });
    if (focused() !== element || (${!opts.pin} && isSecret(element))) return 'blur';
    const selection = element.ownerDocument.getSelection();
    if (element.isContentEditable) selection.selectAllChildren(element);
    else element.select();
    if (${!selectAll}) selection.modify('move', 'forward', 'documentboundary');
    return 'ok';`,
  );

/** JSON of a `FocusRaw`. */
export const FOCUS_INFO = script(`
  const element = focused();
  const isNone = !element || (element === element.ownerDocument.body && !element.isContentEditable);
  return JSON.stringify(isNone ? {} : factsOf(element));`);

/** JSON of `moved`, in pixels. */
export const SCROLL = (screens: number): string =>
  script(`
    const element = scroller();
    const before = element.scrollTop;
    element.scrollBy({ top: ${Number(screens)} * viewHeight(element), behavior: 'instant' });
    return JSON.stringify({ moved: Math.round(element.scrollTop - before) });`);

/**
 * Chooses in a dropdown, or sets a field of dates, times or colours, which takes no inserted text. "ok:" and what was chosen,
 * "nooption:" and what is on offer, or "missing".
 */
export const SELECT = (ref: number, text: string, opts: ScriptOpts): string =>
  onElement(
    ref,
    opts,
    "'missing'",
    `
    const given = ${JSON.stringify(text.trim())};
    const changed = (chosen) => {
      for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
      return 'ok:' + short(chosen);
    };
    if (tagOf(element) === 'INPUT') {
      // Past the setter by which a page's framework would take the value for its own.
      const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
      const before = element.value;
      set.call(element, given);
      // A colour that is none becomes black.
      const isTaken = element.type === 'color' ? element.value === given.toLowerCase() : element.value || !given;
      if (isTaken) return changed(given);
      set.call(element, before);
      return 'nooption:';
    }
    const wanted = given.toLowerCase();
    const options = [...element.options].filter((option) => !option.matches(':disabled') && !option.hidden);
    const label = (option) => short(option.label, 1000).toLowerCase();
    const partly = options.filter((option) => wanted && label(option).includes(wanted));
    const option = options.find((each) => label(each) === wanted) ??
      options.find((each) => each.value.toLowerCase() === wanted) ?? (partly.length === 1 ? partly[0] : undefined);
    if (!option) return 'nooption:' + short((partly.length ? partly : options).map((each) => short(each.label)).join(' | '), 3000);
    option.selected = true;
    return changed(option.label);`,
  );

/**
 * Clearing the refs alone would not make the page forget its numbers: a snapshot does that too,
 * and then takes the old ones back from memory.read. A WeakMap cannot be emptied, so a new one
 * replaces it. The next snapshot knows no element and numbers them all from its `next`; a caller
 * that starts again at 1 gives out numbers that were used before.
 */
export const CLEAR_REFS = (opts: ScriptOpts): string => script('clearRefs(); memory.read = new WeakMap();', opts);
