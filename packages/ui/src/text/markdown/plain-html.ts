import { copyImageButton } from './image-html.ts';

const names = 'p h1 h2 h3 h4 h5 h6 blockquote pre code strong em del mark ul ol li table thead tbody tr th td';
const bare = new Set(`${names} br hr`.split(' ').map((name) => `<${name}>`));
const empty = /^<(?:br|hr|img|input)\b/;

/** Tags with attributes, word for word as the renderer writes them. */
const written = new RegExp(
  `^<(?:${[
    't[hd] align="(?:left|center|right)"',
    'ol(?: dir="auto")? start="\\d+"',
    '(?:ul|ol|table|blockquote) dir="auto"',
    'code class="language-[^\\s"&]+"',
    'input (?:checked="" )?disabled="" type="checkbox"',
    'a href="(?:https?://|mailto:|#)[^"]*" class="md-link"(?: title="[^"]*")?',
    'span class="(?:md-img-wrap|(?:katex-display )?tex-wait)"',
    'img class="md-img" alt="[^"]*"(?: title="[^"]*")? data-src="[^"]*"',
  ].join('|')})>$`,
);

/**
 * Whether HTML holds nothing but words and tags that the renderer writes for plain markdown, well nested. Most texts
 * are like that, and reading their tags takes a fraction of the time that a cleaner needs.
 */
export function isPlainHtml(html: string): boolean {
  if (/&(?!(?:amp|lt|gt|quot|#39);)/.test(html)) return false;
  const tag = /<[^>]*>?/g;
  const open: string[] = [];
  const text = html.includes('<img') ? html.replaceAll(copyImageButton(), '') : html;
  for (let found = tag.exec(text); found; found = tag.exec(text)) {
    const [whole] = found;
    if (whole[1] === '/') {
      if (open.pop() !== whole) return false;
    } else {
      if (!bare.has(whole) && (!written.test(whole) || whole.includes('MATHPH'))) return false;
      if (!empty.test(whole)) open.push(`</${whole.slice(1, -1).split(' ', 1)[0]}>`);
    }
  }
  return open.length === 0;
}
