const smallestTable = 0.75;

const scaleOf = (element: HTMLElement): number => (Number.parseFloat(element.style.fontSize) || 100) / 100;
const setScale = (element: HTMLElement, scale: number): void => {
  element.style.fontSize = `${(scale * 100).toFixed(2)}%`;
};

function fitFormula(formula: HTMLElement, smallest: number): void {
  formula.style.fontSize = '';
  if (formula.clientWidth === 0) return;
  for (let round = 0; round < 3; round++) {
    const { scrollWidth, clientWidth } = formula;
    const scale = scaleOf(formula);
    if (scrollWidth <= clientWidth || scale <= smallest) return;
    setScale(formula, Math.max(smallest, (scale * (clientWidth - 4)) / scrollWidth));
  }
}

function fitTable(wrapper: HTMLElement): void {
  wrapper.style.fontSize = '';
  const table = wrapper.querySelector('table');
  if (!table || wrapper.clientWidth === 0) return;
  for (let round = 0; round < 2; round++) {
    const ratio = table.scrollWidth / wrapper.clientWidth;
    if (ratio <= 1.001) return;
    setScale(wrapper, Math.max(smallestTable, scaleOf(wrapper) / ratio));
  }
}

/** Whether the HTML holds anything that may be too wide for a card. */
export const needsFitting = (html: string): boolean => /katex-display|md-table-wrap/.test(html);

/** Shrinks wide formulas and tables to the card's width, now and whenever the width or the fonts change. */
export function keepFitting(card: HTMLElement, smallestFormula: number): () => void {
  const fit = (): void => {
    for (const formula of card.querySelectorAll<HTMLElement>('.katex-display')) fitFormula(formula, smallestFormula);
    for (const wrapper of card.querySelectorAll<HTMLElement>('.md-table-wrap')) fitTable(wrapper);
  };
  let width = card.clientWidth;
  // Fitting changes the height; only a new width is a reason to fit again.
  const sizes = new ResizeObserver(() => {
    if (card.clientWidth === width) return;
    width = card.clientWidth;
    fit();
  });
  fit();
  sizes.observe(card);
  document.fonts?.addEventListener('loadingdone', fit);
  return () => {
    sizes.disconnect();
    document.fonts?.removeEventListener('loadingdone', fit);
  };
}
