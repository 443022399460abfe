/**
 * Tells from patterns in a page's source which of the shipped libraries it uses, so that only
 * their texts need to be loaded for it.
 */
export type WidgetLibrary = 'chart' | 'd3' | 'katex' | 'katex-auto';

const CHART = /\bnew\s+Chart\s*\(|\bChart\s*\.\s*(?:register|defaults|getChart)\b|chart(?:\.umd)?(?:\.min)?\.js\b/i;
const D3 =
  /\bd3\s*\.\s*[a-z]\w*\s*\(|\/d3(?:@[\w.^~-]+)?(?:\/dist)?\/d3(?:\.v\d)?(?:\.min)?\.js|\/d3@\d|\bd3\.v\d(?:\.min)?\.js\b/;
const AUTO_RENDER = /\brenderMathInElement\s*\(|auto-render(?:\.min)?\.js/;
const KATEX = /\bkatex\s*\.\s*render(?:ToString)?\s*\(|\bkatex(?:\.min)?\.(?:js|css)\b/i;

/** The shipped libraries that a page calls, or names by their public address. */
export function detectWidgetLibs(html: string): WidgetLibrary[] {
  const autoRender = AUTO_RENDER.test(html);
  // The result keeps this order, and librarySources does too, so katex comes before the
  // auto-render script that builds on it.
  const uses = {
    chart: CHART.test(html),
    d3: D3.test(html),
    katex: autoRender || KATEX.test(html),
    'katex-auto': autoRender,
  };
  return (Object.keys(uses) as WidgetLibrary[]).filter((library) => uses[library]);
}
