/*
 * Reads the attribute text of one tag piece by piece and builds a new text from those that pass.
 * Values are decoded before they are tested and escaped again when written. Address attributes
 * pass by allow-list, other values unless they match a forbidden scheme, and CSS goes through
 * cleanCss.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { decodeEntities } from '../html.ts';
import { cleanCss } from './css.ts';

const attribute = /\s*([^\s=/>]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+)))?/y;
const allowedName = /^(?:xlink:|xml:)?[a-z_][\w.-]*$/i;
const animations = new Set(['animate', 'animatecolor', 'animatemotion', 'animatetransform', 'discard', 'set']);
const retargeting = /^(?:[\w.-]+:)?(?:href|src|style|base|on.*)$/i;
const addresses = new Set(['href', 'src', 'action', 'formaction', 'poster', 'data', 'background', 'cite', 'ping']);
const allowedAddress = /^(?:#|data:image\/(?:png|jpe?g|gif|webp|avif|bmp);base64,)/;
const dangerousValue = /(?:java|vb)script:|data:(?:text|application)\//;
const needsCss = /url\s*\(|@import|image-set|expression/i;

const normalized = (value: string): string =>
  value.replace(/[\s\0-\x1f\x7f-\xa0\u200b-\u200f\ufeff]/g, '').toLowerCase();

/**
 * The attributes of one tag of a drawing without anything that could act or load. Nothing comes back when the whole
 * element has to go.
 */
export function cleanAttributes(text: string, tagName: string): string | undefined {
  const animation = animations.has(tagName.toLowerCase());
  const seen = new Set<string>();
  let clean = '';
  // The sticky pattern is shared by all calls, and the early return below leaves its position in
  // the middle of a text.
  attribute.lastIndex = 0;
  for (let match = attribute.exec(text); match; match = attribute.exec(text)) {
    const [, name = '', ...values] = match;
    const local = name.slice(name.lastIndexOf(':') + 1).toLowerCase();
    if (!allowedName.test(name) || seen.has(name)) continue;
    let value = decodeEntities(values.find((given) => given !== undefined) ?? '');
    if (local.startsWith('on')) continue;
    if (animation && local === 'attributename' && retargeting.test(value.trim())) return undefined;
    // Blanks and control characters are removed for the test alone, so `java`, a line break and
    // `script:` are seen as one word.
    const bare = normalized(value);
    if (addresses.has(local) || name.toLowerCase() === 'xml:base') {
      if (!allowedAddress.test(bare)) continue;
    } else if (dangerousValue.test(bare)) continue;
    if (local === 'style' || needsCss.test(value)) value = cleanCss(value);
    // Noted only once written: XML forbids a repeated name, but a dropped attribute does not block
    // a later one.
    seen.add(name);
    clean += ` ${name}="${escapeHtml(value)}"`;
  }
  return clean;
}
