import { preference } from '../../kit/preferences/index.ts';

const LINKS = ['both', 'toPdf', 'toCard', 'none'] as const;
/** Whether cards lead to their place in the source, and highlights in a source to their cards. */
export type CardSourceLink = (typeof LINKS)[number];

export const cardSourceLink = preference<CardSourceLink>('card-source-link', 'both', (stored) =>
  LINKS.find((link) => link === stored),
);

/** A click on a card shows its place in the source. */
export const cardToPdf = (): boolean => ['both', 'toPdf'].includes(cardSourceLink.get());
/** A click on a highlight in a source finds its card. */
export const pdfToCard = (): boolean => ['both', 'toCard'].includes(cardSourceLink.get());
