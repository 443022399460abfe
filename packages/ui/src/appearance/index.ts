import './variables.css';

export { CARD_COLORS, type CardColor } from './card-colors.ts';
export { isNarrow, reduceMotion } from './layout.ts';
