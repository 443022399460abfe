/*
 * Turns a translated paragraph into HTML: placeholders become TeX between dollars, then each piece
 * of the text is either typeset or escaped.
 */
import { spaceCjk } from '@lumivane/core/math';
import { escapeHtml, renderTex } from '../../../kit/typeset/index.ts';

function pieceHtml(piece: string): string {
  if (piece === '\\$') return '$';
  if (piece.length < 3 || !piece.startsWith('$') || !piece.endsWith('$')) return escapeHtml(piece);
  try {
    return renderTex(piece.slice(1, -1), false).replaceAll('\n', ' ');
  } catch {
    return escapeHtml(piece);
  }
}

/** A translated paragraph as HTML, with the formulas of `tex` set where their placeholders stand. */
export function renderTranslatedHtml(text: string, tex: readonly string[]): string {
  const withFormulas = text
    .replace(/<\/?g\d+>/g, '')
    .replace(/<x(\d+)\s*\/>/g, (_, index) => (tex[index] ? `$${tex[index]}$` : ''));
  // The capture group keeps the separators in the result of `split`, so formulas and `\$` reach
  // `pieceHtml` as pieces of their own.
  return spaceCjk(withFormulas, { math: true })
    .split(/(\\\$|\$[^$\n]+?\$)/)
    .map(pieceHtml)
    .join('');
}
