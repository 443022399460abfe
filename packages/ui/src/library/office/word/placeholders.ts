export interface Formula {
  /** Empty when nothing of it could be read. */
  tex: string;
  display: boolean;
}

/** A Word file as HTML, with placeholders for its formulas. */
export interface WordHtml {
  html: string;
  formulas: Formula[];
}

/** Signs of the private use area, which the converter takes for text. */
export const placeholder = (index: number): string => `\ue000${index}\ue001`;

export const hasPlaceholder = (text: string): boolean => text.includes('\ue000');

export const fillPlaceholders = (
  { html, formulas }: WordHtml,
  typeset: (tex: string, display: boolean) => string,
): string =>
  html.replace(/\ue000(\d+)\ue001/g, (_, index) => {
    const formula = formulas[Number(index)];
    return formula?.tex ? typeset(formula.tex, formula.display) : '';
  });
