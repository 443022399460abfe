import { loadPrintFonts } from '../../../kit/typeset/index.ts';
import type { WidgetLibrary } from './libraries.ts';

/** The library's own greys can't be read on a dark ground. Functions, since a chart copies plain defaults once. */
const THEME_CHARTS = `(() => {
  const { defaults } = Chart;
  const { scale, elements } = defaults;
  const numbered = (index = 0) => widget.theme['c' + ((index % 8) + 1)];
  defaults.font.family = widget.theme.font;
  defaults.color = widget.theme.text2;
  defaults.plugins.colors.enabled = false;
  scale.ticks.color = scale.title.color = () => defaults.color;
  scale.grid.color = scale.border.color = () => widget.theme.sep;
  for (const element of [elements.bar, elements.line, elements.point]) {
    element.backgroundColor = element.borderColor = ({ datasetIndex }) => numbered(datasetIndex);
  }
  elements.line.backgroundColor = ({ datasetIndex }) => Chart.helpers.color(numbered(datasetIndex)).alpha(0.2).rgbString();
  elements.arc.backgroundColor = ({ dataIndex }) => numbered(dataIndex);
  elements.arc.borderColor = () => widget.theme.card;
  widget.on('theme', ({ theme }) => {
    defaults.color = theme.text2;
    for (const chart of Object.values(Chart.instances)) chart.update();
  });
})();`;

/** Left to itself, the extension does not take single dollar signs for a formula. */
const DOLLAR_FORMULAS = String.raw`(() => {
  const render = renderMathInElement;
  const delimiters = [['$$', '$$', true], ['\\[', '\\]', true], ['$', '$', false], ['\\(', '\\)', false]]
    .map(([left, right, display]) => ({ left, right, display }));
  window.renderMathInElement = (element, options) => render(element, { delimiters, ...options });
})();`;

const textOf = async (file: Promise<{ default: string }>, addition = '') => `${(await file).default}\n${addition}`;

// The first two packages don't export their classic builds.
const SCRIPTS: Record<WidgetLibrary, () => Promise<string>> = {
  chart: () => textOf(import('../../../../../../node_modules/chart.js/dist/chart.umd.min.js?raw'), THEME_CHARTS),
  d3: () => textOf(import('../../../../../../node_modules/d3/dist/d3.min.js?raw')),
  katex: () => textOf(import('katex/dist/katex.min.js?raw')),
  'katex-auto': () => textOf(import('katex/dist/contrib/auto-render.min.js?raw'), DOLLAR_FORMULAS),
};

async function formulaStyles(): Promise<string> {
  const [sheet, fonts] = await Promise.all([textOf(import('katex/dist/katex.min.css?raw')), loadPrintFonts()]);
  return sheet.replace(/@font-face\{[^}]*\}/g, '') + fonts.mathPrintCss();
}

/** The texts of scripts and style sheets for a page that can load nothing itself. */
export async function librarySources(libraries: WidgetLibrary[]): Promise<{ libs: string[]; css: string[] }> {
  const [libs, css] = await Promise.all([
    Promise.all(libraries.map((library) => SCRIPTS[library]())),
    Promise.all(libraries.includes('katex') ? [formulaStyles()] : []),
  ]);
  return { libs, css };
}
