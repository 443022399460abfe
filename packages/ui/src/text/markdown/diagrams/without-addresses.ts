const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

/** A node's properties; a text among them may hold a brace. */
const PROPERTIES = /@\{(?:"[^"]*"|[^"}])*\}/g;
const PICTURE = /((["']?)\bimg\2\s*:\s*)(?:"(?!data:)[^"]*"|'(?!data:)[^']*'|(?![\s"']|data:)[^,\n}]*)/gi;
/** A letter, sign or digit by its number, as YAML and CSS let one write it. */
const ESCAPED = /\\(?:x([\da-f]{2})|u([\da-f]{4})|U([\da-f]{8})|0{0,4}([2-7][\da-f])(?:\s|(?![\da-f])))/gi;
/** A style's function that would load from another place. Nodes may well be called `src(Source)` or `url(Address)`. */
const LOADING =
  /(i\\?m\\?a\\?g\\?e\\?-\\?s\\?e\\?t|(?:u\\?r\\?l|s\\?r\\?c)(?=\([^)]*(?:h[\s\\]*t[\s\\]*t[\s\\]*p|[/\\][\s\\]*[/\\])))\(/gi;

const unescaped = (text: string): string =>
  text.replace(ESCAPED, (found, ...codes: (string | undefined)[]) => {
    const code = Number.parseInt(codes.slice(0, 4).find(Boolean)!, 16);
    return code > 0x20 && code < 0x7f && code !== 0x22 ? String.fromCharCode(code) : found;
  });

/**
 * A diagram that loads nothing while it is drawn, by which a model that was led astray could carry out what it has read.
 * What it would load shows in no finished drawing.
 */
export function withoutAddresses(source: string): string {
  const nodes = source.replace(PROPERTIES, (properties) => unescaped(properties).replace(PICTURE, `$1"${PIXEL}"`));
  // With a blank it is no function of a style, and reads the same in a label.
  return /url|src|image|\\/i.test(nodes) ? unescaped(nodes).replace(LOADING, '$1 (') : nodes;
}
